// Dictations that were cut off: their text can be had, or their saved audio read once more.

import { useRef, useState } from "react";

import type {
  AudioCoverage,
  RecoveryEntry,
  RecoveryReceipt,
  ResultView,
  TextPart,
} from "../../bindings";
import { Choice } from "../../controls/choice";
import { Confirm, Dialog } from "../../controls/dialog";
import { useAction, useLoaded } from "../../controls/hooks";
import { DictationLanguage } from "../../controls/languages";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { useProduct } from "../shared/product";
import { useAppSettings, useKnownLanguages } from "../shared/settings";
import { exactTime, isBlink, savedTime, wholeSeconds } from "./audio_time";
import { readPages, saveToFile } from "./stored_texts";

function mayPreview(entry: RecoveryEntry): boolean {
  return (
    entry.kind === "audio" &&
    entry.operationKind === "dictation" &&
    entry.actions.includes("preview")
  );
}

function headingKey(entry: RecoveryEntry): string {
  const has = (action: "receive" | "resume") => entry.actions.includes(action);
  if (entry.noWords) return "v7.noWordsTitle";
  if (mayPreview(entry)) return "consumer.recovery.interrupted";
  if (entry.kind === "audio" && !has("receive") && !has("resume"))
    return "consumer.recovery.audioUnavailable";
  if (entry.state === "received") return "consumer.recovery.received";
  return has("receive") ? "consumer.recovery.available" : "consumer.recovery.restorable";
}

function previewFailure(error: unknown): string {
  const code = (error as { code?: string } | null)?.code;
  if (code === "superseded") return "consumer.recovery.previewChanged";
  if (code === "unavailable") return "v7.noWordsTitle";
  if (code === "owned_effect_busy") return "consumer.recovery.previewUnavailable";
  return "consumer.recovery.previewFailed";
}

