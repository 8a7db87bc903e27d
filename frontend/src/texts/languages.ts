// The languages that the interface can speak. A row takes part once there is a table for it.

import en from "../../locales/en/translation.json";
import ru from "../../locales/ru/translation.json";

export const tables = { en, ru };

interface Language {
  code: string;
  name: string;
  nativeName: string;
  rightToLeft?: boolean;
}

/** In the order in which lists show them. */
export const LANGUAGES: Language[] = [
  { code: "en", name: "English", nativeName: "English" },
  { code: "zh", name: "Simplified Chinese", nativeName: "简体中文" },
  { code: "zh-TW", name: "Traditional Chinese", nativeName: "繁體中文" },
  { code: "es", name: "Spanish", nativeName: "Español" },
  { code: "fr", name: "French", nativeName: "Français" },
  { code: "de", name: "German", nativeName: "Deutsch" },
  { code: "ja", name: "Japanese", nativeName: "日本語" },
  { code: "ko", name: "Korean", nativeName: "한국어" },
  { code: "vi", name: "Vietnamese", nativeName: "Tiếng Việt" },
  { code: "pl", name: "Polish", nativeName: "Polski" },
  { code: "it", name: "Italian", nativeName: "Italiano" },
  { code: "ru", name: "Russian", nativeName: "Русский" },
  { code: "uk", name: "Ukrainian", nativeName: "Українська" },
  { code: "pt", name: "Portuguese", nativeName: "Português" },
  { code: "cs", name: "Czech", nativeName: "Čeština" },
  { code: "tr", name: "Turkish", nativeName: "Türkçe" },
  { code: "ar", name: "Arabic", nativeName: "العربية", rightToLeft: true },
  { code: "he", name: "Hebrew", nativeName: "עברית", rightToLeft: true },
  { code: "sv", name: "Swedish", nativeName: "Svenska" },
  { code: "bg", name: "Bulgarian", nativeName: "Български" },
  { code: "nl", name: "Dutch", nativeName: "Nederlands" },
  { code: "ne", name: "Nepali", nativeName: "नेपाली" },
  { code: "hi", name: "Hindi", nativeName: "हिन्दी" },
  { code: "da", name: "Danish", nativeName: "Dansk" },
  { code: "ca", name: "Catalan", nativeName: "Català" },
  { code: "id", name: "Indonesian", nativeName: "Bahasa Indonesia" },
  { code: "th", name: "Thai", nativeName: "ไทย" },
  { code: "hu", name: "Hungarian", nativeName: "Magyar" },
  { code: "hy", name: "Armenian", nativeName: "Հայերեն" },
];

export const supportedLanguages = LANGUAGES.filter(({ code }) => code in tables);

/** The supported language for a setting or a system locale, such as "pt_BR" or "ru_RU.UTF-8". */
export function matchSupportedLanguage(
  locale: string | null | undefined,
  supported: readonly { code: string }[] = supportedLanguages,
): string | null {
  if (!locale) return null;
  const text = locale.replace(/[.@].*$/, "").toLowerCase().replaceAll("_", "-");
  const parts = text.split("-");
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const find = (code: string) =>
    supported.find((language) => language.code.toLowerCase() === code)?.code ?? null;

  let base = parts[0] ?? "";
  if (base === "zh" && (has("hant") || (has("tw", "hk", "mo") && !has("hans")))) base = "zh-tw";
  if (base === "yue") base = has("hans") ? "zh" : "zh-tw";
  return find(text) ?? find(base);
}

export function languageDirection(code: string): "rtl" | "ltr" {
  const base = code.toLowerCase().split("-")[0];
  return LANGUAGES.some((row) => row.code === base && row.rightToLeft) ? "rtl" : "ltr";
}
