// Every text that the pages use exists in each language, and none lies about unused.

import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";

import { matchSupportedLanguage } from "../../frontend/src/texts/languages";

const SOURCES = process.env["SOURCES"]!;
const LOCALES = join(SOURCES, "../locales");

function flatten(table: object, path = ""): Record<string, string> {
  return Object.fromEntries(
    Object.entries(table).flatMap(([key, value]) =>
      typeof value === "string"
        ? [[path + key, value]]
        : Object.entries(flatten(value as object, `${path}${key}.`)),
    ),
  );
}
const placeholders = (text: string) => (text.match(/\{\{\w+\}\}|<\/?\w*>/g) ?? []).sort().join();

const read = (language: string) =>
  flatten(JSON.parse(readFileSync(join(LOCALES, language, "translation.json"), "utf8")) as object);
const english = read("en");
const code = ["", "../../src/program", "../../src/windows"] // GTK shows some, too
  .map((folder) => join(SOURCES, folder))
  .flatMap((folder) =>
    readdirSync(folder, { recursive: true })
      .filter((name) => /\.(tsx?|cpp)$/.test(String(name)))
      .map((name) => readFileSync(join(folder, String(name)), "utf8")),
  )
  .join("\n");
const named = [...code.matchAll(/["`]((?:consumer|v7|errors|settings|consent)\.[\w.]+)["`]/g)].map(
  (m) => m[1]!,
);
// Such as `consumer.capture.${phase}`: any key that begins like this may be meant.
const begun = [...code.matchAll(/`((?:consumer|v7|errors|settings|consent)\.[\w.]*)\$\{/g)].map(
  (m) => m[1]!,
);

test("used texts exist", () => {
  assert.deepEqual(
    named.filter((key) => !(key in english) && !(`${key}_other` in english)),
    [],
  );
  assert.deepEqual(
    begun.filter((start) => !Object.keys(english).some((key) => key.startsWith(start))),
    [],
  );
});
test("existing texts are used", () => {
  const used = (key: string) =>
    named.includes(key.replace(PLURAL, "")) || begun.some((start) => key.startsWith(start));
  assert.deepEqual(
    Object.keys(english).filter((key) => !used(key)),
    [],
  );
});
const PLURAL = /_(zero|one|two|few|many|other)$/;
/** The English keys, with the plural forms of another language. */
const keysFor = (language: string) =>
  Object.keys(english)
    .filter((key) => !PLURAL.test(key) || key.endsWith("_other"))
    .flatMap((key) =>
      PLURAL.test(key)
        ? new Intl.PluralRules(language)
            .resolvedOptions()
            .pluralCategories.map((form) => key.replace(PLURAL, `_${form}`))
        : [key],
    );
for (const language of readdirSync(LOCALES))
  test(`the table "${language}" has its keys and their placeholders`, () => {
    assert.equal(matchSupportedLanguage(language), language);
    const texts = read(language);
    // Nobody agrees to a translation of ours.
    const hasConsents = language === "en" || language === "ru";
    const keys = keysFor(language).filter((key) => hasConsents || !key.startsWith("consent."));
    assert.deepEqual(Object.keys(texts).sort(), keys.sort());
    for (const [key, text] of Object.entries(texts))
      assert.equal(
        placeholders(text),
        placeholders(english[key] ?? english[key.replace(PLURAL, "_other")]!),
        key,
      );
  });
