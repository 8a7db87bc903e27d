// One dictation over the list: read, corrected, taken back, saved and inserted again; the draft; and dictations that
// were cut off: node dictation.mjs DIST
import assert from "node:assert/strict";

import { id, newCore, snapshot } from "./history_core.mjs";
import { browse, idle, misfits } from "./scripted_browser.mjs";

const SPOKEN = {
  en: [
    "um I have moved the meeting with Katja to three thirty the minutes come tomorrow",
    "I’ve moved the meeting with Katya to 3:30. The minutes come tomorrow.",
  ],
  ru: [
    "э я перенёс встречу с катей на половину четвёртого протокол пришлю завтра",
    "Я перенёс встречу с Катей на 15:30. Протокол пришлю завтра.",
  ],
};
const available = { copyLast: "available", repeatLast: "available" };

/** The key that inserts the last text works. */
function fullCore(settings = {}) {
  const core = newCore(4, settings);
  const [original, ready] = SPOKEN[settings.app_language ?? "en"];
  core.rows.forEach((row) => {
    Object.assign(row, { preview: ready, durationMs: 6400, wordCount: 12 });
    core.texts.set(row.id, { revision: 1, original, ready });
  });
  const now = core.snapshot;
  now.capture = idle(12);
  now.preparation.phase = "ready";
  now.pendingReplay = null;
  Object.assign(now.shortcuts, available);
  core.change = (changes) =>
    Object.assign(now, changes, { revision: String(Number(now.revision) + 1) });
  core.answers.choose_new_file = "/home/anna/Quillvox.txt";
  core.answers.export_result = null;
  core.answers.draft_focus = null;
  core.answers.arm_result_replay = ({ id, revision, variant }) => {
    const intent = {
      intentId: id,
      resultId: id,
      resultRevision: revision,
      variant,
      expiresAfterMs: "30000",
    };
    core.change({ pendingReplay: intent });
    return { kind: "armed", intent };
  };
  core.answers.cancel_result_replay = () => {
    core.change({ pendingReplay: null });
    return null;
  };
  return core;
}
const open = (page, place) => page.run((id) => (location.hash = `texts/${id}`), id(place));
const choose = async (page, item) => {
  await page.click("dialog button", "More");
  await page.click("dialog [role=menuitem]", item);
};

