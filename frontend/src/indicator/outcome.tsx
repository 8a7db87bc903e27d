// How a dictation went: its text and what can be done with it, or what went wrong.

import { ChevronRight, Copy, X } from "lucide-react";
import { useEffect, useState } from "react";

import type { DictationView, IndicatorAction, Notice, ResultView, Snapshot } from "../bindings";
import { IndicatorDisc, IndicatorView } from "../controls/indicator";
import { call, tell } from "../core/bridge";
import { useText } from "../texts";
import { noticeTexts } from "../texts/notices";
import { useArrival } from "./arrival";
import type { Look } from "./live";

const ICON_SIZE = 14;

export function FeedbackView({
  capture,
  snapshot,
  look,
  still,
}: Look & { capture: DictationView; snapshot: Snapshot | null }) {
  const t = useText();
  const feedback = capture.indicatorFeedback!;
  const label = {
    silent: "v7.badge_silent",
    cancelled: "v7.badge_cancelled",
    done: "consumer.recording.delivery.verified",
    mic: "v7.badge_mic",
    loading: "v7.badge_loading",
    network: "consumer.recording.indicator.network",
  }[feedback];
  const preparation = snapshot?.preparation;
  const total = preparation?.phase === "downloading" ? BigInt(preparation.totalBytes) : 0n;
  const percent =
    feedback === "loading" && preparation && total > 0n
      ? Math.min(100, Number((100n * BigInt(preparation.downloadedBytes)) / total))
      : null;
  const act = (action: IndicatorAction) =>
    tell("dictation_indicator_action", { revision: capture.revision, action });
  return (
    <IndicatorView state={feedback} label={t(label)} look={look} still={still} percent={percent}>
      {feedback === "mic" && (
        <>
          <button className="voice-action" onClick={() => act("settings")}>
            {t("v7.settings")}
            {look === "classic" && <ChevronRight size={ICON_SIZE} />}
          </button>
          <button
            className="limit-close"
            aria-label={t("consumer.recording.indicator.dismiss")}
            onClick={() => act("dismiss")}
          >
            <X size={ICON_SIZE} />
          </button>
        </>
      )}
    </IndicatorView>
  );
}

/** While the indicator has a button beside its text, its window takes the mouse. */
const offerCopy = (revision: string, active: boolean) =>
  tell("dictation_copy_surface", { revision, active });

interface ResultProps extends Look {
  result: ResultView;
  /** The capture that it came from. */
  capture: DictationView;
  originalWanted: boolean;
  editorFailed: boolean;
}

