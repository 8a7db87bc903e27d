import { Check, ChevronDown, type LucideIcon } from "lucide-react";
import { useEffect, useId, useState, type KeyboardEvent, type ReactNode } from "react";

import { usePopover } from "./popover";

export interface Option<Id extends string = string> {
  id: Id;
  title: string;
  description?: string;
  /** Such as a flag. */
  picture?: ReactNode;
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
}

/** The keyboard stays on the button: it moves the highlight in the list. */
export function DropDown<Id extends string>(properties: Properties<Id>) {
  const { label, options, value, onChange, disabled, icon: Icon, kind = "settings" } = properties;
  const { open, close, button, box } = usePopover();
  const list = useId();
  const chosen = Math.max(
    0,
    options.findIndex(({ id }) => id === value),
  );
  const [highlighted, highlight] = useState(chosen);
  useEffect(() => highlight(chosen), [open, chosen]);
  useEffect(() => {
    if (open)
      document.getElementById(`${list}${highlighted}`)?.scrollIntoView({ block: "nearest" });
  }, [open, list, highlighted]);

  const selected = options[chosen];
  if (!selected) return null;
  const choose = (option: Option<Id> | undefined) => {
    close();
    if (option && option.id !== value) onChange(option.id);
  };

  function pressed(event: KeyboardEvent<HTMLButtonElement>) {
    const { key } = event;
    const step = key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : 0;
    if (!open) {
      if (!step) return;
      event.currentTarget.click();
    } else if (step) highlight((highlighted + step + options.length) % options.length);
    else if (key === "Home") highlight(0);
    else if (key === "End") highlight(options.length - 1);
    else if (key === "Enter" || key === " ") choose(options[highlighted]);
    else if (key === "Escape")
      close(); // and not the dialog that it stands in
    else if (event.code === "Tab") return close();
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
        data-value={selected.id}
        disabled={disabled}
        onKeyDown={pressed}
      >
        {selected.picture ?? (Icon && <Icon size={16} aria-hidden="true" />)}
        <span>{selected.title}</span>
        <ChevronDown className="dd-arrow" size={15} aria-hidden="true" />
      </button>
      <div {...box} className="pop dd-pop">
        <div role="listbox" id={list} aria-label={label}>
          {options.map((option, index) => (
            <div
              key={option.id}
              id={`${list}${index}`}
              role="option"
              aria-selected={index === chosen}
              className="option"
              data-value={option.id}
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
              {index === chosen && <Check size={16} strokeWidth={2.3} aria-hidden="true" />}
            </div>
          ))}
        </div>
      </div>
    </>
  );
}
