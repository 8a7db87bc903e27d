// The indicator as it looks in a dictation, without one.

import { ChevronRight, Copy, Square, X } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";

import type { Indicator } from "../../bindings";
import { IndicatorView, type IndicatorState } from "../../controls/indicator";
import "../../styles/indicator.css";
import { useText, type Text } from "../../texts";

/** "locked" is a recording that goes on without the key. */
export type SampleState = Exclude<IndicatorState, "opening" | "network"> | "locked";

const LABELS: Record<SampleState, string> = {
  quiet: "consumer.capture.quiet",
  speech: "consumer.capture.speech",
  locked: "consumer.capture.speech",
  magic: "consumer.capture.processing",
  done: "consumer.recording.delivery.verified",
  copied: "v7.badge_copied",
  failed: "v7.badge_failed",
  cancelled: "v7.badge_cancelled",
  silent: "v7.badge_silent",
  mic: "v7.badge_mic",
  loading: "v7.badge_loading",
};
const TIMES: Partial<Record<SampleState, string>> = {
  quiet: "0:00",
  speech: "0:06",
  locked: "0:12",
  magic: "0:06",
};

/** As if somebody spoke. */
const LEVELS = [0.18, 0.35, 0.65, 0.55, 0.3, 0.12, 0.4, 0.7, 0.45, 0.17, 0.05, 0.02];
const LEVEL_TIME = 110;
const lessMotion = matchMedia("(prefers-reduced-motion: reduce)");

interface Properties {
  look: Indicator;
  state: SampleState;
  children?: ReactNode;
}

export function Sample({ look, state, children }: Properties) {
  const t = useText();
  const still = lessMotion.matches;
  const speaks = state === "speech" || state === "locked";
  const moves = speaks && look === "minimal" && !still;
  const [time, setTime] = useState(0);
  useEffect(() => {
    if (!moves) return;
    const timer = setInterval(() => setTime((time) => time + 1), LEVEL_TIME);
    return () => clearInterval(timer);
  }, [moves]);
  const level = moves ? LEVELS[time % LEVELS.length]! : 0.55;
  return (
    <div className="consumer-overlay">
      <IndicatorView
        state={state === "locked" ? "speech" : state}
        label={t(LABELS[state])}
        look={look}
        still={still}
        elapsed={look === "classic" ? TIMES[state] : null}
        voice={{ level: speaks ? level : 0, signal: String(time) }}
        percent={state === "loading" ? 42 : null}
      >
        {children}
      </IndicatorView>
    </div>
  );
}

interface ActionProperties {
  look: Indicator;
  state: SampleState;
  show(state: SampleState): void;
  openSettings(): void;
  t: Text;
}

/** The buttons that stand beside it in this state. */
export function sampleActions({ look, state, show, openSettings, t }: ActionProperties) {
  const classic = look === "classic";
  if (state === "locked")
    return (
      <>
        <button
          className="consumer-control voice-stop"
          aria-label={t("consumer.recording.indicator.stop")}
          onClick={() => show("magic")}
        >
          <Square size={13} fill="currentColor" />
        </button>
        <button
          className="consumer-control voice-cancel"
          aria-label={t("consumer.recording.indicator.cancel")}
          onClick={() => show("cancelled")}
        >
          <X size={classic ? 18 : 15} />
        </button>
      </>
    );
  if (state === "failed")
    return (
      <button className="voice-action" onClick={() => show("copied")}>
        {classic && <Copy size={14} />}
        {t("consumer.recording.indicator.copy")}
      </button>
    );
  if (state === "mic")
    return (
      <>
        <button className="voice-action" onClick={openSettings}>
          {t("v7.settings")}
          {classic && <ChevronRight size={14} />}
        </button>
        <button className="limit-close" aria-label={t("v7.close")} onClick={() => show("quiet")}>
          <X size={14} />
        </button>
      </>
    );
  return null;
}
