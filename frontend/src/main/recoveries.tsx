// Dictations that were cut off: their saved audio can be read once more, or deleted.

import { useEffect, useRef, useState, type ReactNode } from "react";

import type { RecoveryEntry } from "../bindings";
import { call } from "../core/bridge";
import { useText } from "../texts";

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

function Dialog({ title, close, children }: { title: string; close(): void; children: ReactNode }) {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => dialog.current?.showModal(), []);
  return (
    <dialog ref={dialog} aria-label={title} onClose={close}>
      <h2>{title}</h2>
      {children}
    </dialog>
  );
}

type Open = { kind: "discard"; entry: RecoveryEntry } | { kind: "preview"; text: string } | null;

export function Recoveries({ entries, refresh }: { entries: RecoveryEntry[]; refresh(): void }) {
  const t = useText();
  const [running, setRunning] = useState<string | null>(null);
  const [open, setOpen] = useState<Open>(null);
  const [error, setError] = useState<{ id: string; key: string } | null>(null);
  const close = () => setOpen(null);

  async function run(entry: RecoveryEntry, action: () => Promise<void>, failure: (e: unknown) => string) {
    if (running) return;
    setRunning(entry.id);
    setError(null);
    try {
      await action();
    } catch (problem) {
      setError({ id: entry.id, key: failure(problem) });
      close();
      refresh();
    }
    setRunning(null);
  }
  const preview = (entry: RecoveryEntry) =>
    run(
      entry,
      async () => {
        const args = { id: entry.id, expectedRevision: entry.revision };
        setOpen({ kind: "preview", text: (await call("preview_recovery_audio", args)).text });
      },
      previewFailure,
    );
  const discard = (entry: RecoveryEntry) =>
    run(
      entry,
      async () => {
        await call("discard_recording", { id: entry.id, expectedRevision: entry.revision });
        close();
        refresh();
      },
      () => "consumer.recovery.failed",
    );

  if (entries.length === 0) return null;
  return (
    <section className="home-recoveries">
      <h2>{t("consumer.recovery.title")}</h2>
      {entries.map((entry) => (
        <article key={entry.id} data-recovery-id={entry.id}>
          <strong>{t(headingKey(entry))}</strong>
          {entry.coverage && (
            <span>
              {t("consumer.recovery.duration", { time: savedTime(entry.coverage.committedEnd) })}
            </span>
          )}
          <div className="home-buttons">
            {mayPreview(entry) && (
              <button
                className="consumer-control"
                disabled={running !== null}
                onClick={() => void preview(entry)}
              >
                {t(
                  running === entry.id && !open
                    ? "consumer.recovery.previewPending"
                    : "consumer.recovery.previewAction",
                )}
              </button>
            )}
            {entry.actions.includes("discard") && (
              <button
                className="consumer-control"
                disabled={running !== null}
                onClick={() => setOpen({ kind: "discard", entry })}
              >
                {t("consumer.recovery.discard")}
              </button>
            )}
          </div>
          {error?.id === entry.id && <p role="alert">{t(error.key)}</p>}
        </article>
      ))}
      {open?.kind === "preview" && (
        <Dialog title={t("consumer.recovery.previewTitle")} close={close}>
          <p>{t("consumer.recovery.previewWarning")}</p>
          <p className="home-text">{open.text}</p>
          <button className="consumer-control" onClick={close}>
            {t("consumer.close")}
          </button>
        </Dialog>
      )}
      {open?.kind === "discard" && (
        <Dialog title={t("consumer.recovery.discardTitle")} close={close}>
          <p>{t("consumer.recovery.warning")}</p>
          <div className="home-buttons">
            <button className="consumer-control" onClick={close}>
              {t("consumer.recording.cancel")}
            </button>
            <button
              className="consumer-control"
              disabled={running !== null}
              onClick={() => void discard(open.entry)}
            >
              {t("consumer.recovery.discard")}
            </button>
          </div>
        </Dialog>
      )}
    </section>
  );
}
