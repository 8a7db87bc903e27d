// Hears the keys that the user presses to choose a new dictation key. The core listens, since a page
// isn't told of every key.

import { useCallback, useEffect, useRef, useState } from "react";

import type { RecordedKey } from "../bindings";
import { call, listen } from "../core/bridge";

/** Tells what is held, and what was pressed once it is let go. */
export function combiner() {
  let combination = "";
  let modifiers = "";
  return (event: RecordedKey): { held?: string; pressed?: string } => {
    const { key, is_key_down, hotkey_string } = event;
    if (is_key_down) {
      if (!hotkey_string) return {};
      if (key) combination = hotkey_string;
      else modifiers = hotkey_string;
      return { held: hotkey_string };
    }
    let pressed = "";
    if (key) {
      pressed = combination || hotkey_string;
      combination = modifiers = "";
    } else if (!event.modifiers.length && !combination) {
      pressed = modifiers;
      modifiers = "";
    }
    return pressed ? { pressed } : {};
  };
}

// They are needed to get around in the dialog.
const isReserved = (binding: string) => binding.split("+").some((key) => /^(fn|esc|escape|tab)$/i.test(key));

let previous: Promise<unknown> = Promise.resolve();

/** The core records for one at a time. The answer ends it, and waits until the core has ended. */
function record(began: () => void, failed: () => void): () => Promise<void> {
  let ended = false;
  let release = () => {};
  const start = previous.then(async () => {
    if (ended) return false;
    await call("start_tamsel_keys_recording", { bindingId: "transcribe" });
    return true;
  });
  previous = new Promise<void>((resolve) => (release = resolve));
  start.then((recording) => recording && !ended && began(), () => !ended && failed());
  return async () => {
    if (!ended) {
      ended = true;
      void start
        .then((recording) => recording && call("stop_tamsel_keys_recording", {}))
        .catch(() => {})
        .finally(release);
    }
    await previous;
  };
}

interface Handlers {
  /** Whether the keys are meant for us. */
  inField(): boolean;
  onKey(binding: string): void;
  /** The user pressed Escape, or went to another window. */
  onLeave(): void;
}

export interface Capture {
  state: "starting" | "ready" | "error";
  /** What is held now, as a binding. */
  held: string;
  retry(): void;
  stop(): Promise<void>;
}

/** Runs while `active`. */
export function useKeyCapture(active: boolean, handlers: Handlers): Capture {
  const [state, setState] = useState<Capture["state"]>("starting");
  const [held, setHeld] = useState("");
  const [attempt, setAttempt] = useState(0);
  const latest = useRef(handlers);
  latest.current = handlers;
  const end = useRef(async () => {});

  useEffect(() => {
    if (!active) return;
    setState("starting");
    setHeld("");
    const combine = combiner();
    const ignore = listen("tamsel-keys-event", (event) => {
      if (!latest.current.inField()) return;
      if (event.is_key_down && /^esc(ape)?$/i.test(event.key ?? "")) return latest.current.onLeave();
      const { held, pressed } = combine(event);
      if (held) setHeld(held);
      if (!pressed) return;
      setHeld("");
      if (!isReserved(pressed)) latest.current.onKey(pressed);
    });
    const leave = () => latest.current.onLeave();
    const hide = () => document.hidden && leave();
    window.addEventListener("blur", leave);
    document.addEventListener("visibilitychange", hide);
    end.current = record(() => setState("ready"), () => setState("error"));
    return () => {
      ignore();
      window.removeEventListener("blur", leave);
      document.removeEventListener("visibilitychange", hide);
      void end.current();
    };
  }, [active, attempt]);

  return {
    state,
    held,
    retry: useCallback(() => setAttempt((attempt) => attempt + 1), []),
    stop: useCallback(() => end.current(), []),
  };
}
