// How people meet a newer version: node updates.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, idle, misfits, NO_UPDATES, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const NEWER = { version: "0.12.17", notes: ["It hears better", "And faster"] };

const newCore = (view, settings = {}) => {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  Object.assign(core.snapshot, { capture: idle(12), microphoneTest: null, pendingReplay: null });
  core.snapshot.preparation.phase = "ready";
  Object.assign(core.settings, settings);
  core.update = { ...NO_UPDATES, phase: "idle", automatic: true, ...view };
  core.answers.desktop_update = ({ action }) => {
    if (action === "enable" || action === "disable") core.update.automatic = action === "enable";
    if (action === "read") core.update.unread = false;
    return core.update;
  };
  core.actions = () =>
    core
      .named("desktop_update")
      .map(({ action }) => action)
      .filter((action) => action !== "status");
  core.tell = async (page, next) => {
    Object.assign(core.update, next);
    await page.send("desktop-update-state", core.update);
  };
  return core;
};
const SIZE = { width: 1000, height: 800 };

await browse(process.argv[2], async (open) => {
  // From the first look to the end of the old version.
  {
    const core = newCore({});
    const page = await open("/index.html", core, SIZE);
    await page.click("nav a", "Help");
    await page.click("button", "Check for updates");
    await page.until("You’re up to date");
    await core.tell(page, { phase: "available", ...NEWER });
    await page.click("nav button", "Update · 0.12.17");
    await page.until("It hears better");
    await page.click("dialog button", "Download");
    await core.tell(page, { phase: "downloading", progress: 42 });
    await page.until("Downloading update in the background · 42%. You can keep dictating");
    await core.tell(page, { phase: "ready", progress: 100 });
    await page.until("Parlomo will restart once");
    await page.click("dialog button:enabled", "Update now");
    await core.tell(page, { phase: "installing" });
    await page.until("Installing update…");
    await page.find("dialog .dialogX:disabled");
    assert.deepEqual(core.actions(), ["check", "download", "install"]);
    assert.deepEqual(await page.errors(), []);
  }

  // Nobody loses what they have begun.
  {
    const core = newCore({ phase: "ready", ...NEWER });
    const page = await open("/index.html", core, SIZE);
    await page.find("nav button", "Update · 0.12.17");
    await page.send("desktop-update-idle", null);
    await core.lastly("desktop_update", (asked) => asked?.action === "background");
    assert.deepEqual(core.actions(), ["background"]);
    await page.click("nav a", "Words");
    await page.click("input");
    await page.press("a word");
    await page.send("desktop-update-idle", null);
    await page.click("nav button", "Update · 0.12.17");
    await page.until("Finish your current task and save your changes before restarting");
    await page.find("dialog .primary:disabled");
    await page.look("update-refused");
    assert.deepEqual(core.actions(), ["background"]);
  }

  // What the user can do about a failure.
  {
    const core = newCore({ phase: "error", ...NEWER, missingPackages: "libone libtwo" });
    const page = await open("/index.html", core, SIZE);
    await page.click("nav button", "Update · 0.12.17");
    await page.until("sudo apt install libone libtwo");
    await page.look("update-packages");
    await core.tell(page, { missingPackages: undefined, missingBytes: 2.5e9 });
    await page.until("Free up 2500 MB");
  }

  // After an update.
  {
    const core = newCore({ installedNotes: ["It hears better"], unread: true });
    const page = await open("/index.html", core, SIZE);
    await page.find("a[href='#help'] .mark");
    await page.click("nav a", "Help");
    await page.click("button", "What’s new");
    await page.until("It hears better");
    await page.gone("a[href='#help'] .mark");
    assert.deepEqual(core.actions(), ["read"]);
  }

  // The switch in the settings.
  {
    const core = newCore({});
    const page = await open("/index.html", core, SIZE);
    await page.click("nav a", "Settings");
    await page.until("Add another"); // what stands above the switch is complete
    await page.click("[role=switch][aria-label='Update automatically'][aria-checked=true]");
    await page.find("[role=switch][aria-label='Update automatically'][aria-checked=false]");
  }

  // Where nobody publishes newer versions, nothing speaks of them.
  {
    const core = newCore({ phase: "disabled" });
    const page = await open("/index.html", core, SIZE);
    for (const address of ["settings", "help"]) {
      await page.run((to) => (location.hash = to), address);
      await page.find(`[data-section=${address}] h2`);
      assert.doesNotMatch(await page.run(() => document.body.innerText), /update/i);
    }
  }

  // It fits.
  for (const app_language of ["en", "ru"])
    for (const width of [1220, 700, 360]) {
      const core = newCore(
        {
          phase: "downloading",
          progress: 42,
          ...NEWER,
          installedNotes: ["It hears"],
          unread: true,
        },
        { app_language, theme: width === 700 ? "dark" : "light" },
      );
      const page = await open("/index.html", core, { width, height: 824 });
      await page.until((language) => document.documentElement.lang === language, app_language);
      await page.run(() => (location.hash = "help"));
      await page.find("[data-section=help] h2");
      await page.look(`update-help-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), [], `help ${app_language} ${width}`);
      await page.run(() => document.querySelector("nav button").click());
      await page.find("dialog ul.update");
      await page.look(`update-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), [], `dialog ${app_language} ${width}`);
      assert.deepEqual(await page.errors(), []);
    }
});
console.log("updates passed");
