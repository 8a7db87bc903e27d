// Whoever uses the keyboard alone, with texts twice as large, gets everywhere and never loses the focus:
// node keyboard.mjs DIST
import assert from "node:assert/strict";

import { newCore as historyCore } from "./history_core.mjs";
import { browse, idle } from "./scripted_browser.mjs";

/** What a small laptop's screen holds then. */
const SCREEN = { width: 622, height: 371 };
const pause = (time) => new Promise((later) => setTimeout(later, time));
const word = (number, text) => ({
  id: `00000000-0000-4000-8000-00000000000${number}`,
  revision: "1",
  enabled: true,
  learned: false,
  rule: { kind: "hint", text },
});

/** Takes its time to change something, so that the page disables what was pressed. */
function newCore(settings = {}) {
  const core = historyCore(3, settings);
  const change = (name, value) => {
    const revision = String(Number(core.snapshot.revision) + 1);
    core.snapshot = { ...core.snapshot, revision };
    return (core.snapshot[name] = { ...core.snapshot[name], ...value, revision });
  };
  core.snapshot.preparation.phase = "ready";
  core.snapshot.capture = idle(12);
  core.rules = [word(1, "Kubernetes"), word(2, "Notion"), word(3, "OpenAI")];
  const slow = {
    product_settings_patch: ({ patch }) => change("settings", patch),
    set_history_policy: ({ enabled, retention }) =>
      change("historyPolicy", { enabled, retentionDays: retention }),
    change_autostart_setting: ({ enabled }) => void (core.settings.autostart_enabled = enabled),
    change_theme_setting: ({ theme }) => void (core.settings.theme = theme),
    remove_rule: ({ id }) => void (core.rules = core.rules.filter((rule) => rule.id !== id)),
    save_rule: ({ rule }) => {
      const entry = { ...word(4, ""), rule };
      core.rules = [...core.rules, entry];
      return entry;
    },
  };
  for (const [name, answer] of Object.entries(slow))
    core.answers[name] = (args) => pause(60).then(() => answer(args));
  Object.assign(core.answers, {
    list_rules: () => ({ entries: core.rules, nextCursor: null }),
    get_dictation_mouse: null,
    get_history_entries: { entries: [], has_more: false },
  });
  return core;
}

const focusIsOn = (page, name) =>
  page.until((name) => {
    const { ariaLabel, title, textContent } = document.activeElement;
    return [ariaLabel, title, textContent].includes(name);
  }, name);
/** Presses a key on what has this name. */
const press = async (page, selector, name, key = "Enter") => {
  await page.run((element) => element.focus(), await page.find(selector, name));
  await page.press(key);
};

/** Goes once round with Tab. Answers what was skipped, out of sight, or covered. */
async function walk(page) {
  const count = await page.run(() => {
    window.controls = () => {
      const dialog = [...document.querySelectorAll("dialog:modal")].at(-1);
      const all = (dialog ?? document).querySelectorAll(
        "a[href], button, input, textarea, summary",
      );
      return [...all].filter((one) => !one.disabled && one.checkVisibility());
    };
    window.all = window.controls();
    window.all[0].focus();
    return window.all.length;
  });
  const wrong = [];
  const look = (place) =>
    page.run((place) => {
      const wanted = window.all[place];
      const name = wanted.ariaLabel || wanted.title || wanted.textContent;
      if (document.activeElement !== wanted) return `not reached: ${name}`;
      const { left, top, right, bottom } = wanted.getBoundingClientRect();
      if (left < 0 || top < 0 || right > innerWidth || (bottom > innerHeight && top > 0))
        return `out of sight: ${name}`;
      const seen = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
      return wanted.contains(seen) || seen?.contains(wanted) ? null : `covered: ${name}`;
    }, place);
  for (let place = 0; place <= count; place++) {
    let fault;
    // The page may take a moment to scroll there.
    for (let tries = 0; tries < 20 && (fault = await look(place % count)); tries++) await pause(50);
    if (fault) wrong.push(fault);
    await page.press("Tab");
  }
  // Something may have come while it went round.
  const isOutdated = await page.run(() => {
    const now = window.controls();
    return now.length !== window.all.length || now.some((one, place) => one !== window.all[place]);
  });
  if (wrong.length > 0 && isOutdated) return walk(page);
  return wrong;
}

