// Hears the keys that the user presses to choose a new dictation key.

import { useCallback, useEffect, useRef, useState } from "react";

import type { KeyboardImplementation, RecordedKey } from "../../bindings";
import { call, listen } from "../../core/bridge";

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
const isReserved = (binding: string) =>
  binding.split("+").some((key) => /^(fn|esc|escape|tab)$/i.test(key));

/** A key that another program has taken for itself takes the focus away for so long. */
const LONGEST_PRESS = 1000;

const NAMES: Record<string, string> = {
  Backquote: "grave",
  BracketLeft: "leftbracket",
  BracketRight: "rightbracket",
  Delete: "forwarddelete",
  IntlBackslash: "section",
  NumpadAdd: "keypadplus",
  NumpadSubtract: "keypadminus",
};
const MODIFIERS: Record<string, string> = {
  Control: "ctrl",
  Alt: "alt",
  Shift: "shift",
  Meta: "super",
  OS: "super",
};

/** Tells of the keys that the page gets, as the core would. */
function hearInPage(hear: (event: RecordedKey) => void): () => void {
  const held = new Set<string>();
  const pressed = ({ type, code }: KeyboardEvent) => {
    const is_key_down = type === "keydown";
    const [, word = "", side = ""] = /^(Control|Alt|Shift|Meta|OS)(Left|Right)$/.exec(code) ?? [];
    let key: string | null = null;
    if (word) held[is_key_down ? "add" : "delete"](`${MODIFIERS[word]}_${side.toLowerCase()}`);
    else
      key =
        NAMES[code] ??
        code
          .replace(/^(Key|Digit|Arrow)/, "")
          .replace("Numpad", "Keypad")
          .toLowerCase();
    const modifiers = [...held];
    hear({
      modifiers,
      key,
      is_key_down,
      hotkey_string: [...modifiers, ...(key ? [key] : [])].join("+"),
    });
  };
  window.addEventListener("keydown", pressed);
  window.addEventListener("keyup", pressed);
  return () => {
    window.removeEventListener("keydown", pressed);
    window.removeEventListener("keyup", pressed);
  };
}

interface Way {
  begin(): Promise<unknown>;
  end(): Promise<unknown>;
  listen(hear: (event: RecordedKey) => void): () => void;
}
const WAYS: Record<KeyboardImplementation, Way> = {
  // The core listens, since a page isn't told of every key.
  tamsel_keys: {
    begin: () => call("start_tamsel_keys_recording", { bindingId: "transcribe" }),
    end: () => call("stop_tamsel_keys_recording", {}),
    listen: (hear) => listen("tamsel-keys-event", hear),
  },
  // Only keys that a page is told of can be chosen, once the core lets go of its own.
  framework: {
    begin: () => call("suspend_all_bindings", {}),
    end: () => call("resume_all_bindings", {}),
    listen: hearInPage,
  },
  none: { begin: () => Promise.reject(), end: () => Promise.resolve(), listen: () => () => {} },
};

let previous: Promise<unknown> = Promise.resolve();

/** The core records for one at a time. The answer ends it, and waits until the core has ended. */
function record(way: Way, began: () => void, failed: () => void): () => Promise<void> {
  let ended = false;
  let release = () => {};
  const start = previous.then(async () => {
    if (ended) return false;
    await way.begin();
    return true;
  });
  previous = new Promise<void>((resolve) => (release = resolve));
  start.then(
    (recording) => recording && !ended && began(),
    () => !ended && failed(),
  );
  return async () => {
    if (!ended) {
      ended = true;
      void start
        .then((recording) => recording && way.end())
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
export function useKeyCapture(
  active: boolean,
  implementation: KeyboardImplementation,
  handlers: Handlers,
): Capture {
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
    const way = WAYS[implementation];
    const ignore = way.listen((event) => {
      if (!latest.current.inField()) return;
      if (event.is_key_down && /^esc(ape)?$/i.test(event.key ?? ""))
        return latest.current.onLeave();
      const { held, pressed } = combine(event);
      if (held) setHeld(held);
      if (!pressed) return;
      setHeld("");
      if (!isReserved(pressed)) latest.current.onKey(pressed);
    });
    const leave = () => latest.current.onLeave();
    const hide = () => document.hidden && leave();
    let leaving = 0;
    const blur = () => (leaving = window.setTimeout(leave, LONGEST_PRESS));
    const focus = () => window.clearTimeout(leaving);
    window.addEventListener("blur", blur);
    window.addEventListener("focus", focus);
    document.addEventListener("visibilitychange", hide);
    end.current = record(
      way,
      () => setState("ready"),
      () => setState("error"),
    );
    return () => {
      ignore();
      focus();
      window.removeEventListener("blur", blur);
      window.removeEventListener("focus", focus);
      document.removeEventListener("visibilitychange", hide);
      void end.current();
    };
  }, [active, implementation, attempt]);

  return {
    state,
    held,
    retry: useCallback(() => setAttempt((attempt) => attempt + 1), []),
    stop: useCallback(() => end.current(), []),
  };
}
