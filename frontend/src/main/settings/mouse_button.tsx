// A mouse button that dictates like the key, for whoever wants one.

import { Mouse, Pencil, TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";

import { Dialog } from "../../controls/dialog";
import { useLoaded, useSetting } from "../../controls/hooks";
import { Row } from "../../controls/rows";
import { call, tell } from "../../core/bridge";
import { useText, type Text } from "../../texts";
import "../shared/key_field.css";
import { SaveFailed } from "../shared/settings";

const USUAL = ["none", "middle", "back", "forward"];
const NAMES: Record<string, string> = {
  none: "v7.noMouseButton",
  middle: "v7.mouseWheel",
  back: "v7.backButton",
  forward: "v7.forwardButton",
};
const buttonName = (button: string, t: Text) =>
  button in NAMES ? t(NAMES[button]!) : t("v7.extraButton", { n: button.slice(1) });

export function MouseButton() {
  const t = useText();
  const [open, setOpen] = useState(false);
  const button = useSetting(
    useLoaded(() => call("get_dictation_mouse", {}), ["settings-changed"]),
    (button) => button ?? "none",
    (button) => call("set_dictation_mouse", { button: button === "none" ? null : button }),
  );
  const { value, disabled } = button;
  const loses = value === "back" ? "v7.mouseBack" : value === "forward" ? "v7.mouseForward" : "";
  const isUsual = value === undefined || USUAL.includes(value);
  return (
    <Row title={t("v7.mouse")} note={t("v7.mouseAction") + (loses && `. ${t(loses)}`)}>
      <div role="group" aria-label={t("v7.mouse")} className="choice">
        {USUAL.map((id) => (
          <button
            key={id}
            type="button"
            title={buttonName(id, t)}
            aria-pressed={id === value}
            disabled={disabled}
            onClick={() => id !== value && button.set(id)}
          >
            {t(`v7.mouse_${id}`)}
          </button>
        ))}
        <button
          type="button"
          title={t("v7.assignMouse")}
          aria-pressed={!isUsual}
          disabled={disabled}
          onClick={() => setOpen(true)}
        >
          <Pencil size={15} aria-hidden="true" />
          {isUsual ? t("v7.customButton") : buttonName(value, t)}
        </button>
      </div>
      <SaveFailed when={button.failed} />
      {open && (
        <MouseDialog
          current={value ?? "none"}
          assign={(pressed) => {
            button.set(pressed);
            setOpen(false);
          }}
          close={() => setOpen(false)}
        />
      )}
    </Row>
  );
}

interface Properties {
  current: string;
  assign(button: string): void;
  close(): void;
}

function MouseDialog({ current, assign, close }: Properties) {
  const t = useText();
  const [attempt, setAttempt] = useState(0);
  const [pressed, setPressed] = useState<string>();
  const [missed, setMissed] = useState(false);

  // The core keeps the click from the page, which would go back with it.
  useEffect(() => {
    const session = crypto.getRandomValues(new Uint32Array(1))[0]!;
    let ended = false;
    setPressed(undefined);
    setMissed(false);
    call("capture_dictation_mouse", { session }).then(
      (button) => ended || setPressed(button),
      () => ended || setMissed(true),
    );
    window.addEventListener("blur", close);
    return () => {
      ended = true;
      window.removeEventListener("blur", close);
      tell("cancel_dictation_mouse_capture", { session });
    };
  }, [attempt]);

  const Icon = missed ? TriangleAlert : Mouse;
  return (
    <Dialog title={t("v7.mouse")} close={close}>
      <p>{t(pressed ? "v7.mouseAssigned" : "v7.mouseCapture")}</p>
      <div className="key-field" role="status">
        {pressed ? (
          <strong>{buttonName(pressed, t)}</strong>
        ) : (
          <Icon size={34} aria-hidden="true" />
        )}
        <small>
          {t(pressed ? "v7.controlDetected" : missed ? "v7.mouseMissed" : "v7.controlWaiting")}
        </small>
      </div>
      <p>
        {current === "none"
          ? t("v7.noMouse")
          : `${t("v7.currentMouse")} · ${buttonName(current, t)}`}
      </p>
      <div className="buttons">
        {(pressed || missed) && (
          <button type="button" className="btn ghost" onClick={() => setAttempt(attempt + 1)}>
            {t("v7.controlAgain")}
          </button>
        )}
        <button type="button" className="btn" onClick={close}>
          {t("v7.cancel")}
        </button>
        <button
          type="button"
          className="btn primary"
          disabled={!pressed}
          onClick={() => assign(pressed!)}
        >
          {t("v7.controlAssign")}
        </button>
      </div>
    </Dialog>
  );
}
