// How the speech model comes, in words and figures, and what people can do about it.

import {
  CircleAlert,
  CircleCheck,
  Download,
  HardDrive,
  LoaderCircle,
  Pause,
  Play,
  RotateCw,
  WifiOff,
  type LucideIcon,
} from "lucide-react";
import { useEffect, useRef, useState } from "react";

import type { PreparationView } from "../bindings";
import { useText, type Text } from "../texts";

export type Wish =
  | { kind: "download" }
  | { kind: "confirm"; id: string; revision: string }
  | { kind: "pause" | "resume"; id: string };

export interface Preparation {
  phase: PreparationView["phase"];
  /** The phase, or why it failed. */
  status: string;
  icon: LucideIcon;
  title: string;
  /** It goes on where it stopped: the title says so for a moment. */
  resumed: boolean;
  detail: string;
  /** Of the download; empty while it isn't known. */
  size: string;
  /** How much is there; null: that says nothing now. */
  percent: number | null;
  action: { label: string; icon: LucideIcon; wish: Wish } | null;
  /** It comes as soon as somebody wants it. */
  isOffered: boolean;
}

const ICONS: Record<string, LucideIcon> = {
  unprepared: Download,
  awaiting_confirmation: Download,
  downloading: Download,
  checking: LoaderCircle,
  preparing: LoaderCircle,
  paused: Pause,
  ready: CircleCheck,
  no_space: HardDrive,
  offline: WifiOff,
};
const REASONS = [
  "offline",
  "no_space",
  "server",
  "integrity_failed",
  "download_interrupted",
  "preparation_interrupted",
  "pack_access_required",
];

function sizeText(bytes: number): string {
  if (!(bytes > 0)) return "";
  const [unit, size, maximumFractionDigits] =
    bytes >= 1e9 ? ["gigabyte", 1e9, 2] : ["megabyte", 1e6, 1];
  const language = document.documentElement.lang;
  return new Intl.NumberFormat(language, {
    style: "unit",
    unit: unit as string,
    maximumFractionDigits: maximumFractionDigits as number,
  }).format(bytes / (size as number));
}

function timeText(seconds: number, t: Text): string {
  const [n, unit] =
    seconds >= 3600
      ? [Math.round(seconds / 3600), "v7.hour"]
      : seconds >= 60
        ? [Math.ceil(seconds / 60), "v7.minute"]
        : [seconds, "v7.second"];
  return t("v7.eta", { n, unit: t(unit as string) });
}

/** Seconds; null while nobody can tell. */
function useTimeLeft({ id, phase, total, present }: Figures): number | null {
  const [left, setLeft] = useState<number | null>(null);
  const sample = useRef<{ at: number; present: number } | null>(null);
  useEffect(() => {
    sample.current = null;
    setLeft(null);
  }, [id, phase]);
  useEffect(() => {
    if (phase !== "downloading" || total === 0) return;
    const step = Math.min(1048576, total / 100);
    const now = { at: performance.now(), present };
    const before = sample.current;
    if (!before || present < before.present || before.present < step) {
      sample.current = now;
      setLeft(null);
    } else if (present >= total) {
      setLeft(null);
    } else if (now.at - before.at >= 2000 && present - before.present >= step) {
      const seconds = (now.at - before.at) / 1000;
      const rest = ((total - present) * seconds) / (present - before.present);
      setLeft(Math.max(1, Math.round(rest)));
      if (seconds >= 8) sample.current = now;
    }
    const silence = setTimeout(() => setLeft(null), 10000);
    return () => clearTimeout(silence);
  }, [id, phase, total, present]);
  return left;
}

/** The program's start is over. */
const SETTLED = 20000;

/** For a moment after it went on by itself, which it does after a new start of the program. */
function useResumed({ id, phase, present }: Figures): boolean {
  const [resumed, setResumed] = useState(false);
  const fresh = useRef(true);
  useEffect(() => {
    if (fresh.current && ["downloading", "paused", "ready"].includes(phase)) {
      fresh.current = false;
      setResumed(phase === "downloading" && present > 0 && performance.now() < SETTLED);
    }
    const timer = setTimeout(() => setResumed(false), 3500);
    return () => clearTimeout(timer);
  }, [id, phase]);
  return resumed;
}

interface Figures {
  id: string;
  phase: PreparationView["phase"];
  total: number;
  present: number;
}

function actionOf(view: PreparationView, isDamaged: boolean): Preparation["action"] {
  const { id, revision } = view;
  switch (view.phase) {
    case "downloading":
      return { label: "v7.pause", icon: Pause, wish: { kind: "pause", id } };
    case "paused":
      return { label: "v7.resume", icon: Play, wish: { kind: "resume", id } };
    case "awaiting_confirmation":
      return { label: "v7.download", icon: Download, wish: { kind: "confirm", id, revision } };
    case "unprepared":
      return { label: "v7.download", icon: Download, wish: { kind: "download" } };
    case "failed":
      if (!view.canRetry) return null;
      return isDamaged
        ? { label: "v7.redownload", icon: Download, wish: { kind: "download" } }
        : { label: "consumer.retry", icon: RotateCw, wish: { kind: "download" } };
    default:
      return null;
  }
}

/** Held where all that shows it finds it, so that what is measured isn't lost with a view. */
export function usePreparation(view: PreparationView | null): Preparation {
  const t = useText();
  const phase = view?.phase ?? "unprepared";
  const total = Number(view?.totalBytes ?? 0);
  const present = Number(view?.downloadedBytes ?? 0);
  const figures = { id: view?.id ?? "", phase, total, present };
  const left = useTimeLeft(figures);
  const resumed = useResumed(figures);

  const reason = REASONS.find((one) => one === view?.errorCode) ?? "failed";
  const status = phase === "failed" ? reason : phase;
  // Where nothing can be fetched, only a new installation helps.
  const isBroken = total === 0 && ["failed", "integrity_failed"].includes(status);
  const isDamaged = total > 0 && status === "integrity_failed";
  const known = total > 0 && (["downloading", "paused"].includes(phase) || present > 0);
  const percent =
    known && phase !== "ready" && !isDamaged
      ? Math.min(100, Math.floor((100 * present) / total))
      : null;
  const size = sizeText(Number(view?.requiredDownloadBytes ?? 0) || total);

  const detail = () => {
    if (isBroken) return t("errors.modelLoadFailed");
    if (phase === "downloading" && percent && left !== null) return timeText(left, t);
    if (status === "offline") return t("v7.resumeHint");
    if (status === "no_space" && view?.missingBytes)
      return t("v7.freeSpace", { size: sizeText(Number(view.missingBytes)) });
    return ["failed", "ready", "paused"].includes(phase) ? "" : size;
  };
  return {
    phase,
    status,
    resumed,
    icon: ICONS[status] ?? CircleAlert,
    title: t(
      isBroken
        ? "errors.modelLoadFailedTitle"
        : `v7.progress_${resumed && phase === "downloading" ? "resumed" : status}`,
    ),
    detail: detail(),
    size,
    percent,
    action: view && actionOf(view, isDamaged),
    isOffered: total > 0 && ["unprepared", "awaiting_confirmation", "failed"].includes(phase),
  };
}
