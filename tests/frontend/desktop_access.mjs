// What the pages say on Wayland, against a scripted core: node desktop_access.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const NO_KEY = { state: "unavailable", bindingLabel: null };
const KEY = { state: "available", bindingLabel: "F9" };
const COMMAND = "/home/anna/.local/lib/quillvox/app/quillvox --toggle-transcription";

function newCore(access, record, settings = {}) {
  const core = new Core();
  core.snapshot = {
    ...structuredClone(snapshot),
    capture: null,
    shortcuts: { ...snapshot.shortcuts, record },
    desktopAccess: { command: COMMAND, copyLast: null, repeatLast: null, ...access },
  };
  core.snapshot.preparation.phase = "ready";
  Object.assign(core.settings, settings);
  core.answers.get_dictation_mouse = () => {
    throw "no such part";
  };
  return core;
}

// What the home page says, and what the settings offer.
const DESKTOPS = [
  [{ keeper: "desktop", typing: "missing" }, NO_KEY, "Allow a key for Parlomo", "Allow a key"],
  [{ keeper: "desktop", typing: "missing" }, KEY, "Parlomo may not type yet", "Allow typing"],
  [{ keeper: "desktop", typing: "allowed" }, KEY, "Text appears at the cursor", "Don’t allow"],
  [{ keeper: "gnome", typing: "missing" }, NO_KEY, "Allow a key for Parlomo", "Use F9"],
  [{ keeper: "gnome", typing: "allowed" }, KEY, "to start and again to finish", "F9"],
  [{ keeper: "user", typing: "unable" }, { ...KEY, bindingLabel: null }, "Press your key", COMMAND],
];

await browse(process.argv[2], async (open) => {
  for (const [access, record, home, offer] of DESKTOPS) {
    const page = await open("/index.html", newCore(access, record), { width: 1220, height: 824 });
    await page.until(home);
    await page.look(`wayland-home-${access.keeper}-${access.typing}`);
    for (const address of ["#texts", "#settings", "#setup", "#help"]) {
      await page.run((address) => (location.hash = address), address);
      if (address === "#setup") await page.click("button", "Continue");
      if (address !== "#texts" && address !== "#help") await page.until(offer);
      const shown = await page.run(() => document.body.innerText);
      for (const never of ["Set a dictation key", "Mouse button", "Esc"])
        assert.ok(!shown.includes(never), `${address} ${JSON.stringify(access)}: ${never}`);
      assert.deepEqual(await misfits(page), [], address);
    }
    assert.deepEqual(await page.errors(), []);
  }

  const [access, record] = DESKTOPS[1];
  for (const width of [1220, 360]) {
    const core = newCore(access, record, { app_language: "ru" });
    const page = await open("/index.html#settings", core, { width, height: 824 });
    await page.until("Разрешить печатать");
    await page.look(`wayland-settings-${width}`);
    assert.deepEqual(await misfits(page), []);
    core.answers.ask_to_type = () => {
      throw "refused";
    };
    await page.click("button", "Разрешить печатать");
    await page.until("Рабочий стол этого не разрешил");
    core.answers.ask_to_type = null;
    await page.click("button", "Разрешить печатать");
    await page.gone(".row > [role=alert]");
  }
});
console.log("the pages on Wayland passed");
