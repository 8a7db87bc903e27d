// The main window's page: how to dictate, whether everything for it is there, and what was said.

import { Check, CircleAlert, LoaderCircle, type LucideIcon } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { createRoot } from "react-dom/client";

import type { PreparationView, ProductSnapshot, ResultView } from "../bindings";
import { call, listen } from "../core/bridge";
import { startPage } from "../core/start";
import { watchProduct } from "../core/watcher";
import { useText } from "../texts";
import { keyLabel } from "../texts/keys";
import "../styles/tokens.css";
import "../styles/main_page.css";
import { Recoveries } from "./recoveries";
import { Toasts } from "./toasts";

type Readiness = "ready" | "working" | "missing";
const ICONS: Record<Readiness, LucideIcon> = {
  ready: Check,
  working: LoaderCircle,
  missing: CircleAlert,
};

function Part({ title, state, text }: { title: string; state: Readiness; text: string }) {
  const Icon = ICONS[state];
  return (
    <li data-state={state}>
      <Icon size={20} aria-hidden="true" />
      <div>
        <strong>{title}</strong>
        <span>{text}</span>
      </div>
    </li>
  );
}

function speechPack(preparation: PreparationView | null): [Readiness, string] {
  const phase = preparation?.phase ?? "unprepared";
  const works = phase === "checking" || phase === "preparing" || phase === "downloading";
  return [phase === "ready" ? "ready" : works ? "working" : "missing", `v7.progress_${phase}`];
}

/** The default microphone's name, null when there is none, undefined until the core has answered. */
function useMicrophone(): string | null | undefined {
  const [name, setName] = useState<string | null>();
  useEffect(() => {
    const read = () =>
      void call("get_available_microphones", {}).then(
        (list) => setName((list.find((device) => device.is_default) ?? list[0])?.name ?? null),
        () => setName(null),
      );
    read();
    // One may have been plugged in while the user was elsewhere, or unplugged while they dictated.
    window.addEventListener("focus", read);
    const end = listen("notices-changed", read);
    return () => {
      window.removeEventListener("focus", read);
      end();
    };
  }, []);
  return name;
}

function LastDictation({ last }: { last: ResultView }) {
  const t = useText();
  const [copy, setCopy] = useState<"none" | "copied" | "failed">("none");
  const copyText = () =>
    call("copy_result", {
      id: last.id,
      revision: last.revision,
      variant: last.effectiveVariant,
    }).then(
      () => setCopy("copied"),
      () => setCopy("failed"),
    );
  return (
    <>
      <p className="home-text">{last.preview}</p>
      <button className="consumer-control" onClick={() => void copyText()}>
        {t(copy === "copied" ? "v7.badge_copied" : "consumer.recording.indicator.copy")}
      </button>
      {copy === "failed" && <p role="alert">{t("settings.history.copyError")}</p>}
    </>
  );
}

function Home({ snapshot, refresh }: { snapshot: ProductSnapshot; refresh(): void }) {
  const t = useText();
  const microphone = useMicrophone();
  const key = snapshot.shortcuts.record.bindingLabel;
  const [pack, packText] = speechPack(snapshot.preparation);
  const last = snapshot.lastResult;
  return (
    <main>
      <section className="home-key">
        {key ? (
          <>
            <kbd>{keyLabel(key, t)}</kbd>
            <h1>{t("v7.press")}</h1>
            <p>{t("v7.cursor")}</p>
          </>
        ) : (
          <h1>{t("v7.noKey")}</h1>
        )}
      </section>
      <ul className="home-parts">
        <Part title={t("v7.recognition")} state={pack} text={t(packText)} />
        <Part
          title={t("v7.inputDevice")}
          state={microphone === undefined ? "working" : microphone ? "ready" : "missing"}
          text={microphone === undefined ? t("consumer.loading") : (microphone ?? t("v7.micError"))}
        />
      </ul>
      <section className="home-last">
        <h2>{t("v7.last")}</h2>
        {last ? <LastDictation key={last.id} last={last} /> : <p>{t("v7.empty")}</p>}
      </section>
      <Recoveries entries={snapshot.recoveries} refresh={refresh} />
    </main>
  );
}

function MainPage() {
  const t = useText();
  const [snapshot, setSnapshot] = useState<ProductSnapshot | null>(null);
  const [failed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);
  const [watcher, setWatcher] = useState<ReturnType<typeof watchProduct>>();
  useEffect(() => {
    setFailed(false);
    const started = watchProduct({
      onCapture: () => {},
      onSnapshot: setSnapshot,
      onFailure: () => setFailed(true),
    });
    setWatcher(started);
    return () => started.dispose();
  }, [attempt]);
  const refresh = useCallback(() => void watcher?.refresh(), [watcher]);

  if (snapshot) return <Home snapshot={snapshot} refresh={refresh} />;
  return (
    <main>
      <p role="status">{t(failed ? "consumer.unavailable" : "consumer.loading")}</p>
      {failed && (
        <button className="consumer-control" onClick={() => setAttempt(attempt + 1)}>
          {t("consumer.retry")}
        </button>
      )}
    </main>
  );
}

createRoot(startPage()).render(
  <div className="consumer-shell">
    <MainPage />
    <Toasts />
  </div>,
);
