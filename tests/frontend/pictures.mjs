// Pictures of all that people see, light and dark, to look at after a change of the pages:
//   tests/support/desktop.py --size 1300x1000 -- node tests/frontend/pictures.mjs DIST FOLDER [LANGUAGE...]
// DIST: build/release/frontend/dist. Four languages without any named. What looks wrong by itself is told, too.
import { mkdir } from "node:fs/promises";

import {
  fileEntry,
  id,
  newCore as historyCore,
  snapshot as sampleSnapshot,
} from "./history_core.mjs";
import { browse, idle, misfits, NO_UPDATES } from "./scripted_browser.mjs";

const [dist, folder, ...named] = process.argv.slice(2);
const LANGUAGES = named.length > 0 ? named : ["en", "ru", "de", "ar"];
const MAIN = { width: 1220, height: 824 };
const SETUP = { width: 736, height: 638 };
const TRAY = { width: 380, height: 550 };
const INDICATOR = { width: 280, height: 112 };
const pause = (time) => new Promise((later) => setTimeout(later, time));

const TEXTS = {
  en: [
    "I’ve moved the meeting with Katya to 3:30. The minutes come tomorrow.",
    "Thank you for the quick answer! I’ll look at it tonight and write again in the morning.",
    "Buy milk, eggs and two loaves of bread.",
  ],
  ru: [
    "Я перенёс встречу с Катей на 15:30. Протокол пришлю завтра.",
    "Спасибо за быстрый ответ! Вечером посмотрю и утром напишу ещё раз.",
    "Купить молоко, яйца и две буханки хлеба.",
  ],
  de: [
    "Ich habe das Treffen mit Katja auf 15:30 Uhr verschoben. Das Protokoll kommt morgen.",
    "Danke für die schnelle Antwort! Ich sehe es mir heute Abend an und schreibe morgen früh wieder.",
    "Milch, Eier und zwei Brote kaufen.",
  ],
  ar: [
    "نقلت الاجتماع مع كاتيا إلى الساعة 3:30. سيصل المحضر غدًا.",
    "شكرًا على الرد السريع! سأنظر في الأمر الليلة وأكتب صباحًا.",
    "شراء الحليب والبيض ورغيفين من الخبز.",
  ],
};
const word = (number, rule, more = {}) => ({
  id: id(number),
  revision: "1",
  enabled: true,
  learned: false,
  rule,
  ...more,
});
const heard = (source, confirmed) => ({ source, confirmed, context: "" });
const RULES = [
  word(1, { kind: "hint", text: "Kubernetes" }, { aliases: [heard("kuber netties", false)] }),
  word(2, { kind: "hint", text: "Notion" }, { aliases: [heard("no shun", true)] }),
  word(3, { kind: "hint", text: "Quillvox" }, { learned: true }),
  word(4, { kind: "hint", text: "Siobhan" }, { enabled: false }),
  word(5, { kind: "replace", source: "open a i", replacement: "OpenAI" }),
  word(6, { kind: "phrase", source: "my signature", replacement: "Kind regards\nAnna" }),
];
/** That of somebody who has used the program for some days. */
function usedCore(app_language, theme, count = 9) {
  const core = historyCore(count, { app_language, theme, selected_language: "auto" }, 4);
  core.locale = app_language;
  core.rows.forEach((row, index) => {
    const text = (TEXTS[app_language] ?? TEXTS.en)[index % 3];
    Object.assign(row, { preview: text, durationMs: 6400, wordCount: text.split(" ").length });
    core.texts.set(row.id, { revision: 1, original: `um ${text.toLowerCase()}`, ready: text });
  });
  const now = core.snapshot;
  Object.assign(now, { capture: idle(12), pendingReplay: null });
  Object.assign(now.preparation, { phase: "ready" });
  Object.assign(now.microphoneTest, { state: "idle", token: null, level: 0 });
  Object.assign(now.historyPolicy, { enabled: true, retentionDays: 7 });
  Object.assign(now.shortcuts, { copyLast: "available", repeatLast: "available" });
  now.shortcuts.record.bindingLabel = "Left Ctrl";
  Object.assign(core.answers, {
    list_rules: { entries: RULES, nextCursor: null },
    get_dictation_mouse: null,
    get_history_entries: { entries: [], has_more: false },
    start_tamsel_keys_recording: null,
    stop_tamsel_keys_recording: null,
    start_microphone_test: { token: { id: id(1), generation: "1" }, revision: "1" },
    stop_microphone_test: null,
    open_trial_context: id(2),
    close_trial_context: null,
    trial_host_epoch: "1",
    trial_host_layout: null,
    confirm_ordinary_paste: false,
    ordinary_result_copied: false,
    user_is_in_terminal: false,
  });
  return core;
}

