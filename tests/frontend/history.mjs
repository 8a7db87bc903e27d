// The list of past dictations, its search, and their recordings: node history.mjs DIST
import assert from "node:assert/strict";

import { id, newCore } from "./history_core.mjs";
import { browse, misfits } from "./scripted_browser.mjs";

const drawn = (page) => page.run(() => document.querySelectorAll(".entry").length);
const days = () => document.querySelectorAll(".history ul").length;

await browse(process.argv[2], async (open) => {
  for (const app_language of ["en", "ru"])
    for (const [width, theme] of [
      [1220, "light"],
      [700, "dark"],
      [360, "light"],
    ]) {
      const page = await open("/index.html", newCore(9, { app_language, theme }), {
        width,
        height: 824,
      });
      await page.until((language) => document.documentElement.lang === language, app_language);
      await page.find(".entry");
      await page.look(`history-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), []);
      await page.run((id) => (location.hash = `texts/${id}`), id(0));
      await page.until("The ready text goes on");
      await page.look(`dictation-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), []);
      assert.deepEqual(await page.errors(), []);
    }

  // A word is searched once the user stops typing.
  {
    const core = newCore(20);
    const page = await open("/index.html", core, { width: 900, height: 800, clock: true });
    await page.until("Yesterday");
    await page.click("input");
    await page.press("quartermaster ");
    await page.until(() => document.querySelector("input").value === "quartermaster ");
    await page.pass(180);
    await page.until("Results 2");
    const searches = core.named("query_history").map(({ query }) => query.search);
    assert.deepEqual([...new Set(searches)], ["", "quartermaster"]);
  }

  const core = newCore(200);
  const page = await open("/index.html", core, { width: 900, height: 800 });
  await page.until("Yesterday");
  assert.equal(await page.run(days), 9); // with 50 entries
  await page.click("button", "Show more");
  await page.until(() => document.querySelectorAll(".history ul").length === 17);
  await page.click("input");
  await page.press("quartermaster");
  await page.until("Results 20");
  assert.equal(await page.run(days), 20);
  await page.press("x");
  await page.until("No matches");
  await page.press("Escape");
  await page.until("Yesterday");
  await page.press("Text 199"); // the field still has the focus
  await page.until("Results 1");
  await page.press("Escape");
  await page.until("Yesterday");

  // A text that is another one by now stays.
  await page.click(".entry button", "More");
  await page.click("[role=menuitem]", "Delete dictation");
  core.texts.set(id(0), { revision: 2, original: "", ready: "" });
  await page.click("dialog button", "Delete");
  await page.until("Couldn’t complete this action");
  assert.equal(core.named("delete_history_entry").length, 0);
  core.texts.delete(id(0));
  await page.click("dialog button", "Delete");
  await page.gone("dialog");
  await page.until(() => !document.body.innerText.includes("Text 0 "));
  assert.deepEqual(core.named("delete_history_entry"), [{ id: id(0) }]);

  await page.click(".entry-text");
  await page.click("dialog button", "Transcript");
  await page.until("The original text goes on");
  await page.click("dialog button", "Copy all");
  assert.deepEqual(await core.called("copy_result"), [
    { id: id(1), revision: "1", variant: "original" },
  ]);
  await page.until("Copied");
  await page.press("Escape");
  await page.until(() => location.hash === "#texts");

  // Its recording, as far as the core can give it.
  core.answers.read_history_audio = () => {
    throw "result_storage";
  };
  await page.click(".entry button", "Play");
  await page.until("Couldn’t play recording");
  await page.click(".entry button", "Close");
  await page.gone(".player");
  await page.run((id) => (location.hash = `texts/${id}`), id(2));
  core.answers.transcribe_history_audio = { text: "heard anew" };
  await page.click("dialog button", "More");
  await page.click("[role=menuitem]", "Transcribe again");
  await page.click("dialog button", "Transcribe again");
  await page.until("heard anew");
  await page.look("dictation-with-recording");
  assert.deepEqual(await misfits(page), []);
  assert.deepEqual(core.named("transcribe_history_audio"), [
    { id: id(2), revision: "1", language: "auto" },
  ]);
  core.answers.delete_history_audio = null;
  await page.click("dialog button", "Replace final text");
  await page.find("dialog [role=status]", "Saved");
  assert.equal(core.texts.get(id(2)).ready, "heard anew");
  await page.click("dialog button", "More");
  await page.click("[role=menuitem]", "Delete recording");
  await page.click("dialog dialog button", "Delete");
  assert.deepEqual(await core.called("delete_history_audio"), [{ id: id(2) }]);
  await page.gone("dialog dialog");
  await page.press("Escape");
  await page.until(() => location.hash === "#texts");

  core.rows[1] = { ...core.rows[1], audioOnly: true, preview: "", revision: "0" };
  await page.send("history-audio-changed", null);
  await page.click(".entry-text:has(.lucide-audio-lines)");
  await page.click("dialog button", "Transcribe again");
  assert.equal((await core.called("transcribe_history_audio", 2))[1].revision, "0");
  await page.press("Escape");
  await page.gone("dialog");

  core.answers.result_snapshot = () => {
    throw "not_found";
  };
  await page.run((id) => (location.hash = `texts/${id}`), id(0));
  await page.until("This text is no longer available");
  assert.deepEqual(await page.errors(), []);

  // A long day: what isn't seen is neither read nor drawn, and changes cost no more than on others.
  {
    const core = newCore(600, {}, 600);
    const page = await open("/index.html", core, { width: 900, height: 800 });
    await page.until("2400 words");
    const queries = () => core.named("query_history").length;
    assert.ok(queries() < 5, `${queries()} queries`);
    await page.run(() => {
      const list = document.querySelector(".scroll");
      window.most = 0;
      const scroll = () => {
        list.scrollBy(0, 3000);
        window.most = Math.max(window.most, document.querySelectorAll(".entry").length);
        requestAnimationFrame(scroll);
      };
      scroll();
    });
    const reached = (place) =>
      page.until(
        (place) =>
          [...document.querySelectorAll(".entry-preview")].some(
            ({ textContent }) => Number(textContent.split(" ")[1]) >= place,
          ),
        place,
      );
    for (const place of [199, 399, 599]) await reached(place);
    assert.ok((await page.run(() => window.most)) < 200);
    const before = queries();
    await page.send("history-icons-changed", null);
    await core.called("query_history", before + 2);
    assert.equal(queries(), before + 2); // the newest, and those in view
    assert.ok((await drawn(page)) < 200);
    assert.deepEqual(await page.errors(), []);
  }

  // Several at once: what has changed meanwhile stays, and stays chosen.
  {
    const core = newCore(3);
    core.texts.set(id(1), { revision: 2, original: "", ready: "" });
    const page = await open("/index.html", core, { width: 900, height: 800 });
    await page.until("12 words");
    await page.until("No time saved");
    await page.click("button", "Select dictations");
    for (const place of [1, 2, 3]) await page.click(`.entry:nth-child(${place}) button`);
    await page.click(".entry:nth-child(3) button");
    await page.until("Selected · 2");
    await page.click(".selection button", "Delete");
    await page.look("selection");
    await page.click("dialog button", "Delete");
    await page.until("Couldn’t delete all entries");
    await page.until("Selected · 1");
    assert.deepEqual(core.named("delete_history_entry"), [{ id: id(0) }]);
    core.texts.delete(id(1));
    await page.click(".selection button", "Delete");
    await page.click("dialog button", "Delete");
    await page.gone(".selection");
    await page.until(() => document.querySelectorAll(".entry").length === 1);
    assert.deepEqual(await page.errors(), []);
  }
});
console.log("the history passed");
