// The settings against a scripted core: node settings.mjs DIST
import assert from "node:assert/strict";

import { browse, Core, misfits, sample } from "./scripted_browser.mjs";

const snapshot = await sample();

const TEST = { id: "0b6f2f5e-52b5-4a0c-9a55-2c1f1f1f0c01", generation: "1" };

/** Keeps what it is told, as the real one does. */
function newCore(settings = {}) {
  const core = new Core();
  core.snapshot = { ...structuredClone(snapshot), capture: null };
  Object.assign(core.settings, { selected_language: "auto" }, settings);
  const change = (name, value) => {
    core.snapshot = {
      ...core.snapshot,
      revision: String(Number(core.snapshot.revision) + 1),
      [name]: {
        ...core.snapshot[name],
        ...value,
        revision: String(Number(core.snapshot[name].revision) + 1),
      },
    };
    return core.snapshot[name];
  };
  let mouse = null;
  Object.assign(core.answers, {
    get_dictation_mouse: () => mouse,
    set_dictation_mouse: ({ button }) => (mouse = button),
    product_settings_patch: ({ patch }) => change("settings", patch),
    set_without_saving: ({ enabled }) => void change("historyPolicy", { withoutSaving: enabled }),
    set_history_policy: ({ enabled, retention }) =>
      change("historyPolicy", { enabled, retentionDays: retention }),
    change_selected_language_setting: ({ language }) =>
      void (core.settings.selected_language = language),
    change_spoken_languages_setting: ({ languages }) =>
      void (core.settings.spoken_languages = languages),
    change_app_language_setting: ({ language }) =>
      void (core.settings.app_language = language || "en-US"),
    change_theme_setting: ({ theme }) => void (core.settings.theme = theme),
    start_microphone_test: { token: TEST, revision: "1" },
    stop_microphone_test: null,
    set_selected_microphone: ({ deviceName }) =>
      void (core.settings.selected_microphone = deviceName),
    change_recording_cue_setting: ({ atEnd, enabled }) =>
      void (core.settings[atEnd ? "audio_feedback_end" : "audio_feedback"] = enabled),
  });
  return core;
}
const refuse = () => {
  throw "settings_storage";
};

