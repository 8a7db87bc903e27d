// Tells the makers' team of a dictation that was recognised wrongly. The dialog shows and plays just
// what goes. Where there is no service, nothing speaks of it.

import { Flag, ShieldCheck } from "lucide-react";
import { useState, type ReactNode } from "react";

import type {
  HistoryAudioRecording,
  ReportPreview,
  ResultVariant,
  SentReport,
} from "../../bindings";
import { Dialog } from "../../controls/dialog";
import { useAction, useLoaded } from "../../controls/hooks";
import { Group, Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { dateAndTime } from "../shared/dates";
import { DeleteReport } from "../shared/delete_report";
import { useProduct } from "../shared/product";
import { useTyped } from "../shared/typed";
import { Player, useRecordings } from "./recordings";
import { VariantChoice } from "./variant_choice";
import "./report.css";

interface Reported {
  id: string;
  revision: string;
  createdAt?: string;
  reported?: boolean;
}

interface Properties {
  of: Reported;
  /** The report was sent or deleted. */
  changed(): void;
  close(): void;
}

export interface ReportOffer {
  title: string;
  open(): void;
  dialog: ReactNode;
}

/** Missing where there is nobody to report to. */
export function useReport(of: Reported, changed: () => void): ReportOffer | undefined {
  const t = useText();
  const { access } = useProduct().value;
  const [isOpen, setOpen] = useState(false);
  if (!access) return undefined;
  return {
    title: t(of.reported ? "v7.reported" : "v7.flag"),
    open: () => setOpen(true),
    dialog: isOpen && <ReportDialog of={of} changed={changed} close={() => setOpen(false)} />,
  };
}

export function ReportDialog({ of, changed, close }: Properties) {
  const t = useText();
  const { id, revision } = of;
  const preview = useLoaded(() => call("recognition_report_preview", { id, revision }));
  const kept = useRecordings([id]);
  const [sent, setSent] = useState<SentReport>();
  const [isGone, setGone] = useState(false);
  const { busy, failed, run } = useAction();

  const shown = preview.value;
  const send = (correction: string, typedCorrection: boolean, includeAudio: boolean) =>
    void run(async () => {
      const wanted = { id, revision, correction, typedCorrection, includeAudio };
      try {
        setSent(await call("submit_recognition_report", wanted));
      } catch (error) {
        if (error !== "feedback_deleted") throw error;
        setGone(true);
      }
      changed();
    });
  let content: ReactNode;
  if (!shown)
    content = preview.failed ? (
      <button type="button" className="btn" onClick={() => void preview.reload()}>
        {t("consumer.retry")}
      </button>
    ) : (
      <p role="status">{t("consumer.loading")}</p>
    );
  else if (isGone || shown.deleted || sent || shown.reported)
    content = (
      <Outcome
        of={of}
        preview={shown}
        sent={sent}
        isGone={isGone || shown.deleted}
        removed={() => {
          setGone(true);
          changed();
        }}
        close={close}
      />
    );
  else
    content = (
      <Form
        preview={shown}
        recording={kept && (kept.recordings.get(id) ?? null)}
        busy={busy}
        failed={failed}
        send={send}
        close={close}
      />
    );
  return (
    <Dialog title={t("v7.recognitionError")} close={close} busy={busy} wide>
      {of.createdAt && <p className="report-time">{dateAndTime(of.createdAt)}</p>}
      {content}
    </Dialog>
  );
}

interface FormProperties {
  preview: ReportPreview;
  /** null: none is kept. Missing until that is known. */
  recording: HistoryAudioRecording | null | undefined;
  busy: boolean;
  failed: boolean;
  send(correction: string, isTyped: boolean, withRecording: boolean): void;
  close(): void;
}

function Form({ preview, recording, busy, failed, send, close }: FormProperties) {
  const t = useText();
  const { access } = useProduct().value;
  const [variant, setVariant] = useState<ResultVariant>("ready");
  const [attached, attach] = useState(true);
  const [correction, setCorrection] = useState("");
  const { isTyped, hasOther, watch } = useTyped();
  const withRecording = attached && !!recording;
  const isSignedIn = access?.mode !== "signed_out" && access?.reason !== "requires_login";
  return (
    <>
      <p>{t("v7.reportIntro")}</p>
      <div className="versions">
        <VariantChoice value={variant} onChange={setVariant} />
      </div>
      <div className="dictated sheet" dir="auto" tabIndex={0}>
        {preview[variant]}
      </div>
      <Group>
        {recording ? (
          <Switch
            title={t("v7.attachAudio")}
            checked={attached}
            disabled={busy}
            onChange={attach}
          />
        ) : (
          <Row title={t(recording === null ? "v7.noRecording" : "consumer.loading")} />
        )}
      </Group>
      {withRecording && <Player recording={recording} />}
      <label className="report-correction">
        <span>
          {t("v7.correction")} <small>{t("v7.optional")}</small>
        </span>
        <textarea
          className="field"
          rows={2}
          dir="auto"
          disabled={busy}
          value={correction}
          onChange={({ target }) => setCorrection(target.value)}
          {...watch}
        />
        {hasOther && <small role="status">{t("v7.onlyTyped")}</small>}
      </label>
      <p className="report-access">
        <ShieldCheck size={17} aria-hidden="true" />
        {t("v7.reportAccess")}
      </p>
      {failed && <p role="alert">{t("v7.sendFailed")}</p>}
      <div className="buttons">
        <button type="button" className="btn" disabled={busy} onClick={close}>
          {t("v7.cancel")}
        </button>
        {isSignedIn ? (
          <button
            type="button"
            className="btn primary"
            disabled={busy || recording === undefined}
            onClick={() => send(correction, isTyped, withRecording)}
          >
            {t(busy ? "v7.sending" : withRecording ? "v7.sendAudio" : "v7.sendText")}
          </button>
        ) : (
          <a className="btn primary" href="#settings/data/account" draggable={false}>
            {t("v7.account.signIn")}
          </a>
        )}
      </div>
    </>
  );
}

interface OutcomeProperties {
  of: Reported;
  preview: ReportPreview;
  sent: SentReport | undefined;
  isGone: boolean;
  removed(): void;
  close(): void;
}

function Outcome({ of, preview, sent, isGone, removed, close }: OutcomeProperties) {
  const t = useText();
  const { id, revision } = of;
  const [asked, setAsked] = useState(false);
  let state = "v7.reported";
  if (isGone) state = "v7.reportRemoved";
  else if (sent) state = sent.alreadyReported ? "v7.recoveredReport" : "v7.reportSent";
  const number = sent?.displayNumber ?? preview.displayNumber;
  const hasAudio = sent?.hasAudio ?? null;
  return (
    <>
      <h3 className="report-state" role="status">
        <Flag size={19} aria-hidden="true" />
        {t(state)}
      </h3>
      {!isGone && (
        <>
          <p>
            {number && t("v7.reportNumber", { id: number })}
            {hasAudio !== null && ` · ${t(hasAudio ? "v7.reportWithAudio" : "v7.reportTextOnly")}`}
          </p>
          <small>{t("v7.reportAccess")}</small>
        </>
      )}
      <div className="buttons">
        {!isGone && (
          <button type="button" className="btn danger" onClick={() => setAsked(true)}>
            {t("v7.removeReport")}
          </button>
        )}
        <button type="button" className="btn primary" onClick={close}>
          {t("v7.done")}
        </button>
      </div>
      {asked && (
        <DeleteReport of={{ id, revision }} removed={removed} close={() => setAsked(false)} />
      )}
    </>
  );
}