function Coverage({ coverage, endMayLack }: { coverage: AudioCoverage; endMayLack: boolean }) {
  const t = useText();
  const gaps = coverage.gaps.map((gap) => {
    switch (gap.kind) {
      case "missing_interval":
        return isBlink(BigInt(gap.end) - BigInt(gap.start))
          ? null
          : t("consumer.recovery.interval", wholeSeconds(gap.start, gap.end));
      case "rejected_at":
        return t("consumer.recovery.rejected", { time: wholeSeconds(gap.at).start });
      case "unlocated": {
        const rate = BigInt(gap.deviceRate);
        if (isBlink(BigInt(gap.droppedFrames), rate)) return null;
        const time = savedTime(gap.droppedFrames, rate);
        return `${t("consumer.recovery.unlocated")} ${t("consumer.recovery.missingDuration", { time })}`;
      }
      case "unknown_tail":
        return endMayLack ? null : t("consumer.recovery.tail");
    }
  });
  return (
    <>
      <small title={exactTime(coverage.committedEnd, document.documentElement.lang)}>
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

/** Where no words were found, somebody may have spoken another one. */
function OtherLanguage(choice: { value: string | null; busy: boolean; set(code: string): void }) {
  const settings = useAppSettings().value;
  return (
    <DictationLanguage
      known={useKnownLanguages()}
      spoken={settings?.spoken_languages ?? []}
      value={choice.value ?? settings?.selected_language}
      disabled={choice.busy}
      onChange={choice.set}
    />
  );
}

interface Received {
  receipt: RecoveryReceipt;
  /** Where it also stands in the history. */
  handle: ResultView | null;
}

/** What was kept of a dictation, which stays until the user deletes it. */
function RecoveredText({
  received: { receipt, handle },
  close,
}: {
  received: Received;
  close(): void;
}) {
  const t = useText();
  const { recoveryId, revision: receiptRevision, parts } = receipt;
  const [part, setPart] = useState<TextPart>(parts.includes("ready") ? "ready" : "original");
  const text = useLoaded(
    () =>
      readPages((offset, limit) =>
        call("read_recovery_part", { recoveryId, receiptRevision, part, offset, limit }),
      ),
    [],
    part,
  );
  const act = useAction();
  const [notice, setNotice] = useState("");
  const run = (work: () => Promise<string>) => {
    setNotice("");
    void act.run(async () => setNotice(await work()));
  };
  const which = { recoveryId, receiptRevision, part };
  return (
    <Dialog title={t("consumer.recovery.copyTitle")} close={close} busy={act.busy} wide>
      {parts.length > 1 && (
        <div className="versions">
          <Choice
            label={t("v7.version")}
            options={parts.map((id) => ({ id, title: t(`consumer.recovery.parts.${id}`) }))}
            value={part}
            onChange={(chosen) => {
              setPart(chosen);
              setNotice("");
            }}
          />
        </div>
      )}
      <div className="dictated sheet" dir="auto">
        {text.value ?? receipt.preview[part]}
      </div>
      {notice && <p role="status">{t(notice)}</p>}
      {(act.failed || text.failed) && <p role="alert">{t("consumer.recovery.failed")}</p>}
      <div className="buttons">
        {handle?.isArchived && (
          <a className="btn ghost" href={`#texts/${handle.id}`} draggable={false} onClick={close}>
            {t("consumer.recovery.archive")}
          </a>
        )}
        <button
          type="button"
          className="btn"
          disabled={act.busy}
          onClick={() =>
            run(() => saveToFile((path) => call("export_recovery_part", { ...which, path })))
          }
        >
          {t("v7.exportFile")}
        </button>
        <button
          type="button"
          className="btn primary"
          disabled={act.busy}
          onClick={() =>
            run(() => call("copy_recovery_part", which).then(() => "consumer.recovery.copied"))
          }
        >
          {t("consumer.recovery.copy")}
        </button>
      </div>
    </Dialog>
  );
}

function Recovery({ entry, refresh }: { entry: RecoveryEntry; refresh(): void }) {
  const t = useText();
  const preview = useAction();
  const get = useAction();
  const discard = useAction();
  const [text, setText] = useState<string | null>(null);
  const [language, setLanguage] = useState<string | null>(null);
  const [received, setReceived] = useState<Received | null>(null);
  const [asked, setAsked] = useState(false);
  const shown = { id: entry.id, expectedRevision: entry.revision };
  const busy = preview.busy || get.busy;
  const isReceived = entry.state === "received";

  const recover = async () => {
    const outcome = await call("recover_recording", shown);
    // Otherwise there is nothing to show yet: the entry has changed.
    if (outcome.kind === "dictation") setReceived(outcome);
  };
  return (
    <article data-recovery-id={entry.id}>
      <div className="recovery-text">
        <strong>{t(headingKey(entry))}</strong>
        {isReceived && <small>{t("consumer.recovery.localCopy")}</small>}
        {entry.coverage && (
          <Coverage coverage={entry.coverage} endMayLack={mayPreview(entry) && !entry.noWords} />
        )}
      </div>
      <div className="recoveries-buttons">
        {entry.noWords && <OtherLanguage value={language} busy={busy} set={setLanguage} />}
        {mayPreview(entry) && (
          <button
            type="button"
            className="btn"
            disabled={busy}
            onClick={() =>
              void preview
                .run(async () => {
                  const spoken = await call("preview_recovery_audio", { ...shown, language });
                  setText(spoken.text);
                })
                .then((done) => done || refresh())
            }
          >
            {t(
              preview.busy ? "consumer.recovery.previewPending" : "consumer.recovery.previewAction",
            )}
          </button>
        )}
        {entry.actions.includes("receive") && (
          <button
            type="button"
            className="btn"
            disabled={busy}
            onClick={() => void get.run(recover).then(refresh)}
          >
            {t(isReceived ? "v7.open" : "consumer.recovery.get")}
          </button>
        )}
        {entry.actions.includes("discard") && (
          <button type="button" className="btn" disabled={busy} onClick={() => setAsked(true)}>
            {t("consumer.recovery.discard")}
          </button>
        )}
      </div>
      {preview.failed && <p role="alert">{t(previewFailure(preview.error))}</p>}
      {get.failed && <p role="alert">{t("consumer.recovery.failed")}</p>}
      {text !== null && <Preview text={text} close={() => setText(null)} />}
      {received && <RecoveredText received={received} close={() => setReceived(null)} />}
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

export function Recoveries() {
  const t = useText();
  const { value: product, reload } = useProduct();
  if (product.recoveries.length === 0) return null;
  return (
    <section className="recoveries">
      <h2>{t("consumer.recovery.title")}</h2>
      {product.recoveries.map((entry) => (
        <Recovery key={entry.id} entry={entry} refresh={() => void reload()} />
      ))}
    </section>
  );
}