await browse(process.argv[2], async (open) => {
  const choose = async (page, label, option) => {
    await page.click("[role=combobox]", label);
    await page.click(".dd-pop:popover-open [role=option]", option);
  };
  const shows = (page, label, id) =>
    page.until(
      (label, id) =>
        document.querySelector(`[role=combobox][aria-label="${label}"]:enabled`)?.dataset.value ===
        id,
      label,
      id,
    );
  const pressed = (page, name) =>
    page.until(
      (name) =>
        [...document.querySelectorAll("[aria-pressed=true]:enabled")].some(
          (one) => one.title === name || one.innerText === name,
        ),
      name,
    );

  for (const app_language of ["en", "ru"])
    for (const theme of ["light", "dark"])
      for (const width of [1220, 900, 700, 360]) {
        const page = await open("/index.html#settings", newCore({ app_language, theme }), {
          width,
          height: 824,
        });
        await page.until((language) => document.documentElement.lang === language, app_language);
        for (const tab of ["general", "text", "mic", "view", "data"]) {
          await page.run((tab) => (location.hash = `settings/${tab}`), tab);
          await page.until((tab) => document.querySelector(".settings")?.dataset.tab === tab, tab);
          await page.look(`settings-${tab}-${app_language}-${theme}-${width}`);
          assert.deepEqual(await misfits(page), [], `${tab} ${app_language} ${width}`);
        }
        assert.deepEqual(await page.errors(), []);
      }

  const core = newCore();
  const page = await open("/index.html#settings", core, { width: 1220, height: 824 });
  // Among a hundred languages one finds one's own by its name in any of them.
  const offered = () =>
    page.run(() =>
      [...document.querySelectorAll(".dd-pop:popover-open [role=option]")].map(
        ({ dataset }) => dataset.value,
      ),
    );
  await page.click("[role=combobox]", "Dictation language");
  await page.until(() => document.activeElement.ariaLabel === "Search languages");
  assert.deepEqual((await offered()).slice(0, 4), ["auto", "en", "ru", "af"]);
  assert.equal((await offered()).length, 100);
  await page.look("settings-languages");
  assert.deepEqual(await misfits(page), []);
  await page.press("русск");
  assert.deepEqual(await offered(), ["ru"]);
  await page.press("Enter");
  await shows(page, "Dictation language", "ru");
  await page.gone(".chips");

  // What "Auto-detect" chooses from.
  await choose(page, "Dictation language", "Auto-detect");
  await page.click("[role=combobox]", "Add another");
  await page.press("español");
  await page.press("Enter");
  await page.until(() => document.querySelectorAll(".chips > li").length === 4);
  await page.click("button", "Remove Russian");
  await page.until(() => document.querySelectorAll(".chips > li").length === 3);
  await page.look("settings-spoken");
  assert.deepEqual(core.settings.spoken_languages, ["en", "es"]);
  await page.click("button", "Remove English");
  await page.find("button:disabled", "Remove Spanish");
  await choose(page, "App language", "Same as the system");
  await shows(page, "App language", "system");
  assert.deepEqual(core.named("change_app_language_setting"), [{ language: "" }]);
  await page.click("button", "Dark");
  await pressed(page, "Dark");

  core.answers.change_autostart_setting = ({ enabled }) =>
    void (core.settings.autostart_enabled = enabled);
  await page.click("[role=switch]", "Start at login");
  await page.find("[role=switch][aria-checked=true]", "Start at login");

  // What isn't saved stays as it was, and the page says so.
  core.answers.change_selected_language_setting = refuse;
  await page.click("[role=combobox]", "Dictation language");
  await page.click(".dd-pop:popover-open [data-value=en]");
  await page.until("Could not save the setting");
  await shows(page, "Dictation language", "auto");

  // Another dictation key: one of the usual ones, or any that is pressed.
  const binding = { id: "transcribe", name: "", description: "", default_binding: "ctrl_left" };
  core.answers.start_tamsel_keys_recording = core.answers.stop_tamsel_keys_recording = null;
  core.answers.change_binding = ({ binding: key }) => {
    const taken = key === "ctrl_left+f8";
    if (!taken) core.settings.bindings = { transcribe: { ...binding, current_binding: key } };
    return taken
      ? {
          success: false,
          binding: null,
          error: "Failed to register shortcut: shortcut_conflict replacement=F13",
          reason: "conflict",
          replacement: "F13",
        }
      : {
          success: true,
          binding: core.settings.bindings.transcribe,
          error: null,
          reason: null,
          replacement: null,
        };
  };
  await page.click("button", "Right Alt");
  await pressed(page, "Right Alt");
  await page.click("button", "Custom key");
  await page.find("dialog");
  await page.until(() => document.activeElement.className === "key-field");
  const keys = (modifiers, key, is_key_down, hotkey_string) =>
    page.send("tamsel-keys-event", { modifiers, key, is_key_down, hotkey_string });
  assert.deepEqual(await core.called("start_tamsel_keys_recording"), [{ bindingId: "transcribe" }]);
  await keys(["shift"], null, true, "shift_right");
  await page.until("Right Shift");
  await keys([], null, false, "");
  await page.until("Key detected");
  await keys([], "tab", true, "tab");
  await keys([], "tab", false, "tab");
  await page.until("Right Shift");
  await keys(["ctrl"], null, true, "ctrl_left");
  await keys(["ctrl"], "f8", true, "ctrl_left+f8");
  await keys(["ctrl"], "f8", false, "ctrl_left+f8");
  await keys([], null, false, "");
  await page.until("Left Ctrl + F8");
  await page.click("dialog button", "Assign");
  await page.until("This shortcut is already in use");
  await page.look("settings-key-conflict");
  assert.deepEqual(await misfits(page), []);
  assert.equal(core.named("stop_tamsel_keys_recording").length, 1);
  await page.click("dialog button", "Use F13");
  await page.click("dialog button", "Assign");
  await page.gone("dialog");
  await pressed(page, "F13");
  assert.deepEqual(
    core.named("change_binding").map(({ binding }) => binding),
    ["alt_right", "ctrl_left+f8", "f13"],
  );

  // One that can't be had for another reason isn't called taken.
  const { change_binding } = core.answers;
  core.answers.change_binding = refuse;
  await page.click("button", "Right Alt");
  await page.until("Could not set the shortcut");
  core.answers.change_binding = change_binding;

  // The same with a button of the mouse.
  core.answers.capture_dictation_mouse = "back";
  core.answers.cancel_dictation_mouse_capture = null;
  await page.click("button", "Custom button");
  await page.until("Button detected");
  assert.deepEqual(await misfits(page), []);
  await page.click("dialog button", "Assign");
  await page.until("This button will no longer go back");
  await pressed(page, "Back side button");
  assert.deepEqual(
    await core.called("cancel_dictation_mouse_capture"),
    core.named("capture_dictation_mouse"),
  );

  await page.click("button", "Text");
  await page.click("[role=switch]", "Skip the final period in short messages");
  await page.until("I’ll be there in five minutes.”");
  await page.click("button.card:not([aria-pressed=true])");
  await page.until(() =>
    document.querySelector(".card[aria-pressed=true]").innerText.startsWith("My voice"),
  );

  await page.click("button", "Microphone & sound");
  await shows(page, "Input device", "default");
  await choose(page, "Input device", "USB Mic");
  await shows(page, "Input device", "USB Mic");
  await page.click("button", "Check");
  await core.called("start_microphone_test");
  await page.send("microphone-test-state", {
    state: "ready",
    token: TEST,
    revision: "2",
    level: 0.01,
  });
  await page.send("microphone-test-level", { token: TEST, revision: "3", level: 0.316 });
  await page.until(() => document.querySelectorAll(".level > [data-lit=true]").length === 32);
  await page.look("settings-level");
  await page.click("button", "End check");
  assert.deepEqual(await core.called("stop_microphone_test"), [{ token: TEST }]);
  await page.send("microphone-test-state", { state: "idle", token: null, revision: "4", level: 0 });
  await page.find("button", "Check");
  core.answers.start_microphone_test = () => {
    throw "Device";
  };
  await page.click("button", "Check");
  await page.until("Check the microphone connection");
  await page.find("button", "System settings");

  core.answers.set_selected_microphone = () => {
    throw "Busy";
  };
  await choose(page, "Input device", "System default");
  await page.until("Check the microphone connection");
  await shows(page, "Input device", "USB Mic");
  await page.click("[role=switch]", "Sound at the end of recording");
  await page.find("[role=switch][aria-checked=true]", "Sound at the end of recording");
  await page.find("[role=switch][aria-checked=false]", "Sound at the start of recording");
  core.settings.selected_microphone = "Headset";
  await page.send("settings-changed", { setting: "selected_microphone", value: "Headset" });
  await page.until("Headset (unavailable)");

  await page.click("button", "Appearance");
  await page.click("button", "Classic");
  await pressed(page, "Classic");
  await page.click("button", "Top right");
  await pressed(page, "Top right");
  await page.look("settings-classic");
  assert.deepEqual(core.named("product_settings_patch"), [
    { patch: { omitShortPeriod: false }, expectedRevision: "0" },
    { patch: { textStyle: "your_voice" }, expectedRevision: "1" },
    { patch: { indicator: "classic" }, expectedRevision: "2" },
    { patch: { indicatorPosition: "top-right" }, expectedRevision: "3" },
  ]);

  // In the gallery a dictation can be played through.
  await page.click("button", "All states");
  await page.look("gallery-classic");
  assert.deepEqual(await misfits(page), []);
  await page.click("dialog button", "Minimal");
  await page.look("gallery-minimal");
  assert.deepEqual(await misfits(page), []);
  await page.click("dialog button", "Stop dictation");
  await page.find("dialog button", "Repeat");
  await page.until(() => document.querySelectorAll("figure[data-state=done]").length === 2);
  await page.click("dialog button", "Repeat");
  await page.find("figure[data-state=locked]");
  await page.press("Escape");
  await page.gone("dialog");
  await pressed(page, "Classic");

  core.answers.product_settings_patch = refuse;
  await page.click("button", "Center");
  await page.until("Could not save the setting");
  await pressed(page, "Top right");

  await page.click("button", "Data & privacy");
  await shows(page, "Keep texts", "0");
  await choose(page, "Keep texts", "7 days");
  await shows(page, "Keep texts", "7");
  await choose(page, "Keep texts", "Until manually deleted");
  await shows(page, "Keep texts", "unlimited");
  await choose(page, "Keep texts", "Don’t store");
  await shows(page, "Keep texts", "0");
  assert.deepEqual(core.named("set_history_policy"), [
    { enabled: true, retention: 7 },
    { enabled: true, retention: null },
    { enabled: false, retention: null },
  ]);
  core.answers.set_history_audio = null;
  await choose(page, "Keep recordings", "30 days");
  assert.deepEqual(await core.called("set_history_audio"), [{ days: 30 }]);
  await page.click("[role=switch]", "Without saving");
  await page.find("[role=switch][aria-checked=true]", "Without saving");
  await page.find("[role=combobox]:disabled", "Keep texts");
  core.answers.set_without_saving = refuse;
  await page.click("[role=switch]", "Without saving");
  await page.until("Couldn’t complete this action");
  await page.find("[role=switch][aria-checked=true]", "Without saving");

  // Saving all texts says how it went, unless the user wanted no file.
  for (const [answer, told] of [
    [0, "File saved"],
    [2, "Damaged texts that had to be left out: 2"],
    [null, undefined],
  ]) {
    core.answers.export_history = answer;
    await page.click("button", "Export, TXT");
    if (told) await page.until(told);
    else await page.gone(".row > [role=status]");
  }

  core.answers.clear_history = refuse;
  await page.click("button", "Delete");
  await page.look("settings-clear");
  await page.click("dialog button", "Delete");
  await page.until(() => document.querySelector("dialog [role=alert]"));
  core.answers.clear_history = null;
  await page.click("dialog button", "Delete");
  await page.gone("dialog");
  assert.equal(core.named("clear_history").length, 2);

  // A number of days that isn't offered is shown as it is.
  core.snapshot.historyPolicy = { revision: "90", enabled: true, retentionDays: 14 };
  core.snapshot.revision = "90";
  await page.send("product-state", core.snapshot);
  await page.until("14 d");
  assert.deepEqual(await page.errors(), []);
});
console.log("the settings passed");
