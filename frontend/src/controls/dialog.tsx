import { X } from "lucide-react";
import { useLayoutEffect, useRef, type ReactNode } from "react";

import { useText } from "../texts";
import type { Action } from "./hooks";
import { IconButton } from "./icon_button";

interface Properties {
  title: string;
  close(): void;
  wide?: boolean;
  /** It can't be closed meanwhile. */
  busy?: boolean;
  children: ReactNode;
}

// One that takes the place of another, in the same step, stands there at once.
let replaces = false;

/** Open for as long as it is drawn. The focus then goes back to where it was. */
export function Dialog({ title, close, wide, busy, children }: Properties) {
  const t = useText();
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const element = dialog.current!;
    if (replaces) element.style.animation = "none";
    element.showModal();
    return () => {
      element.close();
      replaces = true;
      queueMicrotask(() => (replaces = false));
    };
  }, []);
  return (
    <dialog
      ref={dialog}
      className={wide ? "dialog wide" : "dialog"}
      aria-label={title}
      onCancel={(event) => {
        event.preventDefault();
        if (event.target !== event.currentTarget) return; // a dialog's that lies over this one
        if (!busy) close();
      }}
    >
      <h2>{title}</h2>
      {children}
      <IconButton
        className="dialogX"
        icon={X}
        label={t("v7.close")}
        disabled={busy}
        onClick={close}
      />
    </dialog>
  );
}

interface Question {
  title: string;
  text: string;
  /** What the button says that does it. */
  yes: string;
  /** The dialog closes once it went well, and otherwise says that it didn't. */
  action: Action;
  work(): Promise<unknown>;
  close(): void;
}

/** Before something that can't be undone. */
export function Confirm({ title, text, yes, action, work, close }: Question) {
  const t = useText();
  return (
    <Dialog title={title} close={close} busy={action.busy}>
      <p>{text}</p>
      {action.failed && <p role="alert">{t("v7.failed")}</p>}
      <div className="buttons">
        <button type="button" className="btn" disabled={action.busy} onClick={close}>
          {t("v7.cancel")}
        </button>
        <button
          type="button"
          className="btn red"
          disabled={action.busy}
          onClick={() => void action.run(work).then((done) => done && close())}
        >
          {yes}
        </button>
      </div>
    </Dialog>
  );
}
