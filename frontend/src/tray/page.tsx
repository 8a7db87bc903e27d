// The tray's window: what the program does, and the actions that people want at hand. It never gets
// the focus, and may call nothing but the two commands of the tray.

import {
  ArrowUpRight,
  ClipboardCopy,
  FileText,
  Globe,
  Mic,
  Mouse,
  Power,
  Settings,
  ShieldCheck,
  Square,
  X,
  type LucideIcon,
} from "lucide-react";
import { useEffect } from "react";
import { createRoot } from "react-dom/client";

import type { TrayAction, TraySnapshot } from "../bindings";
import { BrandMark } from "../controls/brand_mark";
import { useAction, useLoaded } from "../controls/hooks";
import { IconButton } from "../controls/icon_button";
import { usePreparation, type Preparation } from "../controls/preparation";
import { DictationLanguage } from "../controls/languages";
import { call } from "../core/bridge";
import { showTheme } from "../core/theme";
import { showLanguage, useText } from "../texts";
import { keyLabel } from "../texts/keys";
import "../styles/tokens.css";
import "../styles/controls.css";
import "./tray.css";

interface Moment {
  state: "live" | "working" | "model" | "ready" | "warning";
  status: string;
  label: string;
  icon: LucideIcon;
  action?: TrayAction;
  percent?: number | null;
}

/** What is going on, as texts or their keys, and what the large button does about it. */
function momentOf(
  { job, phase, onboarding }: TraySnapshot,
  { phase: model, title, detail, icon, percent, action }: Preparation,
): Moment {
  if (job !== null && ["opening", "quiet", "speech"].includes(phase))
    return {
      state: "live",
      status: "v7.tray.recording",
      label: "v7.tray.stop",
      icon: Square,
      action: { kind: "stop", job },
    };
  if (job !== null)
    return {
      state: "working",
      status: "v7.tray.working",
      label: "v7.tray.cancel",
      icon: X,
      action: { kind: "cancel", job },
    };
  if (model !== "ready")
    return {
      state: "model",
      status: [title, detail].filter(Boolean).join(" · "),
      label: action?.label ?? title,
      icon: action?.icon ?? icon,
      action: action?.wish,
      percent,
    };
  if (!onboarding)
    return {
      state: "warning",
      status: "v7.statusWarning",
      label: "v7.tray.setup",
      icon: ArrowUpRight,
      action: { kind: "open" },
    };
  return {
    state: "ready",
    status: "v7.ready",
    label: "v7.tray.start",
    icon: Mic,
    action: { kind: "start" },
  };
}

function Menu({ now, reload }: { now: TraySnapshot; reload(): Promise<void> }) {
  const t = useText();
  const { busy, failed, run } = useAction();
  const act = (action: TrayAction) =>
    void run(() => call("tray_action", { session: now.session, action }).finally(reload));
  const moment = momentOf(now, usePreparation(now.preparation));
  const Icon = moment.icon;
  const live = now.job !== null;
  const keys = moment.state === "ready" || moment.state === "live";

  const row = (icon: LucideIcon, title: string, action: TrayAction, disabled = busy) => {
    const Glyph = icon;
    return (
      <button type="button" className="trayRow" disabled={disabled} onClick={() => act(action)}>
        <Glyph size={21} aria-hidden="true" />
        {t(title)}
      </button>
    );
  };

  return (
    <main className="trayMenu" data-state={moment.state}>
      <header className="trayHead">
        <button
          type="button"
          className="trayOpen"
          aria-label={t("v7.tray.open")}
          onClick={() => act({ kind: "open" })}
        >
          <BrandMark size={44} />
          <span>
            <b>
              {t("v7.product")} <ArrowUpRight size={14} aria-hidden="true" />
            </b>
            <span className="trayStatus" role="status">
              {t(failed ? "v7.failed" : moment.status)}
            </span>
          </span>
        </button>
        <IconButton icon={X} label={t("v7.tray.close")} onClick={() => act({ kind: "close" })} />
      </header>
      <button
        type="button"
        className="trayMain"
        aria-label={t(moment.label)}
        disabled={busy || !moment.action}
        onClick={() => moment.action && act(moment.action)}
      >
        <Icon
          size={22}
          fill={moment.state === "live" ? "currentColor" : "none"}
          aria-hidden="true"
        />
        <span>{t(moment.label)}</span>
        {typeof moment.percent === "number" && <kbd>{moment.percent}%</kbd>}
        {keys && now.key && <kbd>{keyLabel(now.key, t)}</kbd>}
        {keys && now.mouse && (
          <kbd>
            <Mouse size={13} aria-label={t("v7.mouse")} />
            {now.mouse.startsWith("x") ? now.mouse.toUpperCase() : t(`v7.mouse_${now.mouse}`)}
          </kbd>
        )}
      </button>
      {row(ClipboardCopy, "v7.tray.copy", { kind: "copy" }, busy || !now.hasLast)}
      {row(FileText, "v7.tray.detail", { kind: "detail" }, busy || !now.hasLast)}
      <hr />
      <div className="trayRow">
        <Globe size={21} aria-hidden="true" />
        <span>{t("v7.speech")}</span>
        <DictationLanguage
          kind="tray"
          known={now.preparation?.languages ?? []}
          spoken={now.spoken}
          value={now.language}
          disabled={live || busy}
          onChange={(language) => act({ kind: "language", language })}
        />
      </div>
      <div className="trayRow">
        <ShieldCheck size={21} aria-hidden="true" />
        <span>{t("v7.tray.private")}</span>
        <button
          type="button"
          role="switch"
          className="switch"
          aria-label={t("v7.tray.private")}
          aria-checked={now.withoutSaving}
          disabled={live || busy}
          onClick={() => act({ kind: "privacy", enabled: !now.withoutSaving })}
        />
      </div>
      <hr />
      {row(Settings, "v7.settings", { kind: "settings" })}
      <hr />
      {row(Power, "v7.tray.quit", { kind: "quit" })}
    </main>
  );
}

function Tray() {
  const { value: now, reload } = useLoaded(() => call("tray_snapshot", {}), ["tray-refresh"]);
  useEffect(() => {
    if (!now) return;
    showTheme(now.theme);
    showLanguage(now.locale);
  }, [now]);
  return now ? <Menu key={now.session} now={now} reload={reload} /> : null;
}

window.addEventListener("contextmenu", (event) => event.preventDefault());
createRoot(document.getElementById("root")!).render(<Tray />);
