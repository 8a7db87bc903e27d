// Signing in at the makers' service, and out again. Where there is no service, nothing speaks of it.

import { useEffect, useState, type FormEvent } from "react";

import type { AccountView, RecoveryEntry } from "../../bindings";
import { Dialog } from "../../controls/dialog";
import { useAction } from "../../controls/hooks";
import { Group, Row } from "../../controls/rows";
import { call, tell } from "../../core/bridge";
import { useText, type Text } from "../../texts";
import { useAddress } from "../shared/address";
import { isAtRest, useProduct } from "../shared/product";

/** The link in an e-mail leads here, too. */
const DIALOG = "#settings/data/account";

function whoIsIn({ emailHint }: AccountView, t: Text) {
  return emailHint ? t("v7.account.signedInAs", { email: emailHint }) : t("v7.account.signedIn");
}

function refusal(error: unknown, hasCode: boolean, t: Text) {
  const { code, retryAfterSeconds = 0 } = error as { code?: string; retryAfterSeconds?: number };
  switch (code) {
    case "rate_limited":
      return t("v7.account.tooOften", { minutes: Math.ceil(retryAfterSeconds / 60) || 1 });
    case "unavailable":
      return t("v7.account.noConnection");
    case "storage":
      return t("v7.account.notSaved");
    case "challenge_expired":
    case "superseded":
      return t("v7.account.expiredCode");
    case "coordination_required":
      return t("v7.account.signOutFirst");
    case "access_denied":
      return t(hasCode ? "v7.account.invalid" : "v7.account.sendFailed");
    default:
      return t(hasCode ? "v7.account.verifyFailed" : "v7.account.sendFailed");
  }
}

/** Whether that time has come. */
function useIsPast(time = ""): boolean {
  const [past, setPast] = useState("");
  useEffect(() => {
    const timer = setTimeout(() => setPast(time), Date.parse(time) - Date.now() + 1);
    return () => clearTimeout(timer);
  }, [time]);
  return past === time;
}

function SignIn({ access }: { access: AccountView }) {
  const t = useText();
  const { busy, failed, error, run } = useAction();
  const [email, setEmail] = useState("");
  const [code, setCode] = useState("");
  const [awaited, setAwaited] = useState(""); // the code that was sent last
  const sent = access.auth.stage === "code_sent" ? access.auth : undefined;
  const mayResend = useIsPast(sent?.resendAt);
  const challengeId = sent?.challengeId;
  useEffect(() => {
    if (!challengeId) return;
    setCode("");
    setAwaited(challengeId);
  }, [challengeId]);

  function submit(event: FormEvent) {
    event.preventDefault();
    if (!challengeId) void run(() => call("auth_begin", { email: email.trim() }));
    else if (code.length === 6) void run(() => call("auth_verify_code", { challengeId, code }));
  }
  let problem = failed && refusal(error, !!sent, t);
  if (!problem && access.reason === "link_failed") problem = t("v7.account.linkFailed");
  else if (!problem && access.mode === "signed_out" && access.reason === "offline")
    problem = t("v7.account.linkOffline");
  else if (!problem && awaited && !sent) problem = t("v7.account.expiredCode");

  return (
    <form className="account" noValidate onSubmit={submit}>
      {sent ? (
        <>
          <p>{t("v7.account.codeSent", { email: email || access.emailHint })}</p>
          <label htmlFor="account-code">{t("v7.account.code")}</label>
          <input
            key={challengeId}
            id="account-code"
            className="field"
            inputMode="numeric"
            autoComplete="one-time-code"
            autoFocus
            value={code}
            onChange={({ target }) => setCode(target.value.replace(/\D/g, "").slice(0, 6))}
          />
        </>
      ) : (
        <>
          <p>{t("v7.account.intro")}</p>
          <label htmlFor="account-email">{t("v7.account.email")}</label>
          <input
            id="account-email"
            className="field"
            type="email"
            autoComplete="email"
            autoFocus
            value={email}
            onChange={({ target }) => setEmail(target.value)}
          />
        </>
      )}
      {problem && <p role="alert">{problem}</p>}
      <div className="buttons">
        {challengeId && (
          <>
            <button
              type="button"
              className="btn ghost"
              onClick={() => {
                setAwaited("");
                tell("auth_cancel", { challengeId });
              }}
            >
              {t("v7.account.editEmail")}
            </button>
            <button
              type="button"
              className="btn"
              disabled={busy || !mayResend}
              onClick={() => void run(() => call("auth_resend", { challengeId }))}
            >
              {t("v7.account.resend")}
            </button>
          </>
        )}
        <button
          type="submit"
          className="btn primary"
          disabled={busy || (sent ? code.length < 6 : !email.trim())}
        >
          {t(sent ? "v7.account.signIn" : problem ? "v7.account.newCode" : "v7.account.send")}
        </button>
      </div>
    </form>
  );
}

