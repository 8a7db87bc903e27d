// Signing in and out against a scripted core: node account.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, idle, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const CHALLENGE = snapshot.access.auth.challengeId;
const [UNFINISHED] = snapshot.recoveries;

function newCore(settings = {}) {
  const core = new Core();
  Object.assign(core.settings, settings);
  core.snapshot = {
    ...structuredClone(snapshot),
    capture: idle(20),
    recoveries: [],
  };
  core.set = (access, rest = {}) => {
    const revision = String(Number(core.snapshot.revision) + 1);
    core.snapshot = {
      ...core.snapshot,
      ...rest,
      revision,
      access: access && { ...core.snapshot.access, ...access, revision },
    };
    const { capture, microphoneTest } = core.snapshot;
    core.snapshot.domainRevisions = {
      capture: capture.revision,
      access: access ? revision : "0",
      microphoneTest: microphoneTest.revision,
    };
    return core.snapshot;
  };
  core.set({ auth: { stage: "idle" }, emailHint: null, reason: null });
  return core;
}
const sent = (resendIn = 0) => ({
  emailHint: "j…@e…",
  auth: {
    stage: "code_sent",
    challengeId: CHALLENGE,
    expiresAt: new Date(Date.now() + 600000).toISOString(),
    resendAt: new Date(Date.now() + resendIn).toISOString(),
  },
});
const signedIn = { mode: "signed_in", auth: { stage: "idle" }, emailHint: "j…@e…", reason: null };
const refuse = (code, more) => () => {
  throw { code, ...more };
};

await browse(process.argv[2], async (open) => {
  const size = { width: 1220, height: 824 };
  const show = async (page, core, access, rest) =>
    page.send("product-state", core.set(access, rest));

  // Nobody hears of an account where there is no service.
  const without = newCore();
  without.set(null);
  let page = await open("/index.html#settings/data/account", without, size);
  await page.until("Local storage");
  assert.equal(
    await page.run(() => /account|sign in/i.test(document.body.innerText)),
    false,
    "no page speaks of an account",
  );
  assert.equal(await page.run(() => document.querySelector("dialog")), null);

  const core = newCore();
  page = await open("/index.html#settings/data", core, size);
  await page.until("For reports and sharing. Dictation works without it.");
  await page.click("a", "Sign in");
  await page.look("account-sign-in");
  await page.click("dialog input");
  await page.press("jo@example.org");
  for (const [code, text, more] of [
    ["unavailable", "No connection to the service"],
    ["rate_limited", "Try again in 2 min", { retryAfterSeconds: 61 }],
    ["storage", "This couldn’t be saved"],
  ]) {
    core.answers.auth_begin = refuse(code, more);
    await page.press("Enter");
    await page.until(text);
  }
  core.answers.auth_begin = async ({ email }) => {
    assert.equal(email, "jo@example.org", "the address stays");
    await show(page, core, sent(1500));
    return { challengeId: CHALLENGE };
  };
  await page.press("Enter");
  await page.until("on its way to jo@example.org");
  await page.until(() => document.activeElement.id === "account-code");
  await page.find("button:disabled", "Send again");
  await page.look("account-code");
  await page.find("button:enabled", "Send again");

  core.answers.auth_verify_code = refuse("access_denied");
  await page.press("12x3 45");
  await page.find("button:disabled", "Sign in");
  await page.press("6");
  await page.press("Enter");
  await page.until("This code isn’t right");
  assert.deepEqual(core.named("auth_verify_code"), [{ challengeId: CHALLENGE, code: "123456" }]);
  core.answers.auth_verify_code = () => void show(page, core, signedIn);
  await page.click("dialog button", "Sign in");
  await page.until("Signed in as j…@e…");
  await show(page, core, { mode: "needs_connection", reason: "offline" });
  await page.until("You don’t need to do anything");
  await page.look("account-signed-in");

  // Signing out waits for the dictation, and then for what the user does about an unfinished one.
  const speaking = { ...snapshot.capture, revision: "21", phase: "speech", canFinish: true };
  await show(page, core, signedIn, { capture: speaking });
  await page.click("dialog button", "Sign out");
  await page.until("Somebody is dictating");
  await page.click("dialog button", "Stop dictation");
  await core.called("stop_capture");
  await show(page, core, signedIn, { capture: idle(22), recoveries: [UNFINISHED] });
  await page.until("Recording saved");
  await page.look("account-unfinished");
  assert.deepEqual(core.named("auth_sign_out"), []);
  let tries = 0;
  core.answers.auth_sign_out = () => {
    if (++tries === 1) return { kind: "needs_decision" };
    core.set({ mode: "signed_out", emailHint: null }, { recoveries: [] });
    return { kind: "signed_out" };
  };
  await page.click("dialog button", "Delete and sign out");
  await core.called("auth_sign_out");
  await page.click("dialog button:enabled", "Delete and sign out");
  await page.gone("dialog");
  assert.equal(core.named("auth_sign_out")[1].discardPending, true);
  await show(page, core, {});

  // What is unfinished belongs to who made it.
  await show(page, core, {}, { recoveries: [UNFINISHED] });
  await page.click("a", "Sign in");
  await page.until("Open or delete them, then sign in");
  assert.equal(await page.run(() => document.querySelector("dialog input")), null);
  await page.click("dialog a", "Open");
  await page.until("Unfinished dictations");

  // A link from an e-mail leads here.
  await show(page, core, { reason: "link_failed" }, { recoveries: [] });
  await page.run(() => (location.hash = "settings/data/account"));
  await page.until("This link no longer works");
  await page.find("dialog button", "Send a new code");
  await page.look("account-link-failed");

  // The service has ended the session.
  await show(page, core, { ...signedIn, mode: "needs_connection", reason: "requires_login" });
  await page.until("The service has ended your session");
  await show(page, core, sent());
  core.answers.auth_verify_code = refuse("coordination_required");
  await page.click("dialog input");
  await page.press("123456");
  await page.press("Enter");
  await page.until("Sign out first");
  await page.look("account-ended");
  core.answers.auth_cancel = () => void show(page, core, { auth: { stage: "idle" } });
  await page.click("dialog button", "Change e-mail");
  await page.find("dialog input[type=email]");
  await show(page, core, sent());
  await page.find("#account-code");
  await page.press("Escape");
  await page.gone("dialog");
  assert.equal((await core.called("auth_cancel", 2)).length, 2, "nobody waits for the code");
  assert.deepEqual(await page.errors(), []);

  for (const app_language of ["en", "ru"])
    for (const width of [900, 360]) {
      const core = newCore({ app_language, theme: "dark" });
      const page = await open("/index.html#settings/data/account", core, { width, height: 700 });
      await page.until((language) => document.documentElement.lang === language, app_language);
      for (const [name, access] of Object.entries({
        out: {},
        sent: sent(60000),
        in: signedIn,
        ended: { mode: "needs_connection", reason: "requires_login" },
      })) {
        await show(page, core, access);
        await page.find("dialog .buttons");
        await page.look(`account-${name}-${app_language}-${width}`);
        assert.deepEqual(await misfits(page), [], `${name} ${app_language} ${width}`);
      }
    }
});