await browse(process.argv[2], async (open) => {
  const show = async (address, core = newCore()) => {
    const page = await open(`/index.html#${address}`, core, SCREEN);
    await page.until(
      (language) => document.documentElement.lang === language,
      core.settings.app_language,
    );
    return page;
  };
  const VIEWS = {
    texts: "[aria-expanded] + .iconbtn", // the last button to come: one row has a recording
    words: ".word",
    help: "summary",
    "settings/general": "[role=switch]:enabled",
    "settings/text": "[role=switch]:enabled",
    "settings/mic": "[role=switch]:enabled",
    "settings/view": ".places",
    "settings/data": "[role=combobox]:enabled",
  };
  for (const app_language of ["en", "ru"])
    for (const [view, part] of Object.entries(VIEWS)) {
      const page = await show(view, newCore({ app_language }));
      await page.find(part);
      await page.until(() => !document.querySelector("main [role]:disabled")); // all is known
      assert.deepEqual(await walk(page), [], `${view} ${app_language}`);
    }

  // What changes a setting keeps the focus.
  {
    const core = newCore();
    const page = await show("settings/general", core);
    const autostart = "[role=switch]:enabled";
    for (const checked of [true, false]) {
      await (checked ? press(page, autostart, "Start at login", " ") : page.press(" "));
      await page.find(`${autostart}[aria-checked=${checked}]`, "Start at login");
      await focusIsOn(page, "Start at login");
    }
    await press(page, "button", "Dark", " ");
    await page.find("[aria-pressed=true]:enabled", "Dark");
    await focusIsOn(page, "Dark");
    await page.run(() => (location.hash = "settings/data"));
    await press(page, "[role=combobox]:enabled", "Keep texts", "ArrowDown");
    await page.press("ArrowDown");
    await page.press("Enter");
    await core.called("set_history_policy");
    await page.find("[role=combobox]:enabled", "Keep texts");
    await focusIsOn(page, "Keep texts");
  }

  // Where something has gone, what stands next has the focus.
  {
    const page = await show("words");
    await press(page, ".word button", "Delete");
    await focusIsOn(page, "Cancel");
    await page.press("Tab");
    await page.press("Enter");
    await page.gone("dialog");
    await focusIsOn(page, "Notion");
    await press(page, "button", "Add a word");
    await page.until(() => document.activeElement.matches("input"));
    await page.press("Zenity");
    await page.press("Enter");
    await page.gone(".word-editor");
    await page.until("Zenity");
    await focusIsOn(page, "Notion");
  }
  {
    const page = await show("texts");
    await press(page, ".entry [aria-haspopup=menu]");
    await page.until(() => document.activeElement.matches("[role=menuitem]"));
    await page.press("ArrowUp");
    await page.press("Enter");
    await focusIsOn(page, "Cancel");
    await page.press("Tab");
    await page.press("Enter");
    await page.gone("dialog");
    await page.until(() => document.querySelectorAll(".entry").length === 2);
    await focusIsOn(page, "Text 1 ");

    await press(page, "button", "Draft");
    await page.until(() => document.activeElement.matches("textarea"));
    assert.deepEqual(await walk(page), []);
  }

  // The setup, step by step.
  {
    const core = newCore();
    core.snapshot.onboardingComplete = false;
    core.answers.open_trial_context = () => {
      throw { code: "superseded" };
    };
    const page = await show("setup", core);
    for (let step = 1; step <= 6; step++) {
      await page.find(`li[aria-current]:nth-child(${step})`);
      await page.until(() => !document.querySelector(".setup-step :disabled"));
      assert.deepEqual(await walk(page), [], `step ${step}`);
      await page.run(() => document.querySelector("main").focus());
      await page.press("Enter");
    }
  }
});
console.log("the keyboard leads everywhere");
