// The main window's page against a scripted core: node main_window.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const newCore = (settings = {}) => {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  core.snapshot.preparation.phase = "ready";
  Object.assign(core.settings, settings);
  return core;
};

await browse(process.argv[2], async (open) => {
  for (const app_language of ["en", "ru"])
    for (const theme of ["light", "dark"])
      for (const width of [1220, 900, 700, 360]) {
        const page = await open("/index.html", newCore({ app_language, theme }), {
          width,
          height: 824,
        });
        await page.until((language) => document.documentElement.lang === language, app_language);
        const sections = await page.run(() =>
          [...document.querySelectorAll("nav a")].map((link) => link.hash),
        );
        for (const address of sections) {
          await page.run((address) => (location.hash = address), address);
          await page.find(`[data-section=${address.slice(1)}] h2`);
          await page.look(`${address.slice(1)}-${app_language}-${theme}-${width}`);
          assert.deepEqual(await misfits(page), [], `${address} ${app_language} ${width}`);
        }
        assert.deepEqual(await page.errors(), []);
      }

  // A narrow window has its sections in a menu, which gives the focus back.
  {
    const page = await open("/index.html#nowhere", newCore(), { width: 600, height: 700 });
    const focused = () => page.run(() => document.activeElement.title);
    await page.click("button", "Show the side bar");
    await page.until(() => document.activeElement.matches("nav a"));
    await page.look("menu");
    assert.deepEqual(await misfits(page), []);
    await page.press("Escape");
    await page.until(() => document.activeElement.title === "Show the side bar");
    await page.press("Enter");
    await page.click("nav a", "Help");
    await page.until(
      () => document.activeElement.matches("main") && !document.querySelector(".backdrop"),
    );
    assert.equal(await page.run(() => location.hash), "#help");
    await page.run(() => history.back());
    await page.until(() => location.hash === "#texts");
    assert.equal(await focused(), "");
  }

  // Nothing can be shown without the core's state, but asked for again.
  {
    const core = newCore();
    core.answers.product_snapshot = () => {
      throw { code: "storage" };
    };
    const page = await open("/index.html", core, { width: 700, height: 600 });
    await page.until("Couldn’t get the current dictation status");
    core.answers.product_snapshot = snapshot;
    await page.click("button", "Try again");
    await page.find("main h2");
  }

  // The tray opens the last dictation, also while this page loads.
  {
    const core = newCore();
    const { id: resultId, revision } = snapshot.lastResult;
    const requestId = "00000000-0000-4000-8000-000000000009";
    core.snapshot.trayOpenLast = { requestId, resultId, revision };
    core.answers.ack_tray_open_last = null;
    const page = await open("/index.html#help", core, { width: 700, height: 600 });
    await page.find("dialog");
    assert.equal(await page.run(() => location.hash), `#texts/${resultId}`);
    assert.deepEqual(await core.called("ack_tray_open_last"), [{ requestId }]);
  }

  // What went wrong pops up, and goes 8 seconds after the user could read it.
  {
    const core = newCore();
    core.answers.dismiss_notice = null;
    const page = await open("/index.html", core, { width: 700, height: 600, clock: true });
    await page.find("main h2");
    const model = {
      code: "ModelLoadFailed",
      level: "error",
      source: "dictation",
      detail: "its file is damaged",
    };
    const paste = { code: "FilePostProcessFailed", level: "warning", source: "file", detail: null };
    const toasts = () => page.run(() => document.querySelectorAll(".toasts article").length);
    await page.send("notices-changed", { notices: [paste], raised: null });
    assert.equal(await toasts(), 0);
    await page.send("notices-changed", { notices: [model, paste], raised: model });
    await page.until("Parlomo couldn’t load its dictation model");
    await page.until("its file is damaged");
    await page.send("notices-changed", { notices: [paste, model], raised: paste });
    await page.until("Transcribed Without Post-Processing");
    await page.look("toasts");
    assert.deepEqual(await misfits(page), []);

    await page.point(".toasts article");
    await page.pass(20000);
    assert.equal(await toasts(), 2);
    await page.click(".toasts article:last-child button");
    assert.deepEqual(await core.called("dismiss_notice"), [
      { source: "dictation", code: "ModelLoadFailed" },
    ]);
    await page.send("notices-changed", { notices: [paste], raised: null });
    await page.point("h1");
    await page.pass(7900);
    assert.equal(await toasts(), 1);
    await page.pass(8000);
    await page.gone(".toasts article");
    assert.deepEqual(await page.errors(), []);
  }

  // Without a microphone nothing is ready, until one is plugged in. Then nobody looks for more.
  {
    const core = newCore();
    core.snapshot.capture = null;
    const { get_available_microphones: some } = core.answers;
    core.answers.get_available_microphones = some.filter(({ index }) => index === "default");
    const page = await open("/index.html", core, { width: 900, height: 700 });
    await page.find(".state[data-ready=false]", "No microphone");
    core.answers.get_available_microphones = some;
    await page.find(".state[data-ready=true]", "Ready");
    const asked = core.named("get_available_microphones").length;
    await new Promise((later) => setTimeout(later, 4500));
    assert.equal(core.named("get_available_microphones").length, asked);
  }

  // The home block shows and changes how to dictate.
  {
    const core = newCore({ selected_language: "ru" });
    core.answers.change_selected_language_setting = () => {
      throw "settings_storage";
    };
    core.answers.product_settings_patch = () => {
      core.snapshot = { ...core.snapshot, revision: "2" };
      return Object.assign(core.snapshot.settings, { textStyle: "your_voice", revision: "1" });
    };
    const page = await open("/index.html", core, { width: 1220, height: 800 });
    await page.until("Right Ctrl");
    await page.click("[role=combobox]", "Text processing");
    await page.look("text-style");
    await page.click(".dd-pop:popover-open [data-value=your_voice]");
    await page.find("[role=combobox][data-value=your_voice]:enabled");
    await page.click("[role=combobox]", "Dictation language");
    await page.click(".dd-pop:popover-open [role=option]", "English");
    await page.until("Could not save the setting");
    await page.find("[role=combobox][data-value=ru]:enabled");
    const without = { record: { state: "unavailable", bindingLabel: null } };
    Object.assign(core.snapshot, {
      revision: "3",
      shortcuts: { ...core.snapshot.shortcuts, ...without },
    });
    await page.send("product-state", core.snapshot);
    await page.until("Set a dictation key");
    assert.deepEqual(await page.errors(), []);
  }

  // Unfinished dictations are read once more, and thrown away only after a question.
  const core = newCore();
  core.answers.preview_recovery_audio = { text: "until the power went" };
  core.answers.discard_recording = () => {
    core.snapshot.recoveries = [];
    core.snapshot.revision = "3";
    return null;
  };
  const page = await open("/index.html", core, { width: 900, height: 800 });
  await page.click("button", "Transcribe saved audio");
  await page.until("until the power went");
  await page.click("dialog button", "Copy");
  await page.until("Copied");
  await page.look("preview");
  await page.press("Escape");
  core.answers.preview_recovery_audio = () => {
    throw { code: "owned_effect_busy" };
  };
  await page.click("button", "Transcribe saved audio");
  await page.until("Transcription isn’t available right now");

  // Where no words were found, somebody may have spoken another language.
  core.snapshot.recoveries[0].noWords = true;
  core.snapshot.revision = "2";
  core.answers.preview_recovery_audio = ({ language }) => {
    if (language === "es") return { text: "Buenos días" };
    throw { code: "unavailable" };
  };
  await page.send("product-state", core.snapshot);
  await page.until("No words were found");
  await page.click(".recoveries [role=combobox]", "Dictation language");
  await page.press("español");
  await page.press("Enter");
  await page.look("no-words");
  await page.click("button", "Transcribe saved audio");
  await page.until("Buenos días");
  await page.press("Escape");
  await page.click("article button", "Delete");
  assert.equal(core.named("discard_recording").length, 0);
  await page.click("dialog button", "Delete");
  await page.gone("article");
  assert.deepEqual(core.named("discard_recording"), [
    { id: snapshot.recoveries[0].id, expectedRevision: snapshot.recoveries[0].revision },
  ]);
  assert.deepEqual(await page.errors(), []);
});
console.log("the main window's page passed");
