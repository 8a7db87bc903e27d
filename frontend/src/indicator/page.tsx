// The recording indicator: a small window over all others that never takes the focus. It shows one
// thing at a time, from the opening microphone to the inserted text.

import { useEffect, useReducer, useRef, useState, type MouseEvent } from "react";
import { createRoot } from "react-dom/client";

import type { DictationView, LearningNotice, ResultView } from "../bindings";
import { call, listen } from "../core/bridge";
import { cancelCapture, readResult } from "../core/commands";
import { newer, sameToken } from "../core/revision";
import { startPage } from "../core/start";
import { watchProduct, type Watcher } from "../core/watcher";
import { useText } from "../texts";
import "../styles/tokens.css";
import "../styles/indicator.css";
import "../styles/overlay_page.css";
import { mayCancel, nothingShown, remember, type Shown } from "./bookkeeping";
import { IndicatorView } from "../controls/indicator";
import { Learned } from "./learned";
import { dictationNotice } from "./dictation_notices";
import { CaptureIndicator } from "./live";
import { tellOutline } from "./outline";
import { DictationNotice, FeedbackView, ResultDelivery } from "./outcome";

function useReducedMotion(): boolean {
  const [query] = useState(() => matchMedia("(prefers-reduced-motion: reduce)"));
  const [reduced, setReduced] = useState(query.matches);
  useEffect(() => {
    const changed = () => setReduced(query.matches);
    query.addEventListener("change", changed);
    return () => query.removeEventListener("change", changed);
  }, [query]);
  return reduced;
}

function useDictationNotice() {
  const [notices, setNotices] = useState<Parameters<typeof dictationNotice>[0]>([]);
  useEffect(() => {
    let told = false;
    const end = listen("notices-changed", (change) => {
      told = true;
      setNotices(change.notices);
    });
    call("get_active_notices", {}).then(
      (list) => told || setNotices(list),
      () => {},
    );
    return end;
  }, []);
  return dictationNotice(notices);
}

const ATTEMPTS = 4;
const ATTEMPT_EVERY = 180;

/** The result of the capture that just ended. It may be published a little after the capture's end. */
function useFinishedResult(shown: Shown, finished: DictationView | null): ResultView | null {
  const { snapshot, snapshotCapture } = shown;
  const scope = snapshot?.accountScopeId ?? null;
  const [found, setFound] = useState<{
    result: ResultView;
    revision: string;
    scope: string | null;
  }>();
  const last = snapshot?.lastResult;
  const told =
    finished && last && sameToken(last.token, finished.token) && snapshotCapture !== null
      ? !newer(finished.revision, snapshotCapture)
      : false;
  const token = finished?.token;

  useEffect(() => {
    if (!finished || !token || told) return;
    let open = true;
    const timers: ReturnType<typeof setTimeout>[] = [];
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      const ask = async () => {
        if (!open) return;
        const result = await (attempt === 3 ? readResult(token.id) : call("last_result", {}));
        if (!open || !sameToken(result?.token, token)) return;
        open = false;
        setFound({ result: result!, revision: finished.revision, scope });
      };
      timers.push(setTimeout(() => void ask().catch(() => {}), (attempt - 1) * ATTEMPT_EVERY));
    }
    return () => {
      open = false;
      timers.forEach(clearTimeout);
    };
  }, [token?.id, token?.generation, finished?.revision, scope, told]);

  if (!finished) return null;
  if (told) return last!;
  const current = found?.revision === finished.revision && found.scope === scope;
  return current && sameToken(found.result.token, finished.token) ? found.result : null;
}

