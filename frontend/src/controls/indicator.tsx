// The indicator itself, in its two looks. Which state it is in is decided elsewhere.

import {
  AudioLines,
  Check,
  Clipboard,
  ClipboardCheck,
  Download,
  Mic,
  MicOff,
  Sparkles,
  WifiOff,
  X,
  type LucideIcon,
} from "lucide-react";
import { useEffect, useId, useLayoutEffect, useRef, useState, type ReactNode } from "react";

import type { DictationPhase } from "../bindings";
import { useText } from "../texts";
import { ContourAnimator, restFrame, speakingFrame, type Frame } from "./contour";

export type IndicatorState =
  | "opening"
  | "quiet"
  | "speech"
  | "magic"
  | "done"
  | "cancelled"
  | "copied"
  | "failed"
  | "silent"
  | "mic"
  | "loading"
  | "network";

/** What the disc can draw without words. */
const VISUALS = ["opening", "quiet", "speech", "magic", "done", "cancelled"] as const;
type Visual = (typeof VISUALS)[number];

const ICONS: Record<IndicatorState, LucideIcon> = {
  opening: Mic,
  quiet: Mic,
  speech: Mic,
  magic: Sparkles,
  done: Check,
  cancelled: X,
  copied: ClipboardCheck,
  failed: Clipboard,
  silent: AudioLines,
  mic: MicOff,
  loading: Download,
  network: WifiOff,
};

const isLive = (visual: string) => visual === "quiet" || visual === "speech";

interface Voice {
  /** From 0 to 1. */
  level: number;
  /** Changes with each new level, also when it is equal to the one before. */
  signal: string | null;
}

function Contour({ visual, voice, still }: { visual: Visual; voice: Voice; still: boolean }) {
  const id = useId().replaceAll(":", "");
  const drawing = useRef<SVGSVGElement>(null);
  const fed = useRef({ rms: 0, at: -Infinity });
  const live = isLive(visual);
  const moves = live && !still;

  useEffect(() => {
    fed.current = { rms: visual === "speech" ? voice.level : 0, at: performance.now() };
  }, [visual, voice.level, voice.signal]);

  useLayoutEffect(() => {
    const svg = drawing.current!;
    const draw = (frame: Frame) => {
      const part = (name: string) => svg.querySelector(`[data-part="${name}"]`)!;
      part("rim").setAttribute("d", frame.rim);
      part("echo").setAttribute("d", frame.echo);
      part("center").setAttribute("d", frame.center);
      part("tint").setAttribute("gradientTransform", `rotate(${frame.tintAngle} .5 .5)`);
      part("gloss").setAttribute("gradientTransform", `rotate(${frame.glossAngle} .5 .5)`);
      svg.style.setProperty("--voice-power", String(frame.power));
      svg.style.setProperty("--voice-halo", String(frame.halo));
    };
    if (!moves) {
      draw(visual === "speech" ? speakingFrame : restFrame);
      return;
    }
    const animator = new ContourAnimator();
    let active = false;
    let time = 0;
    let last = performance.now();
    draw(animator.frame(0));
    let next = requestAnimationFrame(function step(now) {
      next = requestAnimationFrame(step);
      // A level that is no longer renewed counts as silence.
      const rms = now - fed.current.at < 240 ? fed.current.rms : 0;
      if (!active && rms === 0 && now - last < 32) return;
      const seconds = Math.max(0, Math.min(0.05, (now - last) / 1000));
      last = now;
      time = (time + seconds) % 12;
      active = animator.advance(rms, seconds);
      draw(animator.frame(time));
    });
    return () => cancelAnimationFrame(next);
    // The voice may come and go without a new start of the drawing.
  }, [moves, moves ? "live" : visual]);

  const [rim, tint, gloss] = [`${id}-rim`, `${id}-tint`, `${id}-gloss`];
  return (
    <svg ref={drawing} className="indicator-contour" viewBox="0 0 100 100" aria-hidden="true">
      <defs>
        <linearGradient id={tint} data-part="tint" x1="0" y1=".7" x2="1" y2=".18">
          <stop offset="0" stopColor="var(--rim-sky)" />
          <stop offset=".32" stopColor="var(--rim-aqua)" />
          <stop offset=".63" stopColor="var(--rim-blue)" />
          <stop offset="1" stopColor="var(--rim-iris)" />
        </linearGradient>
        <linearGradient id={gloss} data-part="gloss">
          <stop offset="0" stopColor="#fff" />
          <stop offset=".28" stopColor="#fff" stopOpacity=".18" />
          <stop offset=".7" stopColor="#fff" stopOpacity=".25" />
          <stop offset="1" stopColor="#fff" />
        </linearGradient>
        <path id={rim} data-part="rim" fillRule="evenodd" strokeLinejoin="round" />
      </defs>
      <use href={`#${rim}`} className="indicator-bloom" stroke={`url(#${tint})`} />
      <use href={`#${rim}`} className="indicator-depth" />
      <use
        href={`#${rim}`}
        className="indicator-silk"
        stroke={`url(#${tint})`}
        fill={`url(#${tint})`}
      />
      <use
        href={`#${rim}`}
        className="indicator-shine"
        stroke={moves ? `url(#${gloss})` : "#fff"}
      />
      <path
        data-part="echo"
        className="indicator-echo"
        stroke={`url(#${tint})`}
        fill={`url(#${tint})`}
        fillRule="evenodd"
      />
      <path data-part="center" className="indicator-center" stroke={`url(#${tint})`} />
    </svg>
  );
}

