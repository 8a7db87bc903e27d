// What people send to the makers, and take back, against a scripted core: node sharing.mjs DIST
import assert from "node:assert/strict";

import { id, newCore } from "./history_core.mjs";
import { browse, idle, misfits } from "./scripted_browser.mjs";

const REPORT = "00000000-0000-4000-8000-0000abcdef01";
const NOTICE = {
  operator: "Example",
  contact: "help@example.org",
  country: "Nowhere",
  policyId: "0".repeat(64),
};
const NONE = {
  allowed: true,
  enabled: false,
  remoteEnabled: false,
  paused: false,
  notice: NOTICE,
  pendingDeletion: false,
  online: true,
  issue: null,
};

function sharingCore(mode = "signed_in", settings = {}) {
  const core = newCore(4, settings);
  core.snapshot.capture = idle(12);
  const { access } = core.snapshot;
  core.snapshot.access = mode && { ...access, mode, reason: null, auth: { stage: "idle" } };
  core.snapshot.domainRevisions.access = mode ? access.revision : "0";
  core.snapshot.historyPolicy = { revision: "1", enabled: true, retentionDays: 7 };
  core.preview = {
    original: "see our em is down",
    ready: "See our em is down.",
    reported: false,
    deleted: false,
    expiresAt: null,
    displayNumber: null,
  };
  core.answers.recognition_report_preview = () => core.preview;
  core.answers.submit_recognition_report = {
    alreadyReported: false,
    displayNumber: "abcdef01",
    hasAudio: true,
  };
  core.answers.delete_recognition_report = null;
  core.reports = [
    {
      id: id(2),
      revision: "0",
      expiresAt: "2027-02-01T12:00:00Z",
      displayNumber: "abcdef01",
      reportId: REPORT,
      submittedAt: "2027-01-01T12:00:00Z",
      hasAudio: true,
    },
  ];
  core.answers.list_recognition_reports = () => ({ reports: core.reports, offline: false });
  core.consents = { corpus: { ...NONE }, diagnostics: { ...NONE } };
  for (const kind of ["corpus", "diagnostics"]) {
    core.answers[`${kind}_status`] = () => core.consents[kind];
    core.answers[`set_${kind}_consent`] = ({ enabled }) =>
      (core.consents[kind] = { ...core.consents[kind], enabled, remoteEnabled: enabled });
  }
  return core;
}
const flag = (page, place) =>
  page.run((place) => {
    const flags = document.querySelectorAll(
      ".entry button[aria-label='Report a recognition error']",
    );
    flags[place].click();
  }, place);
const says = (page, text) => page.run((text) => document.body.innerText.includes(text), text);