/** Name, address, what must be there, and what is pressed before the picture. */
const VIEWS = [
  ["texts", "texts", ".entry"],
  ["statistics", "texts", ".statistics", ".statistics button"],
  ["choosing", "texts", ".entry", ".history-tools > .iconbtn", ".entry button"],
  ["dictation", `texts/${id(2)}`, "dialog .player"],
  ["changes", `texts/${id(2)}`, "dialog .player", ".versions > .btn"],
  ["more", `texts/${id(2)}`, "dialog .player", "dialog .buttons > .iconbtn"],
  ["draft", "texts", ".entry", ".draft-button"],
  ["words", "words", ".word"],
  ["words-new", "words", ".word", ".words-bar .primary"],
  ["words-replacements", "words", ".word", ".choice button:nth-child(2)"],
  ["words-phrases", "words", ".word", ".choice button:nth-child(3)"],
  ["settings-general", "settings/general", "[role=switch]:enabled"],
  ["settings-key", "settings/general", "[role=switch]:enabled", "#dictation-key :last-child"],
  ["settings-text", "settings/text", "[role=switch]:enabled"],
  ["settings-mic", "settings/mic", "[role=switch]:enabled"],
  ["settings-view", "settings/view", ".places"],
  ["settings-data", "settings/data", "[role=combobox]:enabled"],
  ["help", "help", "summary"],
];

/** Everything that can stand on the first page of somebody who just began, and has had bad luck. */
function troubledCore(...choices) {
  const core = usedCore(...choices, 0);
  core.snapshot.recoveries = structuredClone(sampleSnapshot.recoveries);
  core.snapshot.preparation = {
    ...core.snapshot.preparation,
    phase: "downloading",
    totalBytes: "101000000",
    requiredDownloadBytes: "101000000",
    downloadedBytes: "42000000",
  };
  const entries = [fileEntry(3, "interview.m4a"), fileEntry(1, "lecture.mp4", "It began.")];
  core.answers.get_history_entries = { entries, has_more: false };
  return core;
}

const live = (revision, phase, more = {}) => ({
  ...sampleSnapshot.capture,
  revision: String(revision),
  phase,
  style: "Hold",
  canFinish: false,
  elapsedMs: "5000",
  ...more,
});
const feedback = (revision, indicatorFeedback) => ({ ...idle(revision), indicatorFeedback });
const INDICATOR_STATES = {
  opening: live(2, "opening"),
  quiet: live(3, "quiet"),
  speech: live(4, "speech"),
  locked: live(5, "speech", { style: "HandsFree", canFinish: true }),
  magic: live(6, "processing"),
  silent: feedback(7, "silent"),
  cancelled: feedback(8, "cancelled"),
  mic: feedback(9, "mic"),
  loading: feedback(10, "loading"),
  network: feedback(11, "network"),
  retained: live(12, "retained", { token: { id: id(7), generation: "9" } }),
};

const TRAY_STATES = {
  ready: {},
  recording: { job: id(1), phase: "speech" },
  working: { job: id(1), phase: "processing" },
  "no-setup": { onboarding: false, hasLast: false },
};

await mkdir(folder, { recursive: true });
process.env.QUILLVOX_SCREENSHOTS = folder;
await browse(dist, async (open) => {
  for (const language of LANGUAGES)
    for (const theme of ["light", "dark"]) {
      const show = async (path, core, size) => {
        const page = await open(path, core, size);
        await page.until((language) => document.documentElement.lang === language, language);
        return page;
      };
      const look = async (page, view) => {
        await pause(200);
        await page.look(`${language}-${theme}-${view}`);
        for (const wrong of [...(await misfits(page)), ...(await page.errors())])
          console.log(`${language}-${theme}-${view}: ${wrong}`);
      };

      for (const [view, address, part, ...pressed] of VIEWS) {
        const page = await show(`/index.html#${address}`, usedCore(language, theme), MAIN);
        await page.find(part);
        for (const selector of pressed) await page.click(selector);
        await look(page, view);
      }
      await look(await show("/index.html", usedCore(language, theme, 0), MAIN), "empty");
      await look(await show("/index.html", troubledCore(language, theme), MAIN), "troubles");

      const updated = usedCore(language, theme);
      const notes = ["Dictates into more programs", "Starts faster"];
      updated.answers.desktop_update = { ...NO_UPDATES, phase: "ready", version: "1.1", notes };
      const offered = await show("/index.html#help", updated, MAIN);
      await offered.click("nav button");
      await look(offered, "update");

      const beginner = usedCore(language, theme, 0);
      beginner.snapshot.onboardingComplete = false;
      const setup = await show("/index.html", beginner, SETUP);
      for (let step = 1; step <= 6; step++) {
        if (step > 1) await setup.click("footer .primary:enabled");
        await setup.find(`li[aria-current]:nth-child(${step})`);
        await setup.until(() => !document.querySelector(".setup-step :disabled"));
        await look(setup, `setup-${step}`);
      }

      for (const indicator of ["minimal", "classic"]) {
        const core = usedCore(language, theme);
        Object.assign(core.snapshot, { capture: idle(1) });
        Object.assign(core.snapshot.domainRevisions, { capture: "1" });
        Object.assign(core.snapshot.settings, { indicator });
        const page = await show("/src/indicator/index.html", core, INDICATOR);
        for (const [state, view] of Object.entries(INDICATOR_STATES)) {
          await page.send("capture-state", view);
          await look(page, `${indicator}-${state}`);
        }
      }

      for (const [state, values] of Object.entries(TRAY_STATES)) {
        const core = usedCore(language, theme);
        core.answers.tray_snapshot = {
          session: "1",
          locale: language,
          theme,
          language: "auto",
          spoken: ["en", "ru"],
          key: "ctrl_left",
          mouse: null,
          onboarding: true,
          withoutSaving: false,
          job: null,
          phase: "idle",
          hasLast: true,
          preparation: core.snapshot.preparation,
          ...values,
        };
        await look(await show("/src/tray/index.html", core, TRAY), `tray-${state}`);
      }
    }
});
