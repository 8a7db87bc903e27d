// What people see while the speech model comes: node preparation.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, idle, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const { missingBytes, ...preparation } = snapshot.preparation;
const MB = 1000000;
const model = {
  ...preparation,
  canRetry: true,
  totalBytes: String(101 * MB),
  requiredDownloadBytes: String(101 * MB),
};

const newCore = (view, settings = {}) => {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  core.snapshot.preparation = { ...model, ...view };
  Object.assign(core.settings, settings);
  for (const name of ["start_preparation_v7", "pause_preparation", "resume_preparation"])
    core.answers[name] = null;
  core.answers.confirm_download_v7 = null;
  core.show = async (page, next) => {
    core.snapshot.revision = String(Number(core.snapshot.revision) + 1);
    core.snapshot.preparation = { ...core.snapshot.preparation, ...next };
    await page.send("product-state", core.snapshot);
  };
  return core;
};

const failed = (errorCode, more) => ({ phase: "failed", errorCode, ...more });
const NOTHING = { totalBytes: "0", requiredDownloadBytes: "0" };
const { id } = model;
const ROWS = [
  [{ phase: "unprepared" }, "Dictation model", "101 MB", "Download", "start_preparation_v7", {}],
  [{ phase: "checking" }, "Verifying files", "101 MB"],
  [
    { phase: "awaiting_confirmation", revision: "7" },
    "Download size changed",
    "101 MB",
    "Download",
    "confirm_download_v7",
    { id, revision: "7" },
  ],
  [
    { phase: "downloading", downloadedBytes: String(42 * MB) },
    "Resuming download",
    "41%",
    "Pause",
    "pause_preparation",
    { id },
  ],
  [
    { phase: "paused", downloadedBytes: String(42 * MB) },
    "Download paused",
    "41%",
    "Resume",
    "resume_preparation",
    { id },
  ],
  [failed("offline"), "No internet connection", "Will resume when connected", "Try again"],
  [failed("server"), "Server unavailable", "", "Try again"],
  [failed("no_space", { missingBytes: "2500000000" }), "Not enough disk space", "Free up 2.5 GB"],
  [failed("integrity_failed"), "Model failed verification", "", "Download again"],
  [
    failed("integrity_failed", NOTHING),
    "Failed to Load Model",
    "If that doesn’t help, install Parlomo anew",
    "Try again",
    "start_preparation_v7",
    {},
  ],
  [failed("pack_unprovisioned", { ...NOTHING, canRetry: false }), "Failed to Load Model", ""],
];

await browse(process.argv[2], async (open) => {
  for (const [view, title, detail, button, command, args] of ROWS) {
    const core = newCore(view);
    const page = await open("/index.html", core, { width: 900, height: 700 });
    await page.until(title);
    await page.until(detail);
    if (button) await page.click(".preparation button", button);
    if (command) assert.deepEqual(await core.called(command), [args]);
    assert.deepEqual(await page.errors(), []);
  }

  // Wherever it stands, in either language, it fits.
  for (const app_language of ["en", "ru"])
    for (const width of [1220, 700, 360]) {
      const core = newCore(
        { phase: "downloading", downloadedBytes: String(42 * MB) },
        { app_language, theme: width === 700 ? "dark" : "light" },
      );
      core.models = { phase: "deferred", bytes: 11.2 * MB };
      const page = await open("/index.html", core, { width, height: 824 });
      await page.until((language) => document.documentElement.lang === language, app_language);
      for (const address of ["texts", "settings", "help"]) {
        await page.run((address) => (location.hash = address), address);
        await page.find(`[data-section=${address}] h2`);
        await page.look(`model-${address}-${app_language}-${width}`);
        assert.deepEqual(await misfits(page), [], `${address} ${app_language} ${width}`);
      }
      assert.deepEqual(await page.errors(), []);
    }

  // It says how long it takes.
  {
    const core = newCore({ phase: "unprepared" });
    const page = await open("/index.html", core, { width: 900, height: 700 });
    await page.until("Dictation model");
    await core.show(page, { phase: "downloading" });
    await page.until("Preparing dictation");
    for (const done of [10, 20, 30]) {
      await core.show(page, { downloadedBytes: String(done * MB) });
      await new Promise((later) => setTimeout(later, 1100));
    }
    await core.show(page, { downloadedBytes: String(40 * MB) });
    await page.until(() => /About \d+ s left/.test(document.body.innerText));
  }

  // A newer one waits in the help, which is marked.
  {
    const core = newCore({ phase: "ready" });
    core.models = { phase: "available", bytes: 11.2 * MB };
    const page = await open("/index.html", core, { width: 900, height: 700 });
    await page.find("a[href='#help'] .mark");
    await page.click("nav a", "Help");
    await page.click("button", "Update speech models · 12 MB");
    core.models = { phase: "downloading", bytes: 11.2 * MB };
    await page.send("desktop-update-state", core.answers.desktop_update());
    await page.until("Updating speech models. You can keep dictating");
    await page.gone("a[href='#help'] .mark");
    core.models = undefined;
    await page.send("desktop-update-state", core.answers.desktop_update());
    await page.until(() => !document.body.innerText.includes("speech models"));
    assert.equal(
      core.named("desktop_update").filter(({ action }) => action === "models").length,
      1,
    );
  }

  // A new user's model comes while they go through the setup.
  {
    const core = newCore({ phase: "unprepared" });
    Object.assign(core.snapshot, { onboardingComplete: false, capture: idle(12) });
    const page = await open("/index.html", core, { width: 736, height: 638 });
    await page.until("The dictation model (101 MB) will be downloaded in the background");
    await page.click("footer .primary:enabled");
    assert.deepEqual(await core.called("start_preparation_v7"), [{}]);
    await core.show(page, { phase: "downloading", downloadedBytes: String(42 * MB) });
    await page.until("41%");
    await page.look("model-setup");
    for (let step = 2; step < 6; step++) await page.click("footer .primary:enabled");
    await page.until("A text box will appear here when the model is ready");
    await page.look("model-setup-last");
    assert.deepEqual(await misfits(page), []);
    assert.deepEqual(await page.errors(), []);
  }
});
console.log("the speech model's card passed");
