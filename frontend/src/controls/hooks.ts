// What a view needs to show a value of the core and to change it. A control always shows what the
// core answered, never what was clicked.

import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";

import { listen } from "../core/bridge";
import { actionBegins } from "./focus";

/** A value that the core holds. */
export interface Loaded<T> {
  /** Missing until the first answer, and after a reading that failed. */
  value: T | undefined;
  failed: boolean;
  reload(): Promise<void>;
}

type Event = Parameters<typeof listen>[0];

/**
 * Reads when the view is shown, whenever the window gets the focus, and on these events of the core.
 * A `read` that asks for something else, such as the next dictation, comes with another `key`.
 */
export function useLoaded<T>(
  read: () => Promise<T>,
  on: Event[] = [],
  key?: string | number,
): Loaded<T> {
  const [answer, setAnswer] = useState<{ value?: T; failed: boolean }>({ failed: false });
  const latest = useRef({ read, on, attempt: 0 });
  latest.current.read = read;

  const reload = useCallback(async () => {
    const attempt = ++latest.current.attempt;
    const next = await latest.current.read().then(
      (value) => ({ value, failed: false }),
      () => ({ failed: true }),
    );
    if (attempt === latest.current.attempt) setAnswer(next);
  }, []);

  useEffect(() => {
    const now = latest.current;
    const again = () => void reload();
    const ends = now.on.map((event) => listen(event, again));
    window.addEventListener("focus", again);
    again();
    return () => {
      now.attempt++; // an answer that is still on its way has nobody to go to
      setAnswer({ failed: false });
      window.removeEventListener("focus", again);
      for (const end of ends) end();
    };
  }, [key, reload]);

  return { value: answer.value, failed: answer.failed, reload };
}

/** The value, and until there is another one, the last: also while something else is being read. */
export function useLast<T>({ value, failed }: Loaded<T>): T | undefined {
  const last = useRef<T>();
  if (value !== undefined || failed) last.current = value;
  return last.current;
}

/** What the user set going, such as a deletion. */
export interface Action {
  busy: boolean;
  failed: boolean;
  /** As the core sent it. */
  error: unknown;
  /** Answers whether it went well. While one runs, another isn't begun. */
  run(work: () => Promise<unknown>): Promise<boolean>;
}

export function useAction(): Action {
  const [state, setState] = useState({ busy: false, failed: false, error: undefined as unknown });
  const running = useRef(false);
  useLayoutEffect(() => (state.busy ? actionBegins() : undefined), [state.busy]);
  const run = useCallback(async (work: () => Promise<unknown>) => {
    if (running.current) return false;
    running.current = true;
    setState({ busy: true, failed: false, error: undefined });
    const result = await work().then(
      () => ({ failed: false, error: undefined }),
      (error: unknown) => ({ failed: true, error }),
    );
    running.current = false;
    setState({ busy: false, ...result });
    return !result.failed;
  }, []);
  return { ...state, run };
}

export interface Setting<T> {
  value: T | undefined;
  /** Nothing can be chosen while it isn't known, or is being changed. */
  disabled: boolean;
  failed: boolean;
  set(value: T): void;
}

/** One setting out of a record, such as all settings or the snapshot. */
export function useSetting<All, T>(
  all: Loaded<All>,
  pick: (all: All) => T,
  write: (value: T) => Promise<unknown>,
): Setting<T> {
  const { busy, failed, run } = useAction();
  return {
    value: all.value === undefined ? undefined : pick(all.value),
    disabled: all.value === undefined || busy,
    failed: all.failed || failed,
    set: (value) => void run(() => write(value).finally(all.reload)),
  };
}
