// The user's dictionary against a scripted core: node words.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();
const id = (number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

/** Keeps its rules, and answers them in pages, as the real one does. */
function newCore(rules, settings = {}) {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  Object.assign(core.settings, settings);
  core.rules = rules.map((rule, index) => ({
    id: id(index + 1),
    revision: "1",
    enabled: true,
    learned: false,
    ...rule,
  }));
  Object.assign(core.answers, {
    list_rules: ({ cursor, limit }) => {
      const rest = core.rules.filter((rule) => !cursor || rule.id > cursor);
      const entries = rest.slice(0, limit);
      return { entries, nextCursor: rest.length > limit ? entries.at(-1).id : null };
    },
    save_rule: ({ id: changed, rule, enabled, expectedRevision, aliases }) => {
      let entry = core.rules.find((one) => one.id === changed);
      if (!entry)
        core.rules.push((entry = { id: id(core.rules.length + 1), revision: "0", learned: false }));
      else if (entry.revision !== expectedRevision) throw "stale_revision";
      Object.assign(entry, { rule, enabled, revision: String(Number(entry.revision) + 1) });
      if (aliases) entry.aliases = aliases;
      return entry;
    },
    remove_rule: ({ id: removed }) => {
      core.rules = core.rules.filter((one) => one.id !== removed);
      return null;
    },
  });
  return core;
}
const word = (text, more = {}) => ({ rule: { kind: "hint", text }, ...more });
const heard = (source, confirmed = true) => ({ source, confirmed, context: "" });
const rules = () => [
  word("Kubernetes", { aliases: [heard("кубернетис"), heard("kuber netties", false)] }),
  word("Ёлка"),
  word("Notion", { enabled: false }),
  word("Quillvox", { enabled: false, learned: true, aliases: [heard("quill box", false)] }),
  { rule: { kind: "replace", source: "опен эй ай", replacement: "OpenAI" } },
  { rule: { kind: "phrase", source: "my signature", replacement: "Kind regards\nAnna" } },
];

await browse(process.argv[2], async (open) => {
  const write = async (page, label, text) => {
    await page.click("input, textarea", label);
    await page.press(text);
  };
  const terms = (page) =>
    page.run(() => [...document.querySelectorAll(".word-term")].map((one) => one.innerText));
  const tab = (page, name) => page.click(".choice button", name);

  for (const app_language of ["en", "ru"])
    for (const theme of ["light", "dark"])
      for (const width of [1220, 700, 360]) {
        const page = await open("/index.html#words", newCore(rules(), { app_language, theme }), {
          width,
          height: 824,
        });
        await page.until((language) => document.documentElement.lang === language, app_language);
        await page.until("Kubernetes");
        for (const place of [1, 2, 3]) {
          await page.run(
            (place) => document.querySelector(`.choice button:nth-child(${place})`).click(),
            place,
          );
          await page.look(`words-${place}-${app_language}-${theme}-${width}`);
          await page.run(() => document.querySelector(".words-bar .primary").click());
          await page.find(".word-editor");
          await page.look(`words-${place}-new-${app_language}-${theme}-${width}`);
          assert.deepEqual(await misfits(page), [], `${place} ${app_language} ${width}`);
        }
        assert.deepEqual(await page.errors(), []);
      }

  // Words: first those with something to accept; the disabled ones are folded away.
  {
    const core = newCore(rules());
    const page = await open("/index.html#words", core, { width: 1000, height: 900 });
    await page.until("Kubernetes");
    assert.deepEqual(await terms(page), ["Kubernetes", "Ёлка"]);
    await page.click("button", "Disabled (1)");
    assert.deepEqual(await terms(page), ["Kubernetes", "Ёлка", "Notion"]);

    await write(page, "Search dictionary", "ЕЛК");
    await page.until(() => document.querySelectorAll(".word-term").length === 1);
    assert.deepEqual(await terms(page), ["Ёлка"]);
    await page.press("q");
    await page.until("No matches");
    await page.click(".nothing button", "Clear search");

    // What was learned alone is a proposal; accepting it makes it a word.
    await page.run(() =>
      [...document.querySelectorAll(".row")]
        .find((row) => row.innerText.includes("quill box"))
        .querySelector("button")
        .click(),
    );
    const [accepted] = await core.called("save_rule");
    assert.equal(accepted.enabled, true);
    assert.deepEqual(accepted.aliases, [heard("quill box")]);
    await page.find(".word-term", "Quillvox");

    // The context of what is known and what still waits for an answer both stay.
    await page.click(".word-term", "Kubernetes");
    await page.click("button", "Add pronunciation");
    await page.run(() => document.querySelector(".word-form:last-of-type input").focus());
    await page.press("kuber netties");
    await page.until("already has that pronunciation");
    await page.press(" two");
    await page.click("button", "Save");
    const [, changed] = await core.called("save_rule", 2);
    assert.deepEqual(changed.aliases, [
      heard("кубернетис"),
      heard("kuber netties two"),
      heard("kuber netties", false),
    ]);
    await page.gone(".word-editor");
    assert.deepEqual(await page.errors(), []);
  }

  // A replacement keeps its spaces; what the core refuses stays in the form.
  {
    const core = newCore(rules());
    const page = await open("/index.html#words", core, { width: 1000, height: 900 });
    await page.click("button", "set up a replacement");
    await page.click("button", "Add a replacement");
    await page.press(" kube ");
    await page.run(() => document.querySelectorAll(".word-editor input")[1].focus());
    await page.press("K8s ");
    const save = core.answers.save_rule;
    core.answers.save_rule = () => {
      throw "source_occupied";
    };
    await page.press("Enter");
    await page.until("Couldn’t complete this action");
    assert.equal(
      await page.run(() => document.querySelector(".word-editor input").value),
      " kube ",
    );
    core.answers.save_rule = save;
    await page.click("button", "Save");
    await page.find(".word-term", "kube");
    assert.deepEqual(core.named("save_rule")[1], {
      id: null,
      rule: { kind: "replace", source: "kube", replacement: "K8s " },
      enabled: true,
      expectedRevision: null,
      aliases: null,
    });

    await page.click("[role=switch]", "Use “kube”");
    await page.until(() => document.querySelector(".word[data-enabled=false]"));
    await page.run(() =>
      document.querySelector(".word[data-enabled=false] [aria-label=Delete]").click(),
    );
    await page.click("dialog button", "Delete");
    await page.gone(".word[data-enabled=false]");
    assert.deepEqual(core.named("remove_rule"), [{ id: id(7), expectedRevision: "2" }]);
    assert.deepEqual(await page.errors(), []);
  }

  // An import that the dictionary refuses says why, and at which of its rules.
  {
    const core = newCore(rules());
    const page = await open("/index.html#words", core, { width: 1000, height: 900 });
    for (const [error, text] of [
      ["source_occupied", "The file replaces “гугл” differently"],
      ["invalid_request", "Check “гугл” in the file"],
    ]) {
      core.answers.import_dictionary = () => {
        throw error;
      };
      await page.click("button", "Import");
      await page.until(error === "source_occupied" ? "Nothing was imported" : "Couldn’t complete");
      await page.send("dictionary-import-refused", "гугл");
      await page.until(text);
    }
    core.answers.import_dictionary = () => {
      core.rules = newCore([word("Imported")]).rules;
      return true;
    };
    await page.click("button", "Import");
    await page.find(".word-term", "Imported");
  }

  // All pages are read; what can't be read is asked for again.
  {
    const core = newCore(Array.from({ length: 65 }, (_, index) => word(`word ${index}`)));
    const list = core.answers.list_rules;
    core.answers.list_rules = () => {
      throw "storage";
    };
    const page = await open("/index.html#words", core, { width: 1000, height: 900 });
    await page.find("button", "Try again");
    core.answers.list_rules = list;
    await page.click("button", "Try again");
    await page.until(() => document.querySelectorAll(".word-term").length === 65);
  }
});
console.log("the dictionary's page passed");
