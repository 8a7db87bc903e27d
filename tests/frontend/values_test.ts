import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";

import { newer, revision } from "../../frontend/src/core/revision";
import { results } from "../../frontend/src/core/state";
import {
  exactTime,
  isBlink,
  savedTime,
  wholeSeconds,
} from "../../frontend/src/main/dictations/audio_time";
import { compare } from "../../frontend/src/main/dictations/dictation/changes";
import { ContourAnimator } from "../../frontend/src/controls/contour";
import { languageDirection, matchSupportedLanguage } from "../../frontend/src/texts/languages";

test("revisions are whole numbers of 64 bits", () => {
  for (const text of ["0", "18446744073709551615"])
    assert.ok(revision.safeParse(text).success, text);
  for (const text of ["00", "-1", "1.0", "", "18446744073709551616"])
    assert.ok(!revision.safeParse(text).success, text);
  assert.ok(newer("18446744073709551615", "18446744073709551614"));
});

test("locales find their language", () => {
  const rows: [string, string | null][] = [
    ["pt_BR", "pt"],
    ["ru_RU.UTF-8", "ru"],
    ["ZH-tw", "zh-TW"],
    ["zh-Hant", "zh-TW"],
    ["zh_HK", "zh-TW"],
    ["zh-Hans-HK", "zh"],
    ["yue", "zh-TW"],
    ["nb-NO", null],
    ["C.UTF-8", null],
    ["", null],
  ];
  for (const [locale, code] of rows) assert.equal(matchSupportedLanguage(locale), code, locale);
  assert.equal(languageDirection("he-IL"), "rtl");
});

test("places in a recording are told as times", () => {
  const rows: [samples: string, short: string, exact: string][] = [
    ["0", "0:00", "0:00"],
    ["1", "< 0:01", "0:00,0000625"],
    ["15999", "< 0:01", "0:00,9999375"],
    ["1200000", "1:15", "1:15"],
    ["1208000", "1:15", "1:15,5"],
  ];
  for (const [samples, short, exact] of rows) {
    assert.equal(savedTime(samples), short);
    assert.equal(exactTime(samples, "ru"), exact);
  }
  assert.equal(savedTime("96000", 48000n), "0:02");
  assert.deepEqual(wholeSeconds("31999", "33600"), { start: "0:01", end: "0:03" });
  assert.deepEqual([isBlink(1599n), isBlink(1600n), isBlink(1600n, 48000n)], [true, false, true]);
});

test("the outline comes to rest after the voice", () => {
  const contour = new ContourAnimator();
  for (let frame = 0; frame < 60; frame++) contour.advance(0.1, 1 / 60);
  assert.ok(contour.frame().power > 0.9);
  let frames = 0;
  while (contour.advance(0, 1 / 60) && frames < 1000) frames++;
  assert.ok(frames < 300, `${frames} frames`);
  assert.doesNotMatch(contour.frame(3).rim, /NaN/);
});

// The core's own test writes exactly this text.
test("the core's snapshot is one that the pages take", () => {
  const text = readFileSync(process.env["SNAPSHOT"]!, "utf8");
  results.product_snapshot.parse(JSON.parse(text));
  const rows: [(snapshot: any) => void, RegExp][] = [
    [(snapshot) => (snapshot.capture.revision = "999"), /Domain clock differs/],
    [(snapshot) => (snapshot.capture.token = null), /Inconsistent capture identity/],
    [(snapshot) => (snapshot.microphoneTest.token = null), /Inconsistent microphone test/],
    [(snapshot) => (snapshot.trayOpenLast.revision = "1"), /Half a result/],
    [(snapshot) => (snapshot.lastResult.id = "1"), /Invalid uuid/],
  ];
  for (const [change, error] of rows) {
    const snapshot = JSON.parse(text);
    change(snapshot);
    assert.match(String(results.product_snapshot.safeParse(snapshot).error), error);
  }
});

test("what was taken out of a text stands where it was", () => {
  // In [brackets] what only the text has, in {braces} what only the transcript has.
  const rows: [text: string, transcript: string, marked: string][] = [
    ["We meet at 11.", "we meet at 10 no 11", "{we} [We] meet at {10 no} 11[.]"],
    ["We meet at 11.", "We meet at 11. um", "We meet at 11. {um}"],
    ["Yes, go.", "Yes um go.", "Yes {um}[,] go."],
    ["Go home.", `${"la ".repeat(40)}Go home.`, `{${"la ".repeat(40).trim()}} Go home.`],
    ["我去。", "我去", "我去[。]"],
  ];
  for (const [text, transcript, marked] of rows) {
    const pieces = compare(text, transcript, true).map(
      ({ text, kind }) => ({ common: text, own: `[${text}]`, gone: `{${text}}` })[kind],
    );
    assert.equal(pieces.join(""), marked);
    const own = compare(transcript, text, false).map(({ text }) => text);
    assert.equal(own.join(""), transcript);
  }
});
