// The list of past dictations, its search and one dictation: node history.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const id = (number) => `0a1b2c3d-0000-4000-8000-${String(number).padStart(12, "0")}`;
const DAY = 86_400_000;
const PNG = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

/** A history of so many texts, six a day, as the core would answer for it. */
function newCore(count, settings = {}) {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  core.snapshot.recoveries = [];
  core.snapshot.lastResult = null;
  Object.assign(core.settings, settings);
  const noon = new Date().setHours(12, 0, 0, 0);
  core.rows = Array.from({ length: count }, (_, index) => ({
    id: id(index), hasReady: true, revision: "1",
    createdAt: new Date(noon - Math.floor(index / 6) * DAY - (index % 6) * 1000).toISOString(),
    appLabel: index % 3 ? "Terminal" : null, preview: `Text ${index} ${index % 10 ? "" : "with a quartermaster"}`,
    durationMs: 61_400, wordCount: 4, delivery: index % 2 ? "saved" : "verified", reported: false,
    ...(index % 3 && { icon: 0 }),
  }));
  core.answers.query_history = ({ query: { search, cursor, limit } }) => {
    const found = core.rows.filter((row) => row.preview.includes(search));
    const start = cursor ? found.findIndex((row) => row.id === cursor.id) + 1 : 0;
    const entries = found.slice(start, start + limit);
    const last = entries.at(-1);
    const nextCursor = start + limit < found.length ? { createdAt: last.createdAt, id: last.id } : null;
    return { entries, nextCursor, icons: [PNG] };
  };
  core.answers.result_snapshot = ({ resultId }) => ({
    ...snapshot.lastResult, id: resultId, revision: "1", effectiveVariant: "ready", hasReady: true, isArchived: true,
  });
  core.answers.history_audio_status = ({ ids }) => ({
    days: 7, bytes: 1, limitBytes: 536870912, count: 1,
    recordings: ids.filter((one) => one === id(2)).map((id) => ({ id, durationMs: 61_400 })),
  });
  core.answers.read_result = ({ variant, offset }) => ({
    text: offset === "0" ? `The ${variant} text ` : "goes on", offset, graphemeBoundaries: [],
    nextOffset: offset === "0" ? "9" : null,
  });
  core.answers.delete_history_entry = ({ id }) => {
    core.rows = core.rows.filter((row) => row.id !== id);
    return null;
  };
  return core;
}
const shown = (page) => page.run(() => document.querySelectorAll(".entry").length);

await browse(process.argv[2], async (open) => {
  for (const app_language of ["en", "ru"])
    for (const [width, theme] of [[1220, "light"], [700, "dark"], [360, "light"]]) {
      const page = await open("/index.html", newCore(9, { app_language, theme }), { width, height: 824 });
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
  const core = newCore(200);
  const page = await open("/index.html", core, { width: 900, height: 800 });
  await page.until("Yesterday");
  assert.equal(await shown(page), 50);
  await page.click("button", "Show more");
  await page.until(() => document.querySelectorAll(".entry").length === 100);
  const before = core.named("query_history").length;
  await page.click("input");
  await page.press("quartermaster ");
  await page.until("Results 20");
  assert.equal(await shown(page), 20);
  const searches = core.named("query_history").slice(before).map(({ query }) => query.search);
  assert.equal(searches.at(-1), "quartermaster");
  assert.ok(searches.length < 7, `asked for each key: ${searches}`);
  await page.press("x");
  await page.until("No matches");
  await page.press("Escape");
  await page.until("Yesterday");
  await page.press("Text 199");  // the field still has the focus
  await page.until("Results 1");
  await page.press("Escape");
  await page.until("Yesterday");

  // A text that is another one by now stays.
  await page.click(".entry button", "More");
  await page.click("[role=menuitem]", "Delete dictation");
  core.rows[0].revision = "2";
  const snapshotOf = core.answers.result_snapshot;
  core.answers.result_snapshot = (asked) => ({ ...snapshotOf(asked), revision: "2" });
  await page.click("dialog button", "Delete");
  await page.until("Couldn’t complete this action");
  assert.equal(core.named("delete_history_entry").length, 0);
  core.answers.result_snapshot = snapshotOf;
  await page.click("dialog button", "Delete");
  await page.gone("dialog");
  await page.until(() => !document.body.innerText.includes("Text 0 "));
  assert.deepEqual(core.named("delete_history_entry"), [{ id: id(0) }]);

  await page.click(".entry-text");
  await page.click("dialog button", "Transcript");
  await page.until("The original text goes on");
  await page.click("dialog button", "Copy all");
  assert.deepEqual(await core.called("copy_result"), [{ id: id(1), revision: "1", variant: "original" }]);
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
  await page.click("dialog button", "Transcribe again");
  await page.until("heard anew");
  await page.look("dictation-with-recording");
  assert.deepEqual(await misfits(page), []);
  assert.deepEqual(core.named("transcribe_history_audio"), [{ id: id(2), revision: "1", language: "auto" }]);
  core.answers.delete_history_audio = null;
  await page.click("dialog button", "Delete recording");
  await page.click("dialog dialog button", "Delete");
  assert.deepEqual(await core.called("delete_history_audio"), [{ id: id(2) }]);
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
});
console.log("the history passed");
