// The setup of a new user against a scripted core: node setup.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, idle, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const FIELD = "00000000-0000-4000-8000-0000000000f1";
const TOKEN = { id: "00000000-0000-4000-8000-0000000000f2", generation: "9" };
const STEPS = 6;

/** With the practice's field, whose layouts it keeps. */
function newCore(settings = {}) {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  core.snapshot.preparation.phase = "ready";
  Object.assign(core.snapshot, { onboardingComplete: false, recoveries: [], capture: idle(12) });
  Object.assign(core.settings, { selected_language: "auto" }, settings);
  core.change = (values) =>
    Object.assign(core.snapshot, values, { revision: String(Number(core.snapshot.revision) + 1) });
  core.capture = (phase, values = {}) => {
    const revision = String(Number(core.snapshot.capture.revision) + 1);
    const live = {
      ...idle(revision), token: TOKEN, phase, style: "HandsFree", kind: "dictation", origin: "onboarding_trial",
      ...values,
    };
    core.change({
      capture: phase === "idle" ? idle(revision) : live,
      domainRevisions: { ...core.snapshot.domainRevisions, capture: revision },
    });
  };
  core.layouts = () => core.named("trial_host_layout").map(({ layout }) => layout);
  Object.assign(core.answers, {
    complete_onboarding: () => void core.change({ onboardingComplete: true }),
    open_trial_context: FIELD,
    close_trial_context: null,
    trial_host_epoch: "1",
    trial_host_layout: null,
    trial_host_traverse: null,
    trial_host_join_completion: null,
    trial_host_example: true,
    begin_trial_dictation: () => {
      core.capture("opening");
      return TOKEN;
    },
    stop_capture: () => core.capture("processing"),
  });
  return core;
}

await browse(process.argv[2], async (open) => {
  const goOn = (page) => page.click("footer .primary:enabled");
  const at = (page, step) =>
    page.until((step) => document.querySelector("li[aria-current]:nth-child(" + step + ")"), step);
  const last = async (core, size = { width: 736, height: 638 }) => {
    const page = await open("/index.html", core, size);
    for (let step = 1; step < STEPS; step++) {
      await at(page, step);
      await goOn(page);
    }
    await at(page, STEPS);
    await page.find("button:enabled", "Start dictation");
    return page;
  };

  for (const app_language of ["en", "ru"])
    for (const theme of ["light", "dark"])
      for (const [width, height] of [[736, 638], [1220, 824], [900, 824], [700, 824], [360, 700]]) {
        const page = await open("/index.html", newCore({ app_language, theme }), { width, height });
        await page.until((language) => document.documentElement.lang === language, app_language);
        for (let step = 1; step <= STEPS; step++) {
          await at(page, step);
          await page.until(() => !document.querySelector(".setup-step :disabled"));
          await page.look(`setup-${step}-${app_language}-${theme}-${width}`);
          assert.deepEqual(await misfits(page), [], `step ${step} ${app_language} ${width}`);
          if (step < STEPS) await goOn(page);
        }
        assert.deepEqual(await page.errors(), []);
      }
});
console.log("the setup passed");