export function ResultDelivery({
  result,
  capture,
  originalWanted,
  editorFailed,
  look,
  still,
}: ResultProps) {
  const t = useText();
  const ordinary = capture.origin === "ordinary";
  const { id, revision, delivery } = result;
  const reason = delivery.kind === "verified" ? null : delivery.reason;
  const arrival = useArrival(result, ordinary);
  const [copy, setCopy] = useState<"none" | "copying" | "copied" | "failed">("none");
  // What the user did here counts more than what the core finds out later.
  const copied = copy === "copied" || (copy === "none" && arrival === "copied");
  const offersCopy = !copied && (arrival === "offer" || arrival === "copied");

  useEffect(() => {
    if (!ordinary || !offersCopy) return;
    offerCopy(capture.revision, true);
    return () => offerCopy(capture.revision, false);
  }, [ordinary, offersCopy, capture.revision]);

  const [inTerminal, setInTerminal] = useState(false);
  useEffect(() => {
    if (offersCopy || copied) call("user_is_in_terminal", {}).then(setInTerminal, () => {});
  }, [offersCopy, copied]);

  const showsOriginal =
    result.token !== null &&
    originalWanted &&
    result.effectiveVariant === "original" &&
    delivery.kind === "manual";

  async function copyText() {
    if (copy === "copying") return;
    setCopy("copying");
    const variant = showsOriginal ? "original" : result.effectiveVariant;
    setCopy(
      await call("copy_result", { id, revision, variant }).then(
        () => "copied" as const,
        () => "failed" as const,
      ),
    );
  }

  if (ordinary) {
    const arriving = arrival === "checking" ? "magic" : "done";
    const state = copied ? "copied" : offersCopy ? "failed" : arriving;
    const label = {
      magic: "consumer.capture.processing",
      done: "consumer.recording.delivery.verified",
      copied: "v7.badge_copied",
      failed:
        copy === "failed"
          ? "v7.badge_failed"
          : delivery.kind === "uncertain"
            ? "v7.badge_check_paste"
            : "v7.badge_text_ready",
    }[state];
    return (
      <IndicatorView
        state={state}
        label={t(label)}
        look={look}
        still={still}
        inTerminal={inTerminal}
      >
        {offersCopy && (
          <button
            className="voice-action"
            disabled={copy === "copying"}
            // Whoever gets here at the last moment still has time to press it.
            onPointerEnter={() => offerCopy(capture.revision, true)}
            onClick={() => void copyText()}
          >
            {look === "classic" && <Copy size={ICON_SIZE} />}
            {t("consumer.recording.indicator.copy")}
          </button>
        )}
      </IndicatorView>
    );
  }

  const sent = reason === "ordinary_paste_sent_unverified" ? "sentUnverified" : delivery.kind;
  const deliveryText = t(`consumer.recording.delivery.${sent}`);
  if (delivery.kind === "verified" && look === "minimal")
    return (
      <IndicatorDisc
        visual="done"
        phase={capture.phase}
        label={deliveryText}
        caption={null}
        still={still}
        voice={{ level: 0, signal: null }}
      />
    );
  const status = copied
    ? t("consumer.recording.copiedForPaste")
    : showsOriginal
      ? t("consumer.recording.manualOriginal")
      : deliveryText;
  return (
    <div className="consumer-group consumer-capture-message">
      <span role="status">{status}</span>
      {showsOriginal && <span>{t("consumer.recording.stopped")}</span>}
      {editorFailed && <span>{t("consumer.recording.editorFailed")}</span>}
      {delivery.kind !== "verified" && (
        <button
          className="consumer-control"
          disabled={copy === "copying"}
          onClick={() => void copyText()}
        >
          {t("consumer.recovery.copy")}
        </button>
      )}
      {copy === "failed" && <span role="alert">{t("settings.history.copyError")}</span>}
    </div>
  );
}

const RESTARTS = ["RecordingFailed", "MicrophoneSilent", "NoMicrophone"];

interface NoticeProps {
  notice: Notice;
  /** Of the capture that it is shown with. */
  revision: string | null;
  ordinary: boolean;
}

export function DictationNotice({ notice, revision, ordinary }: NoticeProps) {
  const t = useText();
  const [state, setState] = useState<"ready" | "running" | "started" | "failed">("ready");

  const key =
    notice.code === "RecordingFailed"
      ? notice.savedAudio === "none"
        ? "consumer.recording.noAudio"
        : notice.savedAudio === "recoverable"
          ? "consumer.recording.saved"
          : "consumer.recording.recordFailed"
      : noticeTexts[notice.code].title;
  const opensSettings = notice.code === "MicPermissionDenied";
  const restarts = ordinary && RESTARTS.includes(notice.code);
  const hasButton = opensSettings || restarts;

  useEffect(() => {
    if (!hasButton || revision === null) return;
    offerCopy(revision, true);
    return () => offerCopy(revision, false);
  }, [hasButton, revision]);

  async function act() {
    setState("running");
    try {
      if (opensSettings) await call("open_microphone_privacy_settings", {});
      else await call("begin_dictation", { style: "HandsFree", draftField: null });
      setState(opensSettings ? "ready" : "started");
    } catch {
      setState("failed");
    }
  }

  return (
    <div className="consumer-group consumer-capture-message">
      <span role="status">{t(key)}</span>
      {notice.code === "NoMicrophone" && <span>{t("consumer.recording.reconnect")}</span>}
      {hasButton && (
        <button
          className="consumer-control"
          disabled={state === "running" || state === "started"}
          onClick={() => void act()}
        >
          {t(opensSettings ? "consumer.recording.settings" : "consumer.recording.again")}
        </button>
      )}
      {state === "failed" && <span role="alert">{t("consumer.recording.failed")}</span>}
    </div>
  );
}
