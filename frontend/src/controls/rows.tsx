// How every page of settings is laid out: groups of rows, each with one control at its end.

import { useId, type ReactNode } from "react";

export function Group({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className="group">
      {title && <h2>{title}</h2>}
      <div>{children}</div>
    </section>
  );
}

interface RowProperties {
  title: string;
  note?: string;
  /** For a control that the note describes. */
  noteId?: string;
  children?: ReactNode;
}

export function Row({ title, note, noteId, children }: RowProperties) {
  return (
    <div className="row">
      <div className="row-text">
        <span>{title}</span>
        {note && <small id={noteId}>{note}</small>}
      </div>
      {children}
    </div>
  );
}

interface SwitchProperties extends Omit<RowProperties, "noteId"> {
  checked: boolean;
  disabled?: boolean;
  onChange(checked: boolean): void;
}

/** `children` stand before the switch. */
export function Switch({ checked, disabled, onChange, children, ...row }: SwitchProperties) {
  const noteId = useId();
  return (
    <Row {...row} noteId={noteId}>
      {children}
      <button
        type="button"
        role="switch"
        className="switch"
        aria-checked={checked}
        aria-label={row.title}
        aria-describedby={row.note && noteId}
        disabled={disabled}
        onClick={() => onChange(!checked)}
      />
    </Row>
  );
}
