// The key that starts and ends a dictation: a few usual ones, or any other that the user presses.

import { Keyboard, Pencil } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";

import type { KeyboardImplementation } from "../../bindings";
import { Dialog } from "../../controls/dialog";
import { useAction } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { keyLabel } from "../../texts/keys";
import { useKeyCapture } from "./key_capture";
import { useProduct } from "./product";
import "./key_field.css";
import type { useAppSettings } from "./settings";

const USUAL = ["ctrl_left", "ctrl_right", "alt_right", "f9"];

interface Conflict {
  /** A key that is free. */
  replacement: string | undefined;
}

/** Answers nothing when the key dictates from now on. */
async function register(binding: string): Promise<Conflict | undefined> {
  const answer = await call("change_binding", { id: "transcribe", binding });
  if (answer.success) return undefined;
  if (answer.reason === "conflict") return { replacement: answer.replacement?.toLowerCase() };
  throw answer.error;
}

/** `settings` are those that hold the key. */
export function DictationKey({ settings }: { settings: ReturnType<typeof useAppSettings> }) {
  const t = useText();
  const { bindingLabel } = useProduct().value.shortcuts.record;
  const { busy, failed, error, run } = useAction();
  const [open, setOpen] = useState(false);
  const current = settings.value?.bindings?.["transcribe"]?.current_binding ?? bindingLabel ?? "";
  const label = keyLabel(current, t);
  const isCurrent = (key: string) => keyLabel(key, t).toLowerCase() === label.toLowerCase();
  const isUsual = USUAL.some(isCurrent);
  const disabled = busy || !settings.value;
  const choose = (key: string) =>
    void run(async () => {
      if (await register(key)) throw "conflict";
      await settings.reload();
    });
  return (
    <>
      <div
        role="group"
        id="dictation-key"
        tabIndex={-1}
        aria-label={t("v7.key")}
        className="choice"
      >
        {USUAL.map((key) => (
          <button
            key={key}
            type="button"
            aria-pressed={isCurrent(key)}
            disabled={disabled}
            onClick={() => isCurrent(key) || choose(key)}
          >
            {keyLabel(key, t)}
          </button>
        ))}
        <button
          type="button"
          title={t("v7.assignKey")}
          aria-pressed={!isUsual && current !== ""}
          disabled={disabled}
          onClick={() => setOpen(true)}
        >
          <Pencil size={15} aria-hidden="true" />
          {isUsual || !current ? t("v7.customKey") : label}
        </button>
      </div>
      {failed && (
        <p role="alert">
          {t(`consumer.preferences.keyErrors.${error === "conflict" ? "conflict" : "failed"}`)}
        </p>
      )}
      {open && (
        <KeyDialog
          current={label}
          implementation={settings.value?.keyboard_implementation ?? "tamsel_keys"}
          close={() => {
            setOpen(false);
            void settings.reload();
          }}
        />
      )}
    </>
  );
}

interface Properties {
  current: string;
  implementation: KeyboardImplementation;
  close(): void;
}

function KeyDialog({ current, implementation, close }: Properties) {
  const t = useText();
  const field = useRef<HTMLButtonElement>(null);
  const [listening, setListening] = useState(true);
  const [chosen, setChosen] = useState("");
  const [conflict, setConflict] = useState<Conflict>();
  const { busy, failed, run } = useAction();
  const [tried, setTried] = useState(false); // the chosen key, which didn't work

  function choose(key: string) {
    setChosen(key);
    setConflict(undefined);
    setTried(false);
  }
  const capture = useKeyCapture(listening, implementation, {
    inField: () => document.activeElement === field.current,
    onKey: (key) => busy || choose(key),
    onLeave: () => busy || close(),
  });
  const missed = listening && capture.state === "error";
  useLayoutEffect(() => field.current!.focus(), []);

  function listenAgain() {
    if (missed) capture.retry();
    setListening(true);
    setTried(false);
  }
  const assign = () =>
    void run(async () => {
      setTried(true);
      setConflict(undefined);
      await capture.stop();
      setListening(false);
      const refused = await register(chosen);
      if (refused) setConflict(refused);
      else close();
    });

  const shown = capture.held || chosen;
  const error = tried && !busy && (conflict ? "conflict" : failed && "failed");
  return (
    <Dialog title={t("v7.key")} close={close} busy={busy}>
      <p>{t("v7.captureKey")}</p>
      <button
        ref={field}
        type="button"
        className="key-field"
        title={current}
        aria-live="polite"
        onClick={listenAgain}
        // What is pressed here is meant as a key to dictate with.
        onKeyDown={(event) =>
          event.code !== "Tab" && event.key !== "Escape" && event.preventDefault()
        }
        onKeyUp={(event) => event.preventDefault()}
      >
        {shown ? <strong>{keyLabel(shown, t)}</strong> : <Keyboard size={34} aria-hidden="true" />}
        <small>{t(shown && !capture.held ? "v7.keyDetected" : "v7.controlWaiting")}</small>
      </button>
      <div className="key-more">
        <button
          type="button"
          className="btn"
          aria-pressed={chosen === "ctrl"}
          disabled={busy}
          onClick={() => {
            setListening(false);
            choose("ctrl");
          }}
        >
          {t("v7.anyCtrl")}
        </button>
        {(chosen || error || missed) && (
          <button
            type="button"
            className="btn ghost"
            disabled={busy}
            onClick={() => {
              choose("");
              listenAgain();
              field.current!.focus();
            }}
          >
            {t("v7.controlAgain")}
          </button>
        )}
      </div>
      {error && <p role="alert">{t(`consumer.preferences.keyErrors.${error}`)}</p>}
      {error && conflict?.replacement && (
        <button type="button" className="btn" onClick={() => choose(conflict.replacement!)}>
          {t("consumer.preferences.keyUseReplacement", { key: keyLabel(conflict.replacement, t) })}
        </button>
      )}
      {!error && missed && <p role="alert">{t("v7.keyMissed")}</p>}
      <div className="buttons">
        <button type="button" className="btn" disabled={busy} onClick={close}>
          {t("v7.cancel")}
        </button>
        <button type="button" className="btn primary" disabled={!chosen || busy} onClick={assign}>
          {t("v7.controlAssign")}
        </button>
      </div>
    </Dialog>
  );
}
