// The texts of the interface, in the language that the user chose. Most keys begin with "v7" or
// "consumer", whatever they are for: so they are called in the tables of all languages.

import i18next from "i18next";
import { useSyncExternalStore } from "react";

import en from "../../locales/en/translation.json";
import ru from "../../locales/ru/translation.json";
import { call, listen, system } from "../core/bridge";
import { languageDirection, matchSupportedLanguage } from "./languages";

const texts = i18next.createInstance();
texts.on("languageChanged", (code) => {
  document.documentElement.lang = code;
  document.documentElement.dir = languageDirection(code);
});
void texts.init({
  lng: "en",
  fallbackLng: "en",
  initImmediate: false,
  interpolation: { escapeValue: false },
  resources: { en: { translation: en }, ru: { translation: ru } },
});

/** Few need another table; what it lacks is shown in English. */
async function loadTable(code: string): Promise<void> {
  if (texts.hasResourceBundle(code, "translation")) return;
  const table = await import(`../../locales/${code}/translation.json`);
  texts.addResourceBundle(code, "translation", table.default);
}

/** Follows the setting, or the system where the user chose no language. */
export function followLanguage(): void {
  listen("settings-changed", (change) => {
    if (change.setting === "app_language") void syncLanguageFromSettings();
  });
  void syncLanguageFromSettings();
}

async function syncLanguageFromSettings(): Promise<void> {
  const chosen = await call("get_app_settings", {}).then(
    ({ app_language }) => app_language,
    () => undefined,
  );
  await showLanguage(chosen);
}

let wanted = "en";

/** Where the user chose none the core tells the nearer of its own two, such as "en-US". */
export async function showLanguage(told: string | undefined): Promise<void> {
  const code = matchSupportedLanguage(told === "en" || told === "ru" ? told : system.locale);
  if (!code) return;
  wanted = code;
  await loadTable(code);
  // The user may have chosen another one meanwhile.
  if (wanted === code && code !== texts.language) await texts.changeLanguage(code);
}

export type Text = typeof texts.t;

function subscribe(changed: () => void) {
  texts.on("languageChanged", changed);
  return () => texts.off("languageChanged", changed);
}

/** Gives texts by their key and draws the component again when the language changes. */
export function useText(): Text {
  useSyncExternalStore(subscribe, () => texts.language);
  return texts.t;
}
