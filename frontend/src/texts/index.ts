// The texts of the interface, in the language that the user chose.

import i18next from "i18next";
import { useSyncExternalStore } from "react";

import { call, listen, system } from "../core/bridge";
import { languageDirection, matchSupportedLanguage, tables } from "./languages";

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
  resources: Object.fromEntries(
    Object.entries(tables).map(([code, translation]) => [code, { translation }]),
  ),
});

/** Follows the setting, or the system when the setting is empty or can't be read. */
export function followLanguage(): void {
  listen("settings-changed", (change) => {
    if (change.setting === "app_language") void syncLanguageFromSettings();
  });
  void syncLanguageFromSettings();
}

async function syncLanguageFromSettings(): Promise<void> {
  const setting = await call("get_app_settings", {}).then(
    (settings) => settings.app_language ?? "",
    () => "",
  );
  await showLanguage(setting || system.locale);
}

export async function showLanguage(locale: string): Promise<void> {
  const code = matchSupportedLanguage(locale);
  if (code && code !== texts.language) await texts.changeLanguage(code);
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