function Unfinished({ entries }: { entries: RecoveryEntry[] }) {
  const t = useText();
  return (
    <ul className="account-unfinished">
      {entries.map(({ id, state }) => (
        <li key={id}>
          <span>{t(`v7.account.state_${state}`)}</span>
          <a className="btn" href="#texts" draggable={false}>
            {t("v7.open")}
          </a>
        </li>
      ))}
    </ul>
  );
}

/** Goes on by itself once nothing is in its way. */
function SignOut({ close }: { close(): void }) {
  const t = useText();
  const { value: product, reload } = useProduct();
  const { busy, failed, run } = useAction();
  const [attempt, setAttempt] = useState(0);
  const { capture, recoveries, pendingRevision } = product;
  const rests = isAtRest(product);
  const isFree = rests && recoveries.length === 0;

  const leave = () =>
    run(async () => {
      const { kind } = await call("auth_sign_out", {
        expectedPendingRevision: pendingRevision,
        discardPending: recoveries.length > 0,
      });
      if (kind === "signed_out") return close();
      // The page knew less than the core.
      await reload();
      setTimeout(() => setAttempt(attempt + 1), 300);
    });
  useEffect(() => {
    if (isFree) void leave();
  }, [isFree, attempt]);

  if (failed)
    return (
      <>
        <p role="alert">{t("v7.account.outFailed")}</p>
        <div className="buttons">
          <button type="button" className="btn" onClick={() => void leave()}>
            {t("consumer.retry")}
          </button>
        </div>
      </>
    );
  if (!rests && capture?.token) {
    const { token, canFinish } = capture;
    return (
      <>
        <p role="status">{t("v7.account.busy")}</p>
        <div className="buttons">
          <button type="button" className="btn" onClick={() => tell("cancel_capture", { token })}>
            {t("consumer.recording.indicator.cancel")}
          </button>
          {canFinish && (
            <button
              type="button"
              className="btn primary"
              onClick={() => tell("stop_capture", { token })}
            >
              {t("consumer.recording.indicator.stop")}
            </button>
          )}
        </div>
      </>
    );
  }
  if (recoveries.length === 0) return <p role="status">{t("v7.account.signingOut")}</p>;
  return (
    <>
      <p>{t("v7.account.unfinishedOut")}</p>
      <Unfinished entries={recoveries} />
      <div className="buttons">
        <button type="button" className="btn red" disabled={busy} onClick={() => void leave()}>
          {t("v7.account.discard")}
        </button>
      </div>
    </>
  );
}

function AccountDialog({ access, close }: { access: AccountView; close(): void }) {
  const t = useText();
  const { recoveries } = useProduct().value;
  const [leaving, setLeaving] = useState(false);
  const isIn = access.mode !== "signed_out";
  const hasEnded = access.reason === "requires_login";

  let content = <SignIn access={access} />;
  if (!isIn && recoveries.length > 0)
    content = (
      <>
        <p>{t("v7.account.unfinished")}</p>
        <Unfinished entries={recoveries} />
      </>
    );
  return (
    <Dialog title={t(isIn ? "v7.account.title" : "v7.account.signIn")} close={close}>
      {isIn && <p>{hasEnded ? t("v7.account.ended") : whoIsIn(access, t)}</p>}
      {isIn && leaving ? <SignOut close={close} /> : (!isIn || hasEnded) && content}
      {isIn && !leaving && (
        <>
          {access.reason === "offline" && <p>{t("v7.account.offline")}</p>}
          <div className="buttons">
            <button type="button" className="btn" onClick={() => setLeaving(true)}>
              {t("v7.account.signOut")}
            </button>
          </div>
        </>
      )}
    </Dialog>
  );
}

export function Account() {
  const t = useText();
  const { access } = useProduct().value;
  const address = useAddress();
  if (!access) return null;
  const isIn = access.mode !== "signed_out";
  const hasEnded = access.reason === "requires_login";
  function close() {
    if (access?.auth.stage === "code_sent")
      tell("auth_cancel", { challengeId: access.auth.challengeId });
    location.replace("#settings/data");
  }
  const next = isIn ? "v7.account.signOut" : "v7.account.signIn";
  return (
    <Group>
      <Row
        title={t("v7.account.title")}
        note={isIn ? whoIsIn(access, t) : t("v7.account.signInNote")}
      >
        <a className="btn" href={DIALOG} draggable={false}>
          {t(hasEnded ? "v7.account.signInAgain" : next)}
        </a>
      </Row>
      {address === DIALOG && <AccountDialog access={access} close={close} />}
    </Group>
  );
}
