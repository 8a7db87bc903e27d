// The setup of a new user against a scripted core: node setup.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, idle, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const FIELD = "00000000-0000-4000-8000-0000000000f1";
const token = (generation) => ({
  id: "00000000-0000-4000-8000-0000000000f2",
  generation: String(generation),
});
const STEPS = 6;
const pause = (time) => new Promise((later) => setTimeout(later, time));

/** With the practice's field, whose layouts it keeps. */
function newCore(settings = {}) {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  core.snapshot.preparation.phase = "ready";
  Object.assign(core.snapshot, { onboardingComplete: false, recoveries: [], capture: idle(12) });
  Object.assign(core.settings, { selected_language: "auto" }, settings);
  core.change = (values) =>
    Object.assign(core.snapshot, values, { revision: String(Number(core.snapshot.revision) + 1) });
  core.generation = 8;
  core.capture = (phase, values = {}) => {
    const revision = String(Number(core.snapshot.capture.revision) + 1);
    const live = {
      ...idle(revision),
      token: token(core.generation),
      phase,
      style: "HandsFree",
      kind: "dictation",
      origin: "onboarding_trial",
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
      core.generation++;
      core.capture("opening");
      return token(core.generation);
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
      for (const [width, height] of [
        [736, 638],
        [1220, 824],
        [900, 824],
        [700, 824],
        [360, 700],
      ]) {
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

  const shows = (page, text) =>
    page.until((text) => document.querySelector("h1")?.textContent === text, text);

  // Whoever is through stays through. What fails is said, and can be tried again.
  {
    const core = newCore();
    const complete = core.answers.complete_onboarding;
    core.answers.complete_onboarding = () => {
      throw "storage";
    };
    const page = await open("/index.html", core, { width: 736, height: 638 });
    await page.click("button", "Skip setup");
    await page.until("Couldn’t complete this action");
    await at(page, 1);
    core.answers.complete_onboarding = complete;
    await page.click("button", "Close the setup");
    await shows(page, "Dictations");
    assert.equal(await page.run(() => location.hash), "#texts");

    // It can be seen again, and left by going back.
    await page.run(() => (location.hash = "help"));
    await page.click("a", "Take the tour");
    await at(page, 1);
    await page.run(() => history.back());
    await shows(page, "Help");
    await page.click("a", "Take the tour");
    await page.click("button", "Skip setup");
    await shows(page, "Dictations");
    assert.equal(core.named("complete_onboarding").length, 2);
  }

  // Enter goes on, where a control doesn't take it, and stops before the practice would be skipped.
  {
    const core = newCore();
    const page = await open("/index.html", core, { width: 736, height: 638 });
    for (let step = 1; step < STEPS; step++) {
      await at(page, step);
      await page.until(() => !document.querySelector("footer .primary:disabled"));
      await page.press("Enter");
    }
    await at(page, STEPS);
    await page.find("button:enabled", "Start dictation");
    await page.run(() => document.querySelector("main").focus());
    await page.press("Enter");
    await page.click("button", "Back");
    await at(page, STEPS - 1);
    await page.run(() => document.querySelector("main button").focus());
    await page.press("Enter");
    await page.find("[role=listbox]");
    await at(page, STEPS - 1);
    assert.deepEqual(core.named("complete_onboarding"), []);
  }

  // On a small screen with large texts the practice can still begin.
  {
    const page = await last(newCore(), { width: 658, height: 340 });
    await page.until(() => {
      const start = [...document.querySelectorAll("button")].find(
        (one) => one.textContent === "Start dictation",
      );
      const { bottom } = document.querySelector("main").getBoundingClientRect();
      return start.getBoundingClientRect().bottom <= bottom;
    });
  }

  // The microphone isn't heard longer than its step is shown. During a dictation no step ends.
  {
    const core = newCore();
    core.answers.start_microphone_test = { token: token(1), revision: "1" };
    core.answers.stop_microphone_test = null;
    const page = await open("/index.html", core, { width: 736, height: 638 });
    await goOn(page);
    await goOn(page);
    core.answers.get_available_microphones = [{ index: "7", name: "Headset", is_default: true }];
    await page.until("Current input · Headset");
    await page.click("button", "Check");
    await page.until("The meter shows how loud your voice is");
    await page.send("microphone-test-state", {
      state: "ready",
      token: token(1),
      revision: "2",
      level: 0,
    });
    await page.until("Nothing was heard");
    await page.send("microphone-test-level", { token: token(1), revision: "3", level: 0.1 });
    await page.until("The microphone works");
    await page.send("microphone-test-level", { token: token(1), revision: "4", level: 0 });
    await pause(3200);
    await page.until("The microphone works"); // whoever falls silent was heard before
    await goOn(page);
    assert.deepEqual(await core.called("stop_microphone_test"), [{ token: token(1) }]);
    core.capture("speech", { origin: "ordinary" });
    await page.send("product-state", core.snapshot);
    await page.until(() => document.querySelectorAll("footer button:enabled").length === 0);
    core.capture("idle");
    await page.send("product-state", core.snapshot);
    await page.click("button", "Back");
    await at(page, 3);
  }

  // The practice's field follows its place in the page.
  {
    const core = newCore();
    const page = await last(core);
    const place = await page.run(async () => {
      await Promise.all(document.getAnimations().map(({ finished }) => finished));
      const { x, y, width, height } = document.querySelector(".note-field").getBoundingClientRect();
      return { x, y, width, height };
    });
    /** Changes the page, and waits for the layout that tells of it. */
    const told = async (change, tells) => {
      await page.run(change);
      for (let count = core.layouts().length; !tells(core.layouts().at(-1)); count++)
        await core.called("trial_host_layout", count);
    };
    await told(
      () => {},
      ({ rectCss }) => rectCss.y === place.y,
    ); // the step's animation has ended
    const { rectCss, theme, placeholder } = core.layouts().at(-1);
    assert.deepEqual([rectCss, theme, placeholder], [place, "light", "Let's meet tomorrow at ten"]);
    await told(
      () => (document.documentElement.dataset.theme = "dark"),
      ({ theme }) => theme === "dark",
    );
    await told(
      () => (frameElement.height = 330),
      ({ clipCss }) => clipCss.y + clipCss.height < 330,
    );
    await told(
      () => (document.querySelector("main").scrollTop = 1000),
      ({ rectCss }) => rectCss.y < place.y - 100,
    );
    assert.deepEqual(
      core.layouts().map(({ sequence }) => Number(sequence)),
      core.layouts().map((_, index) => index + 1),
    );

    // Tab leads through it.
    await page.run(() => document.querySelector("main").focus());
    await page.press("Tab");
    assert.deepEqual(await core.called("trial_host_traverse"), [
      { contextToken: FIELD, backwards: false },
    ]);
    await page.send("tamsel-trial-tab", { contextToken: FIELD, backwards: false });
    await page.until(() => document.activeElement.textContent === "Show an example");
    await page.send("tamsel-trial-tab", { contextToken: FIELD, backwards: true });
    await page.until(() => document.activeElement.title === "Close the setup");
    assert.deepEqual(await page.errors(), []);
  }

  // A practice with the buttons.
  {
    const core = newCore();
    const page = await last(core);
    await page.click("button", "Show an example");
    await page.until("This is how a dictated text looks");
    const practise = async (verified) => {
      await page.run(
        (start) => start.focus(),
        await page.find("button:enabled", "Start dictation"),
      );
      await page.press("Enter");
      await page.until("Opening the microphone");
      core.capture("speech", { canFinish: true });
      await page.send("product-state", core.snapshot);
      await page.look("setup-practice");
      await page.until(() => document.activeElement.textContent === "Stop");
      await page.press("Enter");
      await page.until("A little magic");
      core.capture("publishing");
      await page.send("product-state", core.snapshot);
      await page.send("tamsel-trial-finished", { contextToken: FIELD, verified });
      core.capture("idle");
      await page.send("product-state", core.snapshot);
    };
    await practise(true);
    await page.until("It works");
    await practise(false);
    await page.until("The text didn’t get here");
    assert.deepEqual(core.named("stop_capture"), [{ token: token(9) }, { token: token(10) }]);
    await page.send("transcription-complete-event", {
      outcome: "empty",
      audio_seconds: 2,
      wait_seconds: 0,
    });
    await page.until("Nothing was heard");
    core.answers.begin_trial_dictation = () => {
      throw { code: "superseded" };
    };
    await page.click("button", "Start dictation");
    await page.until("That didn’t work");

    // An interrupted one is found among the dictations, from where a link leads back.
    const [interrupted] = snapshot.recoveries;
    core.change({ recoveries: [{ ...interrupted, operationKind: "trial" }] });
    await page.send("product-state", core.snapshot);
    await page.click("a", "Open the recording that was interrupted");
    await shows(page, "Dictations");
    await page.look("setup-left");
    await page.click("a", "Back to the setup");
    await at(page, 1);
    assert.ok((await core.called("close_trial_context")).length > 0);
  }

  // Without a field there is no practice, but a way on.
  {
    const core = newCore();
    core.answers.open_trial_context = () => {
      throw { code: "superseded" };
    };
    core.snapshot.preparation.phase = "checking";
    const page = await open("/index.html", core, { width: 736, height: 638 });
    for (let step = 1; step < STEPS; step++) await goOn(page);
    await page.until("Checking the speech model");
    core.change({
      preparation: { ...core.snapshot.preparation, phase: "failed", canRetry: true, revision: "2" },
    });
    await page.send("product-state", core.snapshot);
    await page.until("Parlomo couldn’t load its dictation model");
    assert.ok(
      await page.run(() => !document.body.textContent.includes("Checking the speech model")),
    );
    core.change({ preparation: { ...core.snapshot.preparation, phase: "ready", revision: "3" } });
    await page.send("product-state", core.snapshot);
    await page.until("The text box couldn’t be opened");
    core.answers.open_trial_context = FIELD;
    await page.click("button", "Try again");
    await page.find("button:enabled", "Start dictation");
    await page.click("button", "Finish");
    await shows(page, "Dictations");
    assert.deepEqual(await page.errors(), []);
  }
});
console.log("the setup passed");
