// Every text that the pages use exists in each language, and none lies about unused.

import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";

import { tables } from "../../frontend/src/texts/languages";

const SOURCES = process.env["SOURCES"]!;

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

const english = flatten(tables.en);
const code = readdirSync(SOURCES, { recursive: true })
  .filter((name) => /\.tsx?$/.test(String(name)))
  .map((name) => readFileSync(join(SOURCES, String(name)), "utf8"))
  .join("\n");
const named = [...code.matchAll(/["`]((?:consumer|v7|errors|settings)\.[\w.]+)["`]/g)].map((m) => m[1]!);
// Such as `consumer.capture.${phase}`: any key that begins like this may be meant.
const begun = [...code.matchAll(/`((?:consumer|v7|errors|settings)\.[\w.]*)\$\{/g)].map((m) => m[1]!);

test("used texts exist", () => {
  assert.deepEqual(named.filter((key) => !(key in english)), []);
  assert.deepEqual(begun.filter((start) => !Object.keys(english).some((key) => key.startsWith(start))), []);
});
test("existing texts are used", () => {
  const used = (key: string) => named.includes(key) || begun.some((start) => key.startsWith(start));
  assert.deepEqual(Object.keys(english).filter((key) => !used(key)), []);
});
for (const [language, table] of Object.entries(tables))
  test(`the table "${language}" has the same keys and placeholders`, () => {
    const texts = flatten(table);
    assert.deepEqual(Object.keys(texts).sort(), Object.keys(english).sort());
    for (const [key, text] of Object.entries(texts))
      assert.equal(placeholders(text), placeholders(english[key]!), key);
  });
