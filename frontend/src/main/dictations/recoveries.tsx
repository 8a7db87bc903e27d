// Dictations that were cut off: their saved audio can be read once more, or deleted.

import { useRef, useState } from "react";

import type { AudioCoverage, RecoveryEntry } from "../../bindings";
import { Confirm, Dialog } from "../../controls/dialog";
import { useAction } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { exactTime, savedTime } from "./audio_time";

function mayPreview(entry: RecoveryEntry): boolean {
  return (
    entry.kind === "audio" &&
    entry.operationKind === "dictation" &&
    entry.actions.includes("preview")
  );
}

function headingKey(entry: RecoveryEntry): string {
  const has = (action: "receive" | "resume") => entry.actions.includes(action);
  if (mayPreview(entry)) return "consumer.recovery.interrupted";
  if (entry.kind === "audio" && !has("receive") && !has("resume"))
    return "consumer.recovery.audioUnavailable";
  if (entry.state === "received") return "consumer.recovery.received";
  return has("receive") ? "consumer.recovery.available" : "consumer.recovery.restorable";
}

function previewFailure(error: unknown): string {
  const code = (error as { code?: string } | null)?.code;
  if (code === "superseded") return "consumer.recovery.previewChanged";
  if (code === "unavailable" || code === "owned_effect_busy")
    return "consumer.recovery.previewUnavailable";
  return "consumer.recovery.previewFailed";
}

function Coverage({ coverage, endMayLack }: { coverage: AudioCoverage; endMayLack: boolean }) {
  const t = useText();
  const exact = (samples: string, rate?: bigint) =>
    exactTime(samples, document.documentElement.lang, rate);
  const gaps = coverage.gaps.map((gap) => {
    switch (gap.kind) {
      case "missing_interval":
        return t("consumer.recovery.interval", { start: exact(gap.start), end: exact(gap.end) });
      case "rejected_at":
        return t("consumer.recovery.rejected", { time: exact(gap.at) });
      case "unlocated": {
        const time = exact(gap.droppedFrames, BigInt(gap.deviceRate));
        return `${t("consumer.recovery.unlocated")} ${t("consumer.recovery.missingDuration", { time })}`;
      }
      case "unknown_tail":
        return endMayLack ? null : t("consumer.recovery.tail");
    }
  });
  return (
    <>
      <small title={exact(coverage.committedEnd)}>
        {t("consumer.recovery.duration", { time: savedTime(coverage.committedEnd) })}
      </small>
      {endMayLack && <small>{t("consumer.recovery.previewWarning")}</small>}
      {gaps.map((gap, index) => gap && <small key={index}>{gap}</small>)}
    </>
  );
}

/** The text is stored nowhere else. */
function Preview({ text, close }: { text: string; close(): void }) {
  const t = useText();
  const shown = useRef<HTMLParagraphElement>(null);
  const [copied, setCopied] = useState<boolean | null>(null);
  function copy() {
    getSelection()!.selectAllChildren(shown.current!);
    setCopied(document.execCommand("copy"));
  }
  return (
    <Dialog title={t("consumer.recovery.previewTitle")} close={close}>
      <p>{t("consumer.recovery.previewWarning")}</p>
      <p ref={shown} className="dictated">
        {text}
      </p>
      {copied === false && <p role="alert">{t("consumer.recovery.previewCopyFailed")}</p>}
      <div className="buttons">
        {copied && <span role="status">{t("consumer.recovery.copied")}</span>}
        <button type="button" className="btn primary" onClick={copy}>
          {t("consumer.recovery.copy")}
        </button>
      </div>
    </Dialog>
  );
}

function Entry({ entry, refresh }: { entry: RecoveryEntry; refresh(): void }) {
  const t = useText();
  const preview = useAction();
  const discard = useAction();
  const [text, setText] = useState<string | null>(null);
  const [asked, setAsked] = useState(false);
  const shown = { id: entry.id, expectedRevision: entry.revision };
  return (
    <article data-recovery-id={entry.id}>
      <div className="recovery-text">
        <strong>{t(headingKey(entry))}</strong>
        {entry.coverage && <Coverage coverage={entry.coverage} endMayLack={mayPreview(entry)} />}
      </div>
      <div className="recoveries-buttons">
        {mayPreview(entry) && (
          <button
            type="button"
            className="btn"
            disabled={preview.busy}
            onClick={() =>
              void preview
                .run(async () => setText((await call("preview_recovery_audio", shown)).text))
                .then((done) => done || refresh())
            }
          >
            {t(preview.busy ? "consumer.recovery.previewPending" : "consumer.recovery.previewAction")}
          </button>
        )}
        {entry.actions.includes("discard") && (
          <button type="button" className="btn" disabled={preview.busy} onClick={() => setAsked(true)}>
            {t("consumer.recovery.discard")}
          </button>
        )}
      </div>
      {preview.failed && <p role="alert">{t(previewFailure(preview.error))}</p>}
      {text !== null && (
        <Preview text={text} close={() => setText(null)} />
      )}
      {asked && (
        <Confirm
          title={t("consumer.recovery.discardTitle")}
          text={t("consumer.recovery.warning")}
          yes={t("consumer.recovery.discard")}
          action={discard}
          work={() => call("discard_recording", shown).finally(refresh)}
          close={() => setAsked(false)}
        />
      )}
    </article>
  );
}

export function Recoveries({ entries, refresh }: { entries: RecoveryEntry[]; refresh(): void }) {
  const t = useText();
  if (entries.length === 0) return null;
  return (
    <section className="recoveries">
      <h2>{t("consumer.recovery.title")}</h2>
      {entries.map((entry) => (
        <Entry key={entry.id} entry={entry} refresh={refresh} />
      ))}
    </section>
  );
}