interface DiscProps {
  visual: Visual;
  phase: DictationPhase | undefined;
  label: string;
  caption: ReactNode;
  still: boolean;
  voice: Voice;
}

/** Such a word needs all the room there is in the disc. */
const isLong = (text: string) => /\S{11}/.test(text);

export function IndicatorDisc({ visual, phase, label, caption, still, voice }: DiscProps) {
  const t = useText();
  const quiet = visual === "quiet";
  const hidden = isLive(visual) || visual === "opening" || visual === "done";
  return (
    <div className="consumer-disc" data-phase={phase} data-visual={visual}>
      <Contour visual={visual} voice={voice} still={still} />
      {visual === "magic" && <i className="indicator-orbit" />}
      {visual === "done" && <i className="indicator-check" />}
      {visual === "cancelled" && <i className="indicator-cross" />}
      {caption}
      {isLive(visual) &&
        !caption &&
        ["consumer.capture.quiet", "consumer.recording.indicator.listening"].map((key, place) => (
          <span
            key={key}
            className={quiet === (place === 0) ? "indicator-label" : "indicator-fading"}
            data-long={isLong(t(key))}
            aria-hidden="true"
          >
            {t(key)}
          </span>
        ))}
      <span
        role="status"
        className={hidden || caption ? "consumer-offscreen" : "indicator-label"}
        data-long={isLong(label)}
      >
        {label}
      </span>
    </div>
  );
}

/** Long enough that a pause between two words doesn't make the indicator flicker. */
const SPEECH_HOLD = 1750;

export function useSpeechHold(speaking: boolean): boolean {
  const [held, setHeld] = useState(speaking);
  useEffect(() => {
    if (speaking) {
      setHeld(true);
      return;
    }
    const timer = setTimeout(() => setHeld(false), SPEECH_HOLD);
    return () => clearTimeout(timer);
  }, [speaking]);
  return speaking || held;
}

const WAVE = [6, 11, 17, 10, 24, 17, 8, 16, 20, 10, 6];

interface IndicatorProps {
  state: IndicatorState;
  label: string;
  look: "minimal" | "classic";
  still: boolean;
  elapsed?: string | null;
  phase?: DictationPhase;
  voice?: Voice;
  percent?: number | null;
  /** Where the text that was copied will be pasted. */
  inTerminal?: boolean;
  children?: ReactNode;
}

const SILENCE: Voice = { level: 0, signal: null };

/** The children are the buttons that go with the state. */
export function IndicatorView(props: IndicatorProps) {
  const { state, label, look, still, elapsed, phase, voice = SILENCE, percent = null } = props;
  const t = useText();
  const actions = props.children;
  const usualKey = t("consumer.recording.indicator.pasteKey");
  const pasteKey = props.inTerminal ? usualKey.replace("+", "+Shift+") : usualKey;
  const data = actions && isLive(state) ? "locked" : state === "done" ? "ok" : state;
  const Icon = ICONS[state];
  const shownPercent = percent !== null && <small>{percent} %</small>;

  if (look === "classic") {
    const hidden = state === "done" || state === "speech";
    return (
      <div className="classic-indicator">
        <div className="voice-badge" data-voice={data} data-phase={phase}>
          {state === "speech" ? (
            <span className="voice-wave" aria-hidden="true">
              {WAVE.map((height, bar) => (
                <i key={bar} style={{ height, animationDelay: `${-137 * bar}ms` }} />
              ))}
            </span>
          ) : (
            <Icon size={state === "done" ? 24 : 18} />
          )}
          <b role="status" className={hidden ? "consumer-offscreen" : undefined}>
            {label}
            {state === "copied" && <span className="consumer-offscreen"> {pasteKey}</span>}
          </b>
          {shownPercent}
          {state === "copied" && <kbd aria-hidden="true">{pasteKey.replaceAll("+", " + ")}</kbd>}
          {elapsed && <time>{elapsed}</time>}
          {actions}
        </div>
      </div>
    );
  }

  const visual = VISUALS.find((each) => each === state);
  const onRim = state === "failed" || state === "mic";
  const captionText = percent === null ? label : t("consumer.recording.indicator.download");
  const caption = visual ? null : (
    <span
      className="indicator-label rim-label"
      data-state={state}
      data-long={isLong(captionText)}
      aria-hidden="true"
    >
      {(state === "silent" || state === "mic" || state === "network") && <Icon size={17} />}
      <strong>{captionText}</strong>
      {shownPercent}
      {state === "copied" && <kbd>{pasteKey}</kbd>}
    </span>
  );
  return (
    <div className={onRim ? "rim-notice" : "consumer-indicator-group"} data-voice={data}>
      <IndicatorDisc
        visual={visual ?? "quiet"}
        phase={phase}
        label={state === "copied" ? `${label} ${pasteKey}` : label}
        caption={caption}
        still={still}
        voice={voice}
      />
      {actions &&
        (onRim ? actions : <div className="consumer-record-actions voice-actions">{actions}</div>)}
    </div>
  );
}