await browse(process.argv[2], async (open) => {
  const size = { width: 1220, height: 824 };

  // Where there is no service, nothing speaks of it.
  let core = sharingCore(null);
  let page = await open("/index.html#texts", core, size);
  await page.find(".entry");
  assert.equal(
    await page.run(() => document.querySelector("[aria-label*='ecognition error']")),
    null,
  );
  await page.run(() => (location.hash = "settings/data"));
  await page.until("What is sent over the network");
  for (const text of ["Recognition errors", "Share all", "diagnostics"])
    assert.ok(!(await says(page, text)), text);

  // Signed out, people see what would go, and can sign in.
  core = sharingCore("signed_out");
  page = await open("/index.html#texts", core, size);
  await page.find(".entry");
  await flag(page, 0);
  await page.find("dialog a", "Sign in");
  assert.ok(!(await says(page, "Send text")));
  await page.run(() => (location.hash = "settings/data"));
  await page.until("Recognition errors");
  assert.ok(!(await says(page, "Share all new dictations")));

  // Two clicks send a report, with just what the dialog shows.
  core = sharingCore();
  page = await open("/index.html#texts", core, size);
  await page.find(".entry");
  await flag(page, 2);
  await page.until("See our em is down.");
  await page.click("dialog button", "Transcript");
  await page.until("see our em is down");
  await page.look("report");
  await page.click("dialog textarea");
  await page.press("CRM is downn");
  await page.press("\uE003"); // Backspace
  core.answers.submit_recognition_report = () => {
    throw "unavailable";
  };
  await page.click("dialog button", "Send recording and text");
  await page.until("We couldn’t confirm delivery");
  core.answers.submit_recognition_report = {
    alreadyReported: false,
    displayNumber: "abcdef01",
    hasAudio: true,
  };
  await page.click("dialog button", "Send recording and text");
  await page.until("Report sent");
  await page.until("Report #abcdef01 · Text and recording");
  await page.look("report-sent");
  const wanted = {
    id: id(2),
    revision: "1",
    correction: "CRM is down",
    typedCorrection: true,
    includeAudio: true,
  };
  assert.deepEqual(core.named("submit_recognition_report"), [wanted, wanted]);
  await page.click("dialog button", "Delete report");
  await page.click("dialog dialog button", "Delete");
  await page.until("Report deleted");
  await page.click("dialog button", "Done");
  await page.gone("dialog");

  // What wasn't typed stays here, which people learn at once.
  await flag(page, 0);
  await page.click("dialog textarea");
  await page.run(() => document.execCommand("insertText", false, "pasted"));
  await page.until("Only what you type here is sent");
  await page.click("dialog button", "Send text");
  await core.called("submit_recognition_report", 3);
  assert.equal(core.named("submit_recognition_report")[2].typedCorrection, false);
  await page.click("dialog button", "Done");

  // So does what is typed into a text that is corrected.
  await page.run((id) => (location.hash = `texts/${id}`), id(1));
  await page.click("dialog button", "Edit");
  await page.click("dialog textarea");
  await page.press("!");
  await page.click("dialog button", "Save");
  await page.find("dialog p", "Saved");
  assert.equal(core.named("edit_history_text")[0].typedCorrection, true);

  // What was sent.
  await page.run(() => (location.hash = "settings/data"));
  for (const late of ["Disk usage", "App diagnostics"]) await page.until(late); // they move the rest
  await page.click("button", "Sent reports");
  await page.until("Report #abcdef01");
  await page.look("sent-reports");
  await page.click("dialog li button", "Delete");
  core.answers.delete_recognition_report = () => void (core.reports = []);
  await page.click("dialog dialog button", "Delete");
  await page.until("There are no reports");
  assert.deepEqual(core.named("delete_recognition_report").at(-1), {
    id: id(2),
    revision: "0",
    reportId: REPORT,
  });
  await page.press("Escape");
  await page.gone("dialog");

  // A consent is given on terms that people have seen, and its switch shows what the core answered.
  await page.click("[role=switch]", "Share all new dictations");
  await page.until("Example · help@example.org");
  await page.look("consent");
  await page.click("dialog button", "I agree to share");
  await page.gone("dialog");
  const change = { expectedAccountScopeId: core.snapshot.accountScopeId, version: 2 };
  assert.deepEqual(core.named("set_corpus_consent"), [
    { ...change, enabled: true, policyId: NOTICE.policyId },
  ]);
  await page.find("[aria-checked=true]", "Share all new dictations");
  // Taken back without a connection.
  core.answers.set_corpus_consent = () =>
    (core.consents.corpus = {
      ...NONE,
      notice: null,
      allowed: false,
      online: false,
      pendingDeletion: true,
      issue: "unavailable",
    });
  await page.click("[role=switch]", "Share all new dictations");
  await page.click("dialog button", "Withdraw and delete");
  await page.until("Sharing is off on this computer");
  await page.look("consent-pending");
  core.answers.set_corpus_consent = () => (core.consents.corpus = { ...NONE });
  await page.click("button", "Retry deletion");
  await page.until("Dictations shared to improve models were deleted from the server");
  // Other terms.
  core.answers.set_diagnostics_consent = () => {
    core.consents.diagnostics = { ...NONE, notice: { ...NOTICE, policyId: "1".repeat(64) } };
    throw "unavailable";
  };
  await page.click("[role=switch]", "App diagnostics");
  await page.click("dialog button", "Allow reporting");
  await page.until("The terms have changed");
  await page.find("[aria-checked=false]", "App diagnostics");
  assert.deepEqual(await page.errors(), []);

  // One sentence each says why a consent can't be given now.
  for (const [changes, policy, text] of [
    [
      { online: false, notice: null, allowed: false, issue: "unavailable" },
      {},
      "Couldn’t check your sharing preferences",
    ],
    [{ paused: true, allowed: false, notice: null, enabled: true }, {}, "Sharing is paused"],
    [{}, { withoutSaving: true }, "Dictations made in Without saving mode are never shared"],
    [{}, { enabled: false }, "Sharing requires saving both text and audio"],
    [{ allowed: false, notice: null }, {}, "is not available yet"],
  ]) {
    const core = sharingCore();
    core.consents.corpus = { ...NONE, ...changes };
    Object.assign(core.snapshot.historyPolicy, policy);
    const page = await open("/index.html#settings/data", core, size);
    await page.until(text);
    if (!changes.enabled) await page.find("[role=switch]:disabled", "Share all new dictations");
  }

  for (const app_language of ["en", "ru"])
    for (const width of [900, 360]) {
      const core = sharingCore("signed_in", { app_language, theme: "dark" });
      const page = await open("/index.html#settings/data", core, { width, height: 700 });
      await page.until((language) => document.documentElement.lang === language, app_language);
      await page.until(() => document.querySelectorAll("[role=switch]").length === 3);
      assert.deepEqual(await misfits(page), [], `settings ${app_language} ${width}`);
      await page.run(() => document.querySelectorAll("[role=switch]")[1].click());
      await page.find("dialog .terms");
      await page.look(`consent-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), [], `consent ${app_language} ${width}`);
      await page.press("Escape");
      await page.run(() => (location.hash = "texts"));
      await page.find(".entry");
      await page.run(() =>
        document.querySelectorAll(".entry .lucide-flag")[2].parentElement.click(),
      );
      await page.find("dialog textarea");
      await page.look(`report-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), [], `report ${app_language} ${width}`);
    }
});