function Indicator() {
  const t = useText();
  const [shown, change] = useReducer(remember, nothingShown);
  const watcher = useRef<Watcher>(undefined!);
  const still = useReducedMotion();
  const newestNotice = useDictationNotice();

  useEffect(() => {
    watcher.current = watchProduct({
      onCapture: (capture) => change({ kind: "capture", capture }),
      onSnapshot: (snapshot, captureRevision) =>
        change({ kind: "snapshot", snapshot, captureRevision }),
    });
    return () => watcher.current.dispose();
  }, []);

  const [learned, setLearned] = useState<LearningNotice | null>(null);
  useEffect(() => listen("dictation-learning-notice", setLearned), []);

  const { capture, snapshot, dictation, ordinary, cancellation } = shown;
  const look = snapshot?.settings.indicator ?? "minimal";
  const current = { look, still };
  const place = snapshot?.settings.indicatorPosition;
  useEffect(() => {
    document.documentElement.dataset.place = place;
  }, [place]);

  // The answer belongs to the record that asked, so the record itself is what is compared.
  const asked = useRef<typeof cancellation>(null);
  useEffect(() => {
    if (cancellation?.state !== "pending" || asked.current === cancellation) return;
    asked.current = cancellation;
    cancelCapture(cancellation.token)
      .catch(() => null)
      .then((reply) => {
        change({ kind: "cancelled", of: cancellation, reply });
        void watcher.current.refresh();
      });
  }, [cancellation]);

  function cancel() {
    if (capture?.token && mayCancel(shown, capture.token))
      change({ kind: "cancel", token: capture.token });
  }

  const ofDictation = sameToken(capture?.token, dictation);
  const finished =
    capture && ofDictation && capture.kind === "dictation" && capture.phase === "manual"
      ? capture
      : null;
  const result = useFinishedResult(shown, finished);
  const notice =
    !capture?.indicatorFeedback && sameToken(newestNotice?.token, dictation) ? newestNotice : null;
  const cancelState = sameToken(cancellation?.token, dictation) ? cancellation!.state : null;

  if (learned) return <Learned key={learned.id} notice={learned} />;

  if (capture?.indicatorFeedback)
    return <FeedbackView capture={capture} snapshot={snapshot} {...current} />;

  if (cancelState === "accepted" || cancelState === "revoked")
    return (
      <>
        <div role="status" className="consumer-overlay-status" />
        {cancelState === "revoked" && (
          <div
            className="consumer-capture-message"
            data-recovery-id={cancellation!.recoveryId ?? undefined}
          >
            {t("consumer.recording.revoked")}
          </div>
        )}
      </>
    );

  if (finished && result)
    return (
      <ResultDelivery
        key={`${result.id} ${result.revision}`}
        result={result}
        capture={finished}
        originalWanted={
          finished.originalRequested || sameToken(result.token, shown.originalRequested)
        }
        editorFailed={
          notice?.code === "PostProcessFailed" && result.effectiveVariant === "original"
        }
        {...current}
      />
    );

  if (finished?.origin === "ordinary")
    return (
      <IndicatorView
        state="magic"
        label={t("consumer.capture.processing")}
        phase={finished.phase}
        {...current}
      />
    );

  if (capture?.phase === "retained")
    return (
      <div role="status" className="consumer-overlay-status">
        {notice?.code === "NoWordsFound" && <div>{t("v7.noWordsTitle")}</div>}
        {t("consumer.capture.retained")}
      </div>
    );

  // The window is hardly higher than the disc: a notice takes its place.
  if (notice)
    return (
      <DictationNotice
        key={`${notice.token!.id} ${notice.code}`}
        notice={notice}
        revision={capture?.token ? capture.revision : null}
        ordinary={ordinary}
      />
    );

  if (capture?.token && capture.phase !== "manual")
    return (
      <div className="consumer-overlay-session">
        <CaptureIndicator
          key={`${capture.token.id} ${capture.token.generation}`}
          capture={capture}
          cancelling={cancelState === "pending" || cancelState === "checking"}
          cancelFailed={cancelState === "failed"}
          onCancel={cancel}
          onFailure={() => void watcher.current.refresh()}
          {...current}
        />
      </div>
    );

  return <div role="status" className="consumer-overlay-status" />;
}

/** A press on a button of the indicator must not move the focus away from what the user edits. */
function keepFocus(event: MouseEvent) {
  if ((event.target as Element).closest(".voice-actions, .rim-notice, .learn-notice"))
    event.preventDefault();
}

tellOutline();
createRoot(startPage()).render(
  <div className="consumer-overlay" onMouseDown={keepFocus}>
    <Indicator />
  </div>,
);
