// The recording indicator's page against a scripted core: node indicator.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, idle, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const token = snapshot.capture.token;
const PATH = "/src/indicator/index.html";
const SIZE = { width: 280, height: 112 };
const pause = (time) => new Promise((later) => setTimeout(later, time));

const live = (revision, phase, more = {}) => ({
  ...snapshot.capture,
  revision: String(revision),
  phase,
  style: "Hold",
  canFinish: false,
  elapsedMs: "5000",
  ...more,
});

/** A core in which nothing happens yet. */
function quietCore(look = "minimal", language = "en", theme = "light") {
  const core = new Core();
  Object.assign(core.settings, { theme, app_language: language });
  core.snapshot = {
    ...structuredClone(snapshot),
    capture: idle(1),
    domainRevisions: { ...snapshot.domainRevisions, capture: "1" },
    settings: { ...snapshot.settings, indicator: look },
  };
  return core;
}
const result = (delivery) => ({ ...snapshot.lastResult, delivery });
const PASTED = { kind: "uncertain", reason: "ordinary_paste_sent_unverified" };

const status = (page) =>
  page.run(() =>
    [...document.querySelectorAll("[role=status], [role=alert]")].map((e) => e.innerText).join("|"),
  );

await browse(process.argv[2], async (open) => {
  // Every state in both looks, both languages and both schemes: nothing is cut off, no key shows.
  for (const look of ["minimal", "classic"])
    for (const language of ["en", "ru"])
      for (const theme of ["light", "dark"]) {
        const core = quietCore(look, language, theme);
        core.answers.confirm_ordinary_paste = false;
        core.answers.ordinary_result_copied = false;
        const page = await open(PATH, core, SIZE);
        await page.until((language) => document.documentElement.lang === language, language);
        const steps = {
          opening: live(2, "opening"),
          quiet: live(3, "quiet"),
          speech: live(4, "speech"),
          locked: live(5, "speech", { style: "HandsFree", canFinish: true }),
          magic: live(6, "processing"),
          silent: { ...idle(7), indicatorFeedback: "silent" },
          cancelled: { ...idle(8), indicatorFeedback: "cancelled" },
          mic: { ...idle(9), indicatorFeedback: "mic" },
          loading: { ...idle(10), indicatorFeedback: "loading" },
          network: { ...idle(11), indicatorFeedback: "network" },
        };
        for (const [name, view] of Object.entries(steps)) {
          await page.send("capture-state", view);
          await pause(60);
          await page.look(`${look}-${language}-${theme}-${name}`);
          assert.deepEqual(await misfits(page), [], `${look} ${language} ${name}`);
        }
        const next = { id: "00000000-0000-4000-8000-0000000000aa", generation: "8" };
        core.snapshot.lastResult = {
          ...result({ kind: "manual", reason: "revoked" }),
          token: next,
        };
        await page.send("capture-state", live(12, "manual", { token: next }));
        await page.find(".voice-action");
        await page.look(`${look}-${language}-${theme}-failed`);
        assert.deepEqual(await misfits(page), [], `${look} ${language} failed`);
        await page.click(".voice-action");
        await page.gone(".voice-action");
        await page.look(`${look}-${language}-${theme}-copied`);
        assert.deepEqual(await misfits(page), [], `${look} ${language} copied`);
        await page.send(
          "capture-state",
          live(13, "retained", { token: { ...next, generation: "9" } }),
        );
        await page.find(".consumer-overlay-status:not(:empty)");
        await page.look(`${look}-${language}-${theme}-retained`);
        assert.deepEqual(await misfits(page), [], `${look} ${language} retained`);
        assert.deepEqual(await page.errors(), []);
      }

  // What was said stands beside the indicator, which stays where it is.
  const SAID = {
    short: { committed: "", tentative: "Dear Anna," },
    long: {
      committed: "We will meet in front of the station at ten and then walk to the old harbour. ",
      tentative: "Please bring the tickets and something to drink, as it may take until noon",
    },
    arabic: { committed: "سنلتقي غدا في العاشرة أمام المحطة ثم نمشي", tentative: "إلى الميناء" },
  };
  for (const look of ["minimal", "classic"])
    for (const [place, theme, x, y] of [
      ["bottom-center", "light", 70, 56],
      ["top-left", "dark", 0, 0],
      ["center-right", "light", 140, 56],
    ]) {
      const core = quietCore(look, "en", theme);
      core.snapshot.settings.indicatorPosition = place;
      const page = await open(PATH, core, { width: 420, height: 168 });
      const handsFree = { style: "HandsFree", canFinish: true };
      await page.send("capture-state", live(2, "speech", handsFree));
      const where = () =>
        page.run(() => {
          const { x, y } = document.querySelector(".consumer-overlay").getBoundingClientRect();
          return [x, y];
        });
      await page.until((place) => document.documentElement.dataset.place === place, place);
      assert.deepEqual(await where(), [x, y]);
      for (const [name, said] of Object.entries(SAID)) {
        await page.send("stream-text-event", said);
        await page.until(said.tentative);
        await page.look(`${look}-${theme}-${place}-said-${name}`);
        const { top, bottom, left, right, end, last } = await page.run(() => {
          const box = document.querySelector(".said > div").getBoundingClientRect();
          const { top, bottom, left, right } = box;
          const last = document.querySelector(".said span").getBoundingClientRect().bottom;
          return { top, bottom, left, right, end: [innerWidth, innerHeight], last };
        });
        assert.ok(bottom - top <= 38 && last <= bottom + 1, `${look} ${place} ${name}`);
        assert.ok(left >= 0 && top >= 0 && right <= end[0] && bottom <= end[1], `${place} ${name}`);
      }
      assert.deepEqual(await where(), [x, y]);
      await page.send("capture-state", live(3, "processing"));
      await page.gone(".said");
      assert.deepEqual(await page.errors(), []);
    }

  // The voice stays on for a moment after the last word.
  {
    const page = await open(PATH, quietCore(), SIZE);
    await page.send("capture-state", live(2, "speech"));
    await page.find("[data-visual=speech]");
    await page.send("capture-state", live(3, "quiet"));
    await pause(800);
    assert.ok(await page.run(() => document.querySelector("[data-visual=speech]") !== null));
    await page.find("[data-visual=quiet]");
  }

  // A paste that never shows: the text can be copied, and the window takes the mouse meanwhile.
  {
    const core = quietCore();
    core.answers.confirm_ordinary_paste = () => new Promise(() => {});
    core.answers.ordinary_result_copied = false;
    core.answers.user_is_in_terminal = true;
    const page = await open(PATH, core, SIZE);
    await page.send("capture-state", live(2, "processing"));
    core.snapshot.lastResult = result(PASTED);
    await page.send("capture-state", live(3, "manual"));
    await pause(600);
    assert.equal(await status(page), "A little magic…");
    await page.until("Check the text field");
    assert.deepEqual(await core.called("dictation_copy_surface"), [
      { revision: "3", active: true },
    ]);
    await page.click(".voice-action");
    await page.until("Ctrl+Shift+V");
    assert.equal(core.named("copy_result").length, 1);
    const surface = await core.lastly("dictation_copy_surface", ({ active }) => !active);
    assert.deepEqual(surface, { revision: "3", active: false });
  }

  // One that lies on the clipboard already needs no button, also when the core says so late.
  {
    const core = quietCore();
    core.answers.user_is_in_terminal = false;
    core.answers.ordinary_result_copied = () => pause(1500).then(() => true);
    const page = await open(PATH, core, SIZE);
    await page.send("capture-state", live(2, "processing"));
    core.snapshot.lastResult = result({ kind: "manual", reason: "revoked" });
    await page.send("capture-state", live(3, "manual"));
    await page.find("button", "Copy");
    await page.until("Ctrl+V");
    await page.gone(".voice-action");
  }

  // The result of another dictation is never shown; the third question asks for the right one.
  {
    const core = quietCore();
    core.answers.last_result = {
      ...result({ kind: "verified" }),
      token: { ...token, generation: "6" },
    };
    core.answers.result_snapshot = (args) => ({
      ...result({ kind: "verified" }),
      id: args.resultId,
    });
    const page = await open(PATH, core, SIZE);
    core.snapshot.lastResult = null;
    await page.send("capture-state", live(2, "manual"));
    await page.find("[data-visual=done]");
    assert.deepEqual(core.named("result_snapshot").at(0), { resultId: token.id });
  }

  // A double press cancels once; after a failure the button works again.
  {
    const core = quietCore();
    let attempts = 0;
    let answerNow;
    const pressedTwice = new Promise((pressed) => (answerNow = pressed));
    core.answers.cancel_capture = async (args) => {
      await pressedTwice;
      if (++attempts === 1) throw { code: "storage" };
      return { token: args.token, operationId: args.token.id, outcome: "accepted_before_commit" };
    };
    const page = await open(PATH, core, SIZE);
    const running = live(2, "speech", { style: "HandsFree", canFinish: true });
    core.snapshot.capture = running;
    core.snapshot.domainRevisions.capture = "2";
    await page.send("capture-state", running);
    await page.click(".voice-cancel");
    await page.click(".voice-cancel");
    answerNow();
    await page.until("The action failed. Try again");
    await page.look("action-failed");
    assert.deepEqual(await misfits(page), []);
    assert.equal(core.named("cancel_capture").length, 1);
    await page.click(".voice-cancel");
    await page.gone(".voice-cancel");
    assert.equal(core.named("cancel_capture").length, 2);
  }

  // A notice shows with its own dictation, also when it isn't the newest one.
  {
    const core = quietCore();
    core.answers.begin_dictation = { id: token.id, generation: "9" };
    const page = await open(PATH, core, SIZE);
    await page.send("capture-state", live(2, "opening"));
    const notice = {
      code: "NoMicrophone",
      level: "error",
      source: "dictation",
      detail: null,
      token,
    };
    await page.send("notices-changed", {
      notices: [{ ...notice, code: "ModelLoadFailed", source: "model", token: undefined }, notice],
      raised: null,
    });
    await page.until("No Microphone Found");
    await page.look("notice");
    assert.deepEqual(await misfits(page), []);
    await page.click("button", "Start again");
    assert.deepEqual(await core.called("begin_dictation"), [
      { style: "HandsFree", draftField: null },
    ]);
    await page.send("capture-state", idle(3));
  }

  // Whatever the core may send by mistake, the page goes on.
  {
    const page = await open(PATH, quietCore(), SIZE);
    await page.send("capture-state", { phase: "speech", revision: "1.0" });
    await page.send("product-state", null);
    await page.send("capture-state", live(2, "quiet"));
    await page.until("Speak now");
    assert.deepEqual(await page.errors(), []);
  }
});
console.log("the indicator's page passed");
