// The languages that the interface can speak: each has its table in `locales`.

const LANGUAGES =
  "en zh zh-TW es fr de ja ko vi pl it ru uk pt cs tr ar he sv bg nl ne hi da ca id th hu hy".split(
    " ",
  );
const RIGHT_TO_LEFT = ["ar", "he"];

/** The supported language for a setting or a system locale, such as "pt_BR" or "ru_RU.UTF-8". */
export function matchSupportedLanguage(locale: string | null | undefined): string | null {
  if (!locale) return null;
  const text = locale
    .replace(/[.@].*$/, "")
    .toLowerCase()
    .replaceAll("_", "-");
  const parts = text.split("-");
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const find = (code: string) => LANGUAGES.find((known) => known.toLowerCase() === code) ?? null;

  let base = parts[0] ?? "";
  if (base === "zh" && (has("hant") || (has("tw", "hk", "mo") && !has("hans")))) base = "zh-tw";
  if (base === "yue") base = has("hans") ? "zh" : "zh-tw";
  return find(text) ?? find(base);
}

export function languageDirection(code: string): "rtl" | "ltr" {
  return RIGHT_TO_LEFT.includes(code.toLowerCase().split("-")[0]!) ? "rtl" : "ltr";
}
