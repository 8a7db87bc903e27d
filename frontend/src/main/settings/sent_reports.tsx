// The reports on wrongly recognised dictations that are still at the makers' service.

import { useState } from "react";

import type { ListedReport } from "../../bindings";
import { Dialog } from "../../controls/dialog";
import { useLoaded } from "../../controls/hooks";
import { Row } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { dateAndTime } from "../shared/dates";
import { DeleteReport } from "../shared/delete_report";

function Report({ report, removed }: { report: ListedReport; removed(): void }) {
  const t = useText();
  const { submittedAt, hasAudio } = report;
  const [asked, setAsked] = useState(false);
  return (
    <li>
      <div>
        <b>{t("v7.reportNumber", { id: report.displayNumber })}</b>
        {submittedAt && (
          <small>
            {`${dateAndTime(submittedAt)} · ${t(hasAudio ? "v7.reportWithAudio" : "v7.reportTextOnly")}`}
          </small>
        )}
        <small>{t("v7.reportUntil", { date: dateAndTime(report.expiresAt) })}</small>
      </div>
      <button type="button" className="btn danger" onClick={() => setAsked(true)}>
        {t("v7.delete")}
      </button>
      {asked && <DeleteReport of={report} removed={removed} close={() => setAsked(false)} />}
    </li>
  );
}

function SentReportsDialog({ close }: { close(): void }) {
  const t = useText();
  const { value: list, failed, reload } = useLoaded(() => call("list_recognition_reports", {}));
  const isStale = failed || list?.offline;
  const reports = list?.reports ?? [];
  return (
    <Dialog title={t("v7.sentReports")} close={close}>
      {!list && !failed && <p role="status">{t("consumer.loading")}</p>}
      {isStale && (
        <>
          <p role="alert">{t(reports.length > 0 ? "v7.reportsCached" : "v7.reportsUnavailable")}</p>
          <button type="button" className="btn" onClick={() => void reload()}>
            {t("consumer.retry")}
          </button>
        </>
      )}
      {reports.length > 0 && (
        <>
          <p>{t("v7.reportAccess")}</p>
          <ul className="sent-reports">
            {reports.map((report) => (
              <Report key={report.displayNumber} report={report} removed={() => void reload()} />
            ))}
          </ul>
        </>
      )}
      {list && !isStale && reports.length === 0 && <p role="status">{t("v7.noReports")}</p>}
    </Dialog>
  );
}

export function SentReports({ isSignedIn }: { isSignedIn: boolean }) {
  const t = useText();
  const [isOpen, setOpen] = useState(false);
  return (
    <Row title={t("v7.reportDataTitle")} note={t("v7.reportDataNote")}>
      {isSignedIn ? (
        <button type="button" className="btn" onClick={() => setOpen(true)}>
          {t("v7.sentReports")}
        </button>
      ) : (
        <a className="btn" href="#settings/data/account" draggable={false}>
          {t("v7.account.signIn")}
        </a>
      )}
      {isOpen && <SentReportsDialog close={() => setOpen(false)} />}
    </Row>
  );
}