await browse(process.argv[2], async (openPage) => {
  for (const app_language of ["en", "ru"])
    for (const theme of ["light", "dark"])
      for (const width of [1220, 900, 700, 360]) {
        const core = fullCore({ app_language, theme });
        const page = await openPage("/index.html", core, { width, height: 824 });
        await page.until((language) => document.documentElement.lang === language, app_language);
        const look = async (name) => {
          await page.look(`${name}-${app_language}-${theme}-${width}`);
          assert.deepEqual(await misfits(page), [], `${name} ${app_language} ${width}`);
        };
        const press = (selector) =>
          page.run((selector) => document.querySelector(selector).click(), selector);
        await page.find(".statistics");
        await look("list");
        await press(".statistics button");
        await look("statistics");
        await press(".history-tools > .iconbtn");
        await press(".entry button");
        await look("choosing");
        await open(page, 2);
        await page.find("dialog .player");
        await press(".versions > .btn");
        await look("reading");
        await press("dialog .buttons .iconbtn");
        await look("menu");
        await press("dialog .buttons > .btn:nth-last-child(2)");
        await page.find("dialog textarea");
        await look("correcting");
        await page.run(() => (location.hash = "texts"));
        await page.gone("dialog");
        await press(".draft-button");
        await page.find("dialog textarea");
        await look("draft");
        assert.deepEqual(await page.errors(), []);
      }

  const core = fullCore();
  const page = await openPage("/index.html", core, { width: 900, height: 800 });

  // A correction that isn't saved is given up only after a question, and survives a refusal.
  await open(page, 0);
  await page.click("dialog button", "Edit");
  await page.press("P.S. ");
  await page.press("Escape");
  await page.until("Discard edits?");
  await page.click("dialog dialog button", "Cancel");
  await page.run(() => (location.hash = "settings")); // as the tray does
  await page.until("Discard edits?");
  await page.click("dialog dialog button", "Cancel");
  core.texts.get(id(0)).revision = 5; // somebody else was faster
  await page.click("dialog button", "Save");
  await page.until("Couldn’t complete this action");
  await page.click("dialog button", "Save");
  await page.find("dialog [role=status]", "Saved");
  const corrected = core.texts.get(id(0)).ready;
  assert.match(corrected, /P\.S\. /);
  assert.deepEqual(
    core.named("edit_history_text").map(({ revision }) => revision),
    ["1", "5"],
  );

  // It can be taken back, once.
  await page.click("dialog button", "Undo correction");
  await page.until("The text is as it was before");
  assert.equal(core.texts.get(id(0)).ready, SPOKEN.en[1]);
  assert.equal(await page.run(() => document.body.innerText.includes("Undo correction")), false);

  // What the two versions don't share is marked.
  await page.click("dialog button", "Show edits");
  assert.deepEqual(
    await page.run(() => [...document.querySelectorAll("mark")].map((mark) => mark.textContent)),
    ["’ve", "Katya", "3:30.", "The", "."],
  );

  // A word of it is learned: the one that is selected.
  await page.run(() => {
    const word = [...document.querySelectorAll("mark")].find(
      (mark) => mark.textContent === "Katya",
    );
    getSelection().selectAllChildren(word);
  });
  await page.until("Copy selection");
  core.answers.save_rule = ({ rule }) => ({
    id: id(9),
    revision: "1",
    enabled: true,
    learned: false,
    rule,
  });
  await choose(page, "Add to My words");
  await page.click("dialog dialog button", "Save");
  assert.deepEqual((await core.called("save_rule"))[0].rule, { kind: "hint", text: "Katya" });
  await page.until("Added to My words");
  await choose(page, "Add to My words");
  await page.find("dialog dialog");
  await page.press("Escape"); // closes only that one
  await page.gone("dialog dialog");

  // Saved where the user wants it, or nowhere.
  await choose(page, "Save to file");
  await page.until("File saved");
  assert.deepEqual(core.named("export_result"), [
    { id: id(0), revision: "7", variant: "ready", path: core.answers.choose_new_file },
  ]);
  core.answers.choose_new_file = null;
  await choose(page, "Save to file");
  await core.called("choose_new_file", 2);
  await page.until(() => !document.body.innerText.includes("File saved"));
  assert.equal(core.named("export_result").length, 1);

  // Inserted again: the banner stands until the core has nothing to insert any more.
  await page.click("dialog button", "Transcript");
  await page.click("dialog button", "Insert again");
  await page.gone("dialog");
  assert.deepEqual(core.named("arm_result_replay"), [
    { id: id(0), revision: "7", variant: "original" },
  ]);
  await page.send("product-state", core.snapshot);
  await page.until("press Alt+Shift+V");
  await page.look("insert-again");
  assert.deepEqual(await misfits(page), []);
  await page.press("Escape");
  assert.deepEqual(await core.called("cancel_result_replay"), [{ intentId: id(0) }]);
  await page.gone(".replay article");
  core.answers.arm_result_replay = { kind: "unavailable", reason: "shortcut_conflict" };
  await page.click(".entry button", "More");
  await page.click("[role=menuitem]", "Insert again");
  await page.until("Couldn’t complete this action");

  // From its dialog a text goes into the draft, which has the focus then.
  core.texts.get(id(0)).ready = "Draft this";
  await open(page, 0);
  await choose(page, "Add to draft");
  await page.until(() => document.querySelector("dialog textarea")?.value === "Draft this");
  await page.until(() => location.hash === "#texts");
  await page.press("!");
  await page.until(() => document.querySelector("dialog textarea").value === "Draft this!");
  await page.click("dialog button", "Remove text");
  await page.press("Escape");
  await page.gone("dialog");

  // Texts of the list join what the draft holds, the oldest first.
  core.texts.get(id(1)).ready = "Newer";
  core.texts.get(id(3)).ready = "Older";
  await page.click("button", "Draft");
  await page.press("Dear Anna");
  await page.click("dialog button", "From history");
  await page.click(".entry:nth-child(2) button");
  await page.click(".entry:nth-child(4) button");
  await page.click("button", "Combine text");
  const texts = () =>
    page.run(() => [...document.querySelectorAll("dialog textarea")].map((area) => area.value));
  await page.find("dialog textarea");
  assert.deepEqual(await texts(), ["Dear Anna", "Older", "Newer"]);
  await page.look("draft-of-three");
  await page.click(".fragment:nth-of-type(3) button", "Move up");
  await page.click(".fragment:nth-of-type(3) button", "Remove text");
  assert.deepEqual(await texts(), ["Dear Anna", "Newer"]);

  // A dictation that was started here arrives at the caret, once, and nowhere else.
  const token = { id: id(7), generation: "9" };
  core.answers.begin_dictation = token;
  core.answers.stop_capture = null;
  core.answers.draft_target = ({ id }) => ({ ...token, id });
  core.answers.draft_inserted = null;
  core.texts.set(id(7), { revision: 1, original: "", ready: "and Boris" });
  await page.run(() => {
    const area = document.querySelector("dialog textarea");
    area.focus();
    area.setSelectionRange(9, 9);
  });
  await page.click("dialog button", "Dictate");
  const [{ draftField }] = await core.called("begin_dictation");
  const focus = core.named("draft_focus").at(-1);
  assert.deepEqual(focus, { field: draftField, active: true });
  const capture = {
    ...snapshot.capture,
    token,
    revision: "13",
    phase: "speech",
    canFinish: true,
  };
  const domainRevisions = { ...core.snapshot.domainRevisions, capture: "13" };
  core.change({ capture, domainRevisions });
  await page.send("product-state", core.snapshot);
  await page.until("Listening");
  await page.look("draft-listening");
  await page.click("dialog button", "Finish");
  assert.deepEqual(await core.called("stop_capture"), [{ token }]);
  core.change({
    capture: idle(14),
    domainRevisions: { ...domainRevisions, capture: "14" },
    lastResult: { ...core.answers.result_snapshot({ resultId: id(7) }), completeness: "complete" },
  });
  await page.send("product-state", core.snapshot);
  assert.deepEqual(await core.called("draft_inserted"), [{ token }]);
  core.change({});
  await page.send("product-state", core.snapshot);
  assert.deepEqual(await texts(), ["Dear Anna and Boris", "Newer"]);
  assert.deepEqual(core.named("draft_target"), [{ field: draftField, id: id(7) }]);

  // It outlives the visit of another section.
  await page.press("Escape");
  await page.gone("dialog");
  assert.deepEqual(await core.lastly("draft_focus", ({ active }) => !active), {
    field: draftField,
    active: false,
  });
  await page.run(() => (location.hash = "help"));
  await page.find("[data-section=help]");
  await page.run(() => (location.hash = "texts"));
  await page.click("button", "Draft");
  assert.deepEqual(await texts(), ["Dear Anna and Boris", "Newer"]);
  assert.deepEqual(await page.errors(), []);

  // A dictation that was cut off has its text: one click gets it, and it stays until it is deleted.
  {
    const core = fullCore();
    const entry = {
      id: id(8),
      revision: "3",
      operationId: id(7),
      operationKind: "dictation",
      kind: "sealed",
      parts: ["original", "ready"],
      state: "committed",
      actions: ["receive", "discard"],
    };
    core.snapshot.recoveries = [entry];
    const text = "until the power went";
    const which = { recoveryId: id(8), receiptRevision: "4" };
    core.answers.recover_recording = () => {
      core.change({ recoveries: [{ ...entry, revision: "4", state: "received" }] });
      const receipt = {
        recoveryId: id(8),
        publicationId: id(7),
        token: { id: id(7), generation: "1" },
        revision: "4",
        kind: "dictation",
        parts: entry.parts,
        preview: { original: "un", ready: "Un" },
      };
      return { kind: "dictation", handle: null, receipt };
    };
    core.answers.read_recovery_part = ({ offset }) => ({
      text,
      offset,
      nextOffset: null,
      graphemeBoundaries: [],
    });
    core.answers.copy_recovery_part = null;
    core.answers.export_recovery_part = () => {
      throw { code: "storage" };
    };
    const page = await openPage("/index.html", core, { width: 900, height: 800 });
    await page.click("button", "Get text");
    await page.until(text);
    await page.look("recovered");
    assert.deepEqual(await misfits(page), []);
    await page.click("dialog button", "As spoken");
    await page.click("dialog button", "Copy");
    await page.until("Copied");
    assert.deepEqual(core.named("copy_recovery_part"), [{ ...which, part: "original" }]);
    await page.click("dialog button", "Save to file");
    await page.until("The action failed");
    await page.press("Escape");
    await page.until("Text received");
    await page.find("article button", "Open");
    assert.deepEqual(await page.errors(), []);
  }
});
console.log("single dictations passed");
