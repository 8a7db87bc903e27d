// A dictation on its way, from the opening microphone to its text. The page renders what the core
// published; the buttons only call its commands.

import { Square, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";

import type { DictationSignal, DictationView, StreamTextEvent } from "../bindings";
import { IndicatorView, useSpeechHold, type IndicatorState } from "../controls/indicator";
import { call, listen } from "../core/bridge";
import { newer, sameToken } from "../core/revision";
import { useText } from "../texts";
import { clock } from "../texts/clock";

export interface Look {
  look: "minimal" | "classic";
  /** The user asked the system for less motion. */
  still: boolean;
}

function captureStatusKey(capture: DictationView, waiting: boolean): string {
  if (capture.phase === "publishing") return "consumer.recording.checking";
  if (capture.phase === "processing") {
    if (capture.kind === "voice_edit") return "consumer.recording.proposal";
    if (capture.originalRequested || waiting) return "consumer.recording.waitOriginal";
  }
  return `consumer.capture.${capture.phase}`;
}

/** The core tells the time of a recording when its state changes; in between it runs on here. */
function useElapsed(capture: DictationView): string | null {
  const [, tick] = useState(0);
  const seen = useRef({ text: capture.elapsedMs, at: performance.now() });
  if (seen.current.text !== capture.elapsedMs)
    seen.current = { text: capture.elapsedMs, at: performance.now() };
  const live = capture.phase === "quiet" || capture.phase === "speech";
  useEffect(() => {
    if (!live) return;
    const timer = setInterval(() => tick((count) => count + 1), 250);
    return () => clearInterval(timer);
  }, [live]);
  if (capture.elapsedMs === null) return null;
  const since = live ? Math.floor(performance.now() - seen.current.at) : 0;
  return clock((Number(capture.elapsedMs) + since) / 1000);
}

function useSignal(capture: DictationView, wanted: boolean): DictationSignal | null {
  const [signal, setSignal] = useState<DictationSignal | null>(null);
  useEffect(() => {
    if (!wanted) return;
    return listen("capture-signal", (next) => {
      if (!sameToken(next.token, capture.token)) return;
      setSignal((held) => (newer(next.revision, held?.revision ?? null) ? next : held));
    });
    // A dictation keeps its identity; its other states don't matter here.
  }, [wanted, capture.token?.id, capture.token?.generation]);
  return signal;
}

/** Of a long dictation only the end is shown. */
const MOST_LETTERS = 200;

/** What was said so far, in two lines. A screen reader would talk over the speaker. */
function Said() {
  const [said, setSaid] = useState<StreamTextEvent | null>(null);
  useEffect(() => listen("stream-text-event", setSaid), []);
  if (!said?.committed && !said?.tentative) return null;
  return (
    <div className="said" aria-hidden="true">
      <div>
        <p dir="auto">
          {said.committed.slice(-MOST_LETTERS)} <span>{said.tentative.slice(-MOST_LETTERS)}</span>
        </p>
      </div>
    </div>
  );
}

interface CaptureProps extends Look {
  capture: DictationView;
  cancelling: boolean;
  cancelFailed: boolean;
  onCancel(): void;
  /** A command failed: the state may have moved on. */
  onFailure(): void;
}

export function CaptureIndicator(props: CaptureProps) {
  const { capture, cancelling, cancelFailed, onCancel, onFailure, look, still } = props;
  const t = useText();
  const [asked, setAsked] = useState({ stop: false, original: false });
  const [failed, setFailed] = useState(false);
  const live = capture.phase === "quiet" || capture.phase === "speech";
  const signal = useSignal(capture, live && !still);
  const speaking = capture.phase === "speech";
  const held = useSpeechHold(speaking);
  const elapsed = useElapsed(capture);

  const heard = speaking && signal?.speech ? signal.normalizedLevel : 0;
  const voice = {
    level: speaking && still ? 0.55 : heard,
    signal: signal?.revision ?? null,
  };
  const state: IndicatorState = live
    ? held
      ? "speech"
      : "quiet"
    : capture.phase === "opening"
      ? "opening"
      : "magic";

  async function ask(what: "stop" | "original") {
    if (asked[what] || cancelling || !capture.token) return;
    setAsked((before) => ({ ...before, [what]: true }));
    setFailed(false);
    try {
      await call(what === "stop" ? "stop_capture" : "request_original", { token: capture.token });
    } catch {
      setAsked((before) => ({ ...before, [what]: false }));
      setFailed(true);
      onFailure();
    }
  }

  const ordinary = capture.kind === "dictation" && capture.origin === "ordinary";
  const statusKey = captureStatusKey(capture, asked.original);
  const label = t(ordinary && state === "magic" ? "consumer.capture.processing" : statusKey);
  const handsFree = live && capture.canFinish && capture.style === "HandsFree";
  const problem = (failed || cancelFailed) && (
    <p role="alert" className="consumer-capture-message">
      {t("consumer.recording.failed")}
    </p>
  );

  return (
    <>
      {live && <Said />}
      <IndicatorView
        state={state}
        label={label}
        look={look}
        still={still}
        elapsed={look === "classic" ? elapsed : null}
        phase={capture.phase}
        voice={voice}
      >
        {handsFree && (
          <>
            <button
              className="consumer-control voice-stop"
              aria-label={t("consumer.recording.indicator.stop")}
              onClick={() => void ask("stop")}
            >
              <Square size={13} fill="currentColor" />
              <span className="action-hint" aria-hidden="true">
                {t("consumer.recording.indicator.stopHint")}
              </span>
            </button>
            <button
              className="consumer-control voice-cancel"
              aria-label={t("consumer.recording.indicator.cancel")}
              onClick={onCancel}
            >
              <X size={look === "classic" ? 18 : 15} />
              <span className="action-hint" aria-hidden="true">
                {t("consumer.recording.cancel")}
              </span>
            </button>
          </>
        )}
        {capture.canRequestOriginal && !capture.originalRequested && (
          <button
            className="consumer-control"
            disabled={asked.original}
            onClick={() => void ask("original")}
          >
            {t("consumer.recording.original")}
          </button>
        )}
      </IndicatorView>
      {problem}
    </>
  );
}
