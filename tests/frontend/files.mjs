// Sound and video files in the list: node files.mjs DIST
import assert from "node:assert/strict";

import { fileEntry as entry, newCore } from "./history_core.mjs";
import { browse, misfits } from "./scripted_browser.mjs";

function fileCore(settings) {
  const core = newCore(2, settings);
  core.snapshot.historyPolicy.enabled = true;
  core.files = [
    entry(4, "interview.m4a"),
    entry(3, "a film with a long name, so that it needs a second line in small windows.mkv"),
    entry(2, "broken.mp3"),
    entry(1, "lecture.mp4", "It began.\n\nThen it ended."),
  ];
  core.answers.get_history_entries = () => ({ entries: core.files, has_more: false });
  core.answers.choose_media_files = ["/home/ann/new.ogg", "/home/ann/notes.txt"];
  core.answers.transcribe_file = ({ path }) => {
    if (path.endsWith(".txt")) throw "Not a supported audio or video file";
    core.files = [entry(5, "new.ogg"), ...core.files];
    return core.files[0];
  };
  core.answers.cancel_history_entry_transcription = null;
  core.answers.retry_history_entry_transcription = null;
  core.answers.delete_history_entry = ({ id }) => {
    core.files = core.files.filter((file) => file.id !== id);
    return null;
  };
  return core;
}

const job = (page, entry_id, status) => page.send("transcription-job", { entry_id, status });

await browse(process.argv[2], async (open) => {
  for (const app_language of ["en", "ru"])
    for (const [width, theme] of [
      [1220, "light"],
      [700, "dark"],
      [360, "light"],
    ]) {
      const core = fileCore({ app_language, theme });
      const page = await open("/index.html", core, { width, height: 824 });
      await page.until((language) => document.documentElement.lang === language, app_language);
      await page.until("broken.mp3");
      await job(page, 4, { state: "queued" });
      await job(page, 3, { state: "running", percent: 34 });
      await job(page, 2, { state: "failed", error: "No speech was heard in the file" });
      await page.until(app_language === "en" ? "No words were found" : "Слова не распознаны");
      await page.look(`files-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), []);
      await page.run(() => (location.hash = "texts/files/1"));
      await page.until("Then it ended.");
      await page.look(`file-${app_language}-${width}`);
      assert.deepEqual(await misfits(page), []);
      assert.deepEqual(await page.errors(), []);
    }

  const core = fileCore();
  const page = await open("/index.html", core, { width: 900, height: 800 });
  await page.until("broken.mp3");
  await job(page, 4, { state: "queued" });
  await page.until("Waiting");
  await page.click(".files button", "Cancel");
  assert.deepEqual(await core.called("cancel_history_entry_transcription"), [{ id: 4 }]);

  // The text comes once it is whole.
  await job(page, 3, { state: "running", percent: 34 });
  await page.until("34%");
  core.files[1] = { ...core.files[1], transcription_text: "Once upon a time" };
  await job(page, 3, { state: "finished" });
  await page.until("Once upon a time");

  // One of two chosen files is none.
  await page.click("button", "Transcribe a file");
  await page.until("This file has no sound that can be read");
  assert.deepEqual(core.named("transcribe_file"), [
    { path: "/home/ann/new.ogg" },
    { path: "/home/ann/notes.txt" },
  ]);
  await page.click(".files button", "Close");
  await page.gone("[role=alert] + .nothing");

  // Dropped ones go the same way, from wherever the user is.
  await page.run(() => (location.hash = "words"));
  await page.send("dragged-files", { paths: ["/home/ann/a.mp3"], dropped: false });
  await page.until("Drop them here to transcribe");
  await page.send("dragged-files", { paths: [], dropped: false });
  await page.send("dragged-files", { paths: ["/home/ann/a.mp3"], dropped: true });
  await page.until("lecture.mp4");
  assert.deepEqual(core.named("transcribe_file").at(-1), { path: "/home/ann/a.mp3" });

  // Only the text goes, and its copy of the sound.
  await page.run(() => (location.hash = "texts/files/1"));
  await page.click("dialog button", "Delete");
  await page.until("The original file stays where it is");
  await page.click("dialog dialog button", "Delete");
  await page.gone("dialog");
  assert.deepEqual(core.named("delete_history_entry"), [{ id: 1 }]);

  // Where nothing is kept, the user is led to where that is decided.
  const strict = fileCore();
  strict.snapshot.historyPolicy.enabled = false;
  const other = await open("/index.html", strict, { width: 900, height: 800 });
  await other.click("button", "Transcribe a file");
  await other.until(() => location.hash === "#settings/data");
  assert.equal(strict.named("choose_media_files").length, 0);
});
