// The two consents: to share all new dictations, and reports on how the program runs. Their texts are
// what people agree to, so there is no translation of ours: they stand in English and Russian alone.

import { useState } from "react";

import type { ConsentNotice, ConsentView } from "../../bindings";
import { Dialog } from "../../controls/dialog";
import { useAction, useLoaded } from "../../controls/hooks";
import { Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import "./consents.css";
import { useProduct } from "./product";
import type { useAllRecordings } from "./retention";

interface State {
  status: ConsentView;
  /** The user works without saving. */
  isPrivate: boolean;
  keepsRecordings: boolean;
  isSetup: boolean;
  /** There are terms, and the service takes what is shared under them. */
  isOffered: boolean;
}

interface Change {
  enabled: boolean;
  version: number;
  expectedAccountScopeId: string;
  policyId: string | null;
}

interface Topic {
  name: "dictations" | "program";
  read(): Promise<ConsentView>;
  write(change: Change): Promise<ConsentView>;
  needsRecordings: boolean;
  /** It has words for a consent of which nobody knows whether it was given. */
  tellsDoubt?: boolean;
  /** What it says under its name, by the text's key. */
  note(state: State): string;
  /** What people agree to, before and after the recipient. */
  terms: [string[], string[]];
}

const DICTATIONS: Topic = {
  name: "dictations",
  read: () => call("corpus_status", {}),
  write: (change) => call("set_corpus_consent", change),
  needsRecordings: true,
  note({ status, isPrivate, keepsRecordings, isSetup, isOffered }) {
    if (status.paused) return "paused";
    if (!status.online) {
      if (status.issue === "unsupported") return "unsupported";
      if (status.issue === "session") return "session";
      return status.enabled ? "queued" : "unavailable";
    }
    if (isPrivate) return "private";
    if (!isOffered) return "restricted";
    if (!keepsRecordings) return "needsHistory";
    return isSetup ? "setupDetail" : "detail";
  },
  terms: [["example"], ["scope", "contents", "identity", "exclusions", "retention"]],
};

const PROGRAM: Topic = {
  name: "program",
  read: () => call("diagnostics_status", {}),
  write: (change) => call("set_diagnostics_consent", change),
  needsRecordings: false,
  tellsDoubt: true,
  note({ status, isPrivate, isSetup, isOffered }) {
    if (status.remoteEnabled && !status.enabled && !status.allowed) return "previous";
    if (isPrivate) return "private";
    if (!status.enabled && !status.online) return "offline";
    if (!status.enabled && !isOffered) return "unavailable";
    return isSetup ? "setupDetail" : "detail";
  },
  terms: [["scope"], ["contents", "exclusions", "retention"]],
};

function Recipient({ notice }: { notice: ConsentNotice }) {
  const t = useText();
  return (
    <p>
      <b>{t("consent.recipient")}</b> {notice.operator} · {notice.contact}
      <br />
      <b>{t("consent.country")}</b> {notice.country}
    </p>
  );
}

interface RowProperties {
  topic: Topic;
  keepsRecordings: boolean;
  isSetup: boolean;
}

function ConsentRow({ topic, keepsRecordings, isSetup }: RowProperties) {
  const t = useText();
  const { historyPolicy, accountScopeId } = useProduct().value;
  const isPrivate = historyPolicy.withoutSaving ?? false;
  const loaded = useLoaded(topic.read, [], accountScopeId);
  // Newer than what was read last.
  const [answer, setAnswer] = useState<{ after: ConsentView; now: ConsentView }>();
  const [asked, ask] = useState<"give" | "takeBack">();
  const [outcome, setOutcome] = useState<"removed" | "replaced" | "termsChanged" | "unknown">();
  const { busy, failed, run } = useAction();
  const text = (key: string) => t(`consent.${topic.name}.${key}`);

  const status = answer?.after === loaded.value ? answer?.now : loaded.value;
  if (!status || !loaded.value) {
    if (!loaded.failed || isSetup) return null;
    return (
      <Row title={text("title")} note={text("unavailable")}>
        <button type="button" className="btn" onClick={() => void loaded.reload()}>
          {t("consumer.retry")}
        </button>
      </Row>
    );
  }
  const { enabled, notice, pendingDeletion, remoteEnabled, online } = status;
  const isOffered = online && status.allowed && !status.paused && !!notice;
  const mayGive =
    isOffered && !isPrivate && !pendingDeletion && (keepsRecordings || !topic.needsRecordings);
  if (isSetup && !isOffered && !enabled && !pendingDeletion && !remoteEnabled) return null;

  const open = (question: typeof asked) => {
    ask(question);
    setOutcome(undefined);
  };
  const change = (gives: boolean) =>
    run(async () => {
      setOutcome(undefined);
      const policyId = (gives && notice?.policyId) || null;
      const show = (now: ConsentView) => {
        setAnswer({ after: loaded.value!, now });
        ask(undefined);
        return now;
      };
      const wanted = { enabled: gives, version: 2, expectedAccountScopeId: accountScopeId };
      try {
        const now = show(await topic.write({ ...wanted, policyId }));
        if (!gives && now.online && !now.pendingDeletion)
          setOutcome(now.remoteEnabled ? "replaced" : "removed");
        if (now.enabled !== gives) throw new Error("The consent is as it was");
      } catch (error) {
        const now = show(await topic.read());
        if (gives && !now.online && topic.tellsDoubt) setOutcome("unknown");
        if (now.notice && now.notice.policyId !== policyId && gives) setOutcome("termsChanged");
        throw error;
      }
    });

  let problem = "";
  if (outcome === "termsChanged" || outcome === "unknown") problem = text(outcome);
  else if (failed) problem = t("v7.failed");
  const alert = problem && <p role="alert">{problem}</p>;
  if (pendingDeletion)
    return (
      <Row title={text("title")} note={text("pending")}>
        <button type="button" className="btn" disabled={busy} onClick={() => void change(false)}>
          {text("retry")}
        </button>
        {alert}
      </Row>
    );
  return (
    <>
      <Switch
        title={text("title")}
        note={text(topic.note({ status, isPrivate, keepsRecordings, isSetup, isOffered }))}
        checked={enabled}
        disabled={busy || (!enabled && !mayGive)}
        onChange={(wanted) => open(wanted ? "give" : "takeBack")}
      >
        {!online && (
          <button type="button" className="btn" onClick={() => void loaded.reload()}>
            {t("consumer.retry")}
          </button>
        )}
      </Switch>
      {alert}
      {remoteEnabled && !enabled && (
        <Row title={text("other")} note={outcome === "replaced" ? text("replaced") : undefined}>
          <button type="button" className="btn danger" onClick={() => open("takeBack")}>
            {text("takeBack")}
          </button>
        </Row>
      )}
      {outcome === "removed" && <p role="status">{text("removed")}</p>}
      {asked && (
        <Dialog
          title={text(asked === "give" ? "ask" : "stop")}
          close={() => open(undefined)}
          busy={busy}
          wide
        >
          {/* Has the focus first, so that people begin with it. */}
          <div className="terms" tabIndex={0}>
            {asked === "give" && notice ? (
              <>
                {topic.terms[0].map((key) => (
                  <p key={key}>{text(key)}</p>
                ))}
                <Recipient notice={notice} />
                {topic.terms[1].map((key) => (
                  <p key={key}>{text(key)}</p>
                ))}
              </>
            ) : (
              <p>{text("deletion")}</p>
            )}
          </div>
          <div className="buttons">
            <button type="button" className="btn" disabled={busy} onClick={() => open(undefined)}>
              {t("v7.cancel")}
            </button>
            {asked === "give" ? (
              <button
                type="button"
                className="btn primary"
                disabled={busy || !mayGive}
                onClick={() => void change(true)}
              >
                {text("agree")}
              </button>
            ) : (
              <button
                type="button"
                className="btn red"
                disabled={busy}
                onClick={() => void change(false)}
              >
                {text("takeBack")}
              </button>
            )}
          </div>
        </Dialog>
      )}
    </>
  );
}

interface Properties {
  recordings: ReturnType<typeof useAllRecordings>;
  isSetup?: boolean;
}

/** For whoever is signed in at the makers' service. */
export function Consents({ recordings, isSetup = false }: Properties) {
  const { access, historyPolicy } = useProduct().value;
  if (!access || access.mode === "signed_out") return null;
  const keepsRecordings = historyPolicy.enabled && (recordings.value?.days ?? 0) > 0;
  return (
    <>
      {[DICTATIONS, PROGRAM].map((topic) => (
        <ConsentRow
          key={topic.name}
          topic={topic}
          keepsRecordings={keepsRecordings}
          isSetup={isSetup}
        />
      ))}
    </>
  );
}
