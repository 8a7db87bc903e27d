// The main window's page against a scripted core: node main_window.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const until = (page, text) =>
  page.waitForFunction((wanted) => document.body.innerText.includes(wanted), text, { timeout: 20000 });

await browse(process.argv[2], async (open) => {
  for (const language of ["en", "ru"])
    for (const colorScheme of ["light", "dark"])
      for (const width of [1220, 900, 700, 360]) {
        const core = new Core();
        core.settings.app_language = language;
        core.snapshot = snapshot;
        const page = await open("/index.html", core, { colorScheme, viewport: { width, height: 800 } });
        await page.waitForFunction((wanted) => document.documentElement.lang === wanted, language);
        await until(page, "Desk microphone");
        await page.look(`main-${language}-${colorScheme}-${width}`);
        assert.deepEqual(await misfits(page), [], `${language} ${width}`);
        assert.deepEqual(page.errors, []);
        await page.context().close();
      }

  // A dictation that finds no microphone isn't told beside one that is called ready.
  {
    const core = new Core();
    core.snapshot = snapshot;
    const page = await open("/index.html", core, { viewport: { width: 700, height: 600 } });
    await until(page, "Desk microphone");
    core.answers.get_available_microphones = [];
    const none = { code: "NoMicrophone", level: "error", source: "dictation", detail: null };
    await page.send("notices-changed", { notices: [none], raised: none });
    await page.waitForSelector('.home-parts li:last-child[data-state="missing"]', { timeout: 20000 });
    await page.context().close();
  }

  // What went wrong pops up, and goes 8 seconds after the user could read it.
  {
    const core = new Core();
    core.snapshot = snapshot;
    core.answers.dismiss_notice = null;
    const page = await open("/index.html", core, { viewport: { width: 700, height: 600 } });
    await until(page, "Desk microphone");
    await page.clock.install({ time: 0 });
    await page.clock.pauseAt(1000);
    const model = { code: "ModelLoadFailed", level: "error", source: "dictation", detail: "its file is damaged" };
    const paste = { code: "FilePostProcessFailed", level: "warning", source: "file", detail: null };
    const toasts = () => page.locator(".toasts article").count();
    await page.send("notices-changed", { notices: [paste], raised: null });
    assert.equal(await toasts(), 0);
    await page.send("notices-changed", { notices: [model, paste], raised: model });
    await until(page, "Parlomo couldn't load this model");
    await until(page, "its file is damaged");
    await page.send("notices-changed", { notices: [paste, model], raised: paste });
    await until(page, "Transcribed Without Post-Processing");
    await page.look("toasts");
    assert.deepEqual(await misfits(page), []);

    await page.hover(".toasts article");
    await page.clock.runFor(20000);
    assert.equal(await toasts(), 2);
    await page.click(".toasts article:last-child button");
    assert.deepEqual(await core.called("dismiss_notice"), [{ source: "dictation", code: "ModelLoadFailed" }]);
    await page.send("notices-changed", { notices: [paste], raised: null });
    await page.mouse.move(0, 0);
    await page.clock.runFor(7900);
    assert.equal(await toasts(), 1);
    await page.clock.runFor(8000);
    await page.waitForSelector(".toasts article", { state: "detached" });
    assert.deepEqual(page.errors, []);
    await page.context().close();
  }

  // Unfinished dictations are read once more, and thrown away only after a question.
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  core.answers.preview_recovery_audio = { text: "until the power went" };
  core.answers.discard_recording = () => {
    core.snapshot.recoveries = [];
    core.snapshot.revision = "2";
    return null;
  };
  const page = await open("/index.html", core, { viewport: { width: 900, height: 800 } });
  await page.click("text=Transcribe saved audio");
  await until(page, "until the power went");
  await page.keyboard.press("Escape");
  core.answers.preview_recovery_audio = () => {
    throw { code: "unavailable" };
  };
  await page.click("text=Transcribe saved audio");
  await until(page, "Transcription isn’t available right now");
  await page.click('article button:text-is("Delete")');
  assert.equal(core.named("discard_recording").length, 0);
  await page.click('dialog button:text-is("Delete")');
  await page.waitForFunction(() => !document.querySelector("article"));
  assert.deepEqual(core.named("discard_recording"), [
    { id: snapshot.recoveries[0].id, expectedRevision: snapshot.recoveries[0].revision },
  ]);
  assert.deepEqual(page.errors, []);
});
console.log("the main window's page passed");
