// The main window's page against a scripted core: node main_window.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();

await browse(process.argv[2], async (open) => {
  for (const language of ["en", "ru"])
    for (const theme of ["light", "dark"])
      for (const width of [1220, 900, 700, 360]) {
        const core = new Core();
        core.settings = { theme, app_language: language };
        core.snapshot = snapshot;
        const page = await open("/index.html", core, { width, height: 824 });
        await page.until((language) => document.documentElement.lang === language, language);
        await page.find(".dictations");
        await page.look(`main-${language}-${theme}-${width}`);
        assert.deepEqual(await misfits(page), [], `${language} ${width}`);
        assert.deepEqual(await page.errors(), []);
      }
});
console.log("the main window's page passed");
