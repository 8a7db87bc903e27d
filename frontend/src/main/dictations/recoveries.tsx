// Dictations that were cut off: their saved audio can be read once more, or deleted.

import { useRef, useState } from "react";

import type { RecoveryEntry } from "../../bindings";
import { Confirm, Dialog } from "../../controls/dialog";
import { useAction } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";

const SAMPLES_PER_SECOND = 16000n;

function savedTime(samples: string): string {
  const count = BigInt(samples);
  const seconds = count / SAMPLES_PER_SECOND;
  const short = (value: bigint) => `${value / 60n}:${String(value % 60n).padStart(2, "0")}`;
  return count > 0n && seconds === 0n ? `< ${short(1n)}` : short(seconds);
}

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
        {entry.coverage && (
          <small>{t("consumer.recovery.duration", { time: savedTime(entry.coverage.committedEnd) })}</small>
        )}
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
