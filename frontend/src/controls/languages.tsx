// The languages that people dictate in, as they choose from them.

import type { LucideIcon } from "lucide-react";

import { useText, type Text } from "../texts";
import { DropDown, type Option } from "./drop_down";

declare global {
  interface Window {
    /** That the user prefers for programs, such as "de-DE". */
    __TAMSEL_SYSTEM_LANGUAGES__?: string[];
  }
}

const names = new Map<string, string>();

/** In the words of the interface, or in those of another language, with a capital letter. */
export function languageName(code: string, words = document.documentElement.lang || "en"): string {
  const key = `${words} ${code}`;
  let name = names.get(key);
  if (name === undefined) {
    name = new Intl.DisplayNames([words, "en"], { type: "language" }).of(code) ?? code;
    // Georgian has capitals only for whole words.
    name = name.replace(/^(?!\p{Script=Georgian})\p{Ll}/u, (one) => one.toLocaleUpperCase(words));
    names.set(key, name);
  }
  return name;
}

/** With each one's own name, for whoever can't read the others. */
export function languageOptions(codes: string[]): Option[] {
  return codes
    .map((id) => {
      const title = languageName(id);
      const own = languageName(id, id);
      return own === title ? { id, title } : { id, title, description: own };
    })
    .sort((one, other) => one.title.localeCompare(other.title));
}

interface Properties {
  /** By the speech model; empty: it doesn't say. */
  known: string[];
  /** By the user. */
  spoken: string[];
  /** "auto", or one of them. */
  value: string | undefined;
  disabled?: boolean;
  icon?: LucideIcon;
  kind?: "settings" | "hero" | "tray";
  onChange(code: string): void;
}

/** All that a dictation can be recognised in, those of the user first. */
export function DictationLanguage({ known, spoken, value = "auto", kind, ...rest }: Properties) {
  const t = useText();
  const system = (window.__TAMSEL_SYSTEM_LANGUAGES__ ?? []).map((tag) => tag.split("-")[0]!);
  const own = [...new Set([...spoken, ...system, value])].filter(
    (code) => code !== "auto" && (known.length === 0 || known.includes(code)),
  );
  const others = languageOptions(known.filter((code) => !own.includes(code)));
  if (others[0]) others[0].apart = true;
  const all = [...languageOptions(own), ...others];
  return (
    <DropDown
      {...rest}
      value={value}
      kind={kind}
      label={t("v7.speech")}
      options={known.length === 1 ? all : [{ id: "auto", title: t("v7.language_auto") }, ...all]}
      // The tray's window never gets the keyboard.
      search={kind === "tray" ? undefined : languageSearch(t)}
    />
  );
}

export const languageSearch = (t: Text) => ({
  label: t("v7.searchLanguage"),
  nothing: t("v7.languageMissing"),
});
