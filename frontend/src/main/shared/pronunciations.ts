// What a word may be heard as: the rule for what the user enters.

import type { WordAlias } from "../../bindings";

const MOST = 16;

/** Case, "ё" and white space make no difference. */
const sameForm = (text: string) =>
  text.toLowerCase().replaceAll("ё", "е").replace(/\s+/g, " ").trim();

export interface Pronunciations {
  /** The key of the text that says what is wrong. */
  error?: string;
  /** What to save; missing when there is nothing to change. */
  aliases?: WordAlias[];
  mayAdd: boolean;
}

/** Those that the program proposed stay as they are. */
export function readPronunciations(before: WordAlias[], fields: string[]): Pronunciations {
  const forms = fields.map((field) => field.trim()).filter(Boolean);
  const pending = before.filter(({ confirmed }) => !confirmed);
  const mayAdd = fields.length + pending.length < MOST;
  const isValid = (form: string) =>
    [...form].length <= 64 && /^[\p{L}\p{N} -]*\p{L}[\p{L}\p{N} -]*$/u.test(form);
  if (!forms.every(isValid)) return { error: "consumer.words.invalidPronunciation", mayAdd };
  const all = [...forms, ...pending.map(({ source }) => source)].map(sameForm);
  if (new Set(all).size < all.length)
    return { error: "consumer.words.duplicatePronunciation", mayAdd };

  const context = (form: string) =>
    before.find(({ confirmed, source }) => confirmed && sameForm(source) === sameForm(form))
      ?.context ?? "";
  const aliases = [
    ...forms.map((source) => ({ source, confirmed: true, context: context(source) })),
    ...pending,
  ];
  return { aliases: aliases.length || before.length ? aliases : undefined, mayAdd };
}
