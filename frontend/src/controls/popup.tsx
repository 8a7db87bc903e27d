import { MoreHorizontal, type LucideIcon } from "lucide-react";
import { useEffect, type KeyboardEvent, type ReactNode } from "react";

import { IconButton } from "./icon_button";
import { usePopover } from "./popover";

interface Properties {
  label: string;
  icon?: LucideIcon;
  /** Items. */
  children: ReactNode;
}

/** A button with a menu. */
export function Popup({ label, icon = MoreHorizontal, children }: Properties) {
  const { open, close, button, box } = usePopover();
  const items = () => [
    ...box.ref.current!.querySelectorAll<HTMLElement>("[role=menuitem]:not(:disabled)"),
  ];
  useEffect(() => {
    if (open) items()[0]?.focus();
  }, [open]);

  function pressed(event: KeyboardEvent) {
    const all = items();
    const now = all.indexOf(document.activeElement as HTMLElement);
    const next = {
      ArrowDown: (now + 1) % all.length,
      ArrowUp: (now - 1 + all.length) % all.length,
      Home: 0,
      End: all.length - 1,
    }[event.key];
    if (event.code === "Tab") return close();
    if (next !== undefined) all[next]?.focus();
    else if (event.key === "Escape")
      close(); // and not the dialog that it stands in
    else return;
    event.preventDefault();
  }

  return (
    <>
      <IconButton {...button} icon={icon} label={label} aria-haspopup="menu" />
      <div
        {...box}
        role="menu"
        aria-label={label}
        className="pop"
        onClick={close}
        onKeyDown={pressed}
      >
        {open && children}
      </div>
    </>
  );
}

interface ItemProperties {
  icon: LucideIcon;
  title: string;
  danger?: boolean;
  disabled?: boolean;
  onClick(): void;
}

export function Item({ icon: Icon, title, danger, disabled, onClick }: ItemProperties) {
  return (
    <button
      type="button"
      role="menuitem"
      className={danger ? "option danger" : "option"}
      disabled={disabled}
      onClick={onClick}
    >
      <Icon size={17} aria-hidden="true" />
      {title}
    </button>
  );
}
