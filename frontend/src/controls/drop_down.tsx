import { Check, ChevronDown, type LucideIcon } from "lucide-react";
import { useEffect, useId, useRef, useState, type KeyboardEvent, type ReactNode } from "react";

import { usePopover } from "./popover";

export interface Option<Id extends string = string> {
  id: Id;
  title: string;
  description?: string;
  /** Such as a flag. */
  picture?: ReactNode;
  /** A line stands above it. */
  apart?: boolean;
}

interface Properties<Id extends string> {
  label: string;
  options: Option<Id>[];
  /** Another one than those offered, or none, shows the first. */
  value: string | undefined;
  onChange(id: NoInfer<Id>): void;
  disabled?: boolean;
  icon?: LucideIcon;
  kind?: "settings" | "hero" | "tray";
  /** What the button says where choosing does something, and there is no value. */
  action?: string;
  /** A long list can be searched by typing. */
  search?: { label: string; nothing: string };
}

const FEWEST_TO_SEARCH = 8;
const plain = (text: string) => text.trim().toLocaleLowerCase().replaceAll("ё", "е");

/** The keyboard stays on the button, or in the search: it moves the highlight in the list. */
export function DropDown<Id extends string>(properties: Properties<Id>) {
  const { label, value, onChange, disabled, icon: Icon, kind = "settings" } = properties;
  const { action, search } = properties;
  const { open, close, button, box } = usePopover();
  const list = useId();
  const [query, setQuery] = useState("");
  const options = properties.options.filter(({ id, title, description }) =>
    plain(`${id} ${title} ${description ?? ""}`).includes(plain(query)),
  );
  const found = options.findIndex(({ id }) => id === value);
  const chosen = found < 0 && !query && !action ? 0 : found;
  const [highlighted, highlight] = useState(chosen);
  useEffect(() => highlight(Math.max(0, chosen)), [open, chosen, query]);
  useEffect(() => {
    if (open)
      document.getElementById(`${list}${highlighted}`)?.scrollIntoView({ block: "nearest" });
  }, [open, list, highlighted]);
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (open) input.current?.focus();
    else setQuery("");
  }, [open]);

  const selected = properties.options.find(({ id }) => id === value) ?? properties.options[0];
  if (!selected) return null;
  const choose = (option: Option<Id> | undefined) => {
    close();
    if (option && option.id !== value) onChange(option.id);
  };
  const searches = search && properties.options.length >= FEWEST_TO_SEARCH;

  function pressed(event: KeyboardEvent<HTMLElement>) {
    const { key } = event;
    const types = event.currentTarget === input.current;
    const step = key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : 0;
    if (!open) {
      if (!step) return;
      event.currentTarget.click();
    } else if (step) highlight((highlighted + step + options.length) % Math.max(1, options.length));
    else if (key === "Enter" || (key === " " && !types)) choose(options[highlighted]);
    else if (key === "Escape")
      close(); // and not the dialog that it stands in
    else if (event.code === "Tab") return close();
    else if (types) return;
    else if (key === "Home") highlight(0);
    else if (key === "End") highlight(options.length - 1);
    else if (key.length === 1 && !event.altKey && !event.ctrlKey) {
      const begins = options.findIndex(({ title }) =>
        title.toLocaleLowerCase().startsWith(key.toLocaleLowerCase()),
      );
      if (begins >= 0) highlight(begins);
    } else return;
    event.preventDefault();
  }

  return (
    <>
      <button
        {...button}
        type="button"
        role="combobox"
        aria-haspopup="listbox"
        aria-controls={list}
        aria-label={label}
        aria-activedescendant={open ? `${list}${highlighted}` : undefined}
        className={`dd-trigger dd-${kind}`}
        data-value={action ? undefined : selected.id}
        disabled={disabled}
        onKeyDown={pressed}
      >
        {(!action && selected.picture) || (Icon && <Icon size={16} aria-hidden="true" />)}
        <span>{action ?? selected.title}</span>
        <ChevronDown className="dd-arrow" size={15} aria-hidden="true" />
      </button>
      <div {...box} className="pop dd-pop">
        {searches && (
          <input
            ref={input}
            role="combobox"
            aria-expanded="true"
            aria-controls={list}
            aria-activedescendant={`${list}${highlighted}`}
            aria-label={search.label}
            placeholder={search.label}
            className="field dd-search"
            value={query}
            onChange={({ target }) => setQuery(target.value)}
            onKeyDown={pressed}
          />
        )}
        <div role="listbox" id={list} aria-label={label}>
          {options.map((option, index) => (
            <div
              key={option.id}
              id={`${list}${index}`}
              role="option"
              aria-selected={index === chosen}
              className="option"
              data-value={option.id}
              data-apart={option.apart && index > 0}
              data-highlighted={index === highlighted}
              onPointerMove={() => highlight(index)}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => choose(option)}
            >
              {option.picture}
              <span>
                {option.title}
                {option.description && <small>{option.description}</small>}
              </span>
              {index === chosen && <Check size={16} aria-hidden="true" />}
            </div>
          ))}
          {options.length === 0 && <p>{search?.nothing}</p>}
        </div>
      </div>
    </>
  );
}
