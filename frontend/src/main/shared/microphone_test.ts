// The test of the chosen microphone, as the core reports it. It ends with the view that shows it.

import { useCallback, useEffect, useRef, useState } from "react";

import type { MicrophoneTestPhase, MicrophoneTestStart } from "../../bindings";
import { call, listen, tell } from "../../core/bridge";

/** A voice at a usual distance is louder, the noise of a quiet room isn't. */
const VOICE = 0.01;

export function useMicrophoneTest() {
  const [phase, setPhase] = useState<MicrophoneTestPhase>("idle");
  const [level, setLevel] = useState(0);
  const [loudest, setLoudest] = useState(0); // since it began
  const running = useRef<Promise<MicrophoneTestStart> | null>(null);

  const stop = useCallback(() => {
    const started = running.current;
    running.current = null;
    setPhase((before) => (before === "error" ? "idle" : before));
    // It may have ended by itself, or never have begun.
    started?.then(({ token }) => tell("stop_microphone_test", { token })).catch(() => {});
  }, []);
  const start = useCallback(() => {
    setPhase("opening");
    setLoudest(0);
    const started = call("start_microphone_test", {});
    running.current = started;
    started.catch((error) => {
      // "Stale": a dictation took the microphone.
      if (running.current === started) setPhase(error === "Stale" ? "idle" : "error");
    });
  }, []);

  useEffect(() => {
    const hear = (level: number) => {
      setLevel(level);
      setLoudest((before) => Math.max(before, level));
    };
    const ends = [
      listen("microphone-test-state", ({ state, level }) => {
        // After an error comes "idle", and the user has yet to read what was wrong.
        setPhase((before) => (before === "error" && state === "idle" ? before : state));
        hear(level);
      }),
      listen("microphone-test-level", ({ level }) => hear(level)),
    ];
    const pressed = ({ key }: KeyboardEvent) => key === "Escape" && stop();
    const hidden = () => document.hidden && stop();
    window.addEventListener("keydown", pressed, true);
    window.addEventListener("pagehide", stop);
    document.addEventListener("visibilitychange", hidden);
    return () => {
      stop();
      window.removeEventListener("keydown", pressed, true);
      window.removeEventListener("pagehide", stop);
      document.removeEventListener("visibilitychange", hidden);
      for (const end of ends) end();
    };
  }, [stop]);

  const runs = phase === "opening" || phase === "ready";
  return {
    phase,
    level,
    runs,
    /** Nothing at all so far, as from one that is muted. */
    isSilent: phase === "ready" && loudest === 0,
    isFine: runs && loudest >= VOICE,
    start,
    stop,
  };
}

export type MicrophoneTest = ReturnType<typeof useMicrophoneTest>;
