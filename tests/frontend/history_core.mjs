// A scripted core that keeps dictations, as the real one does: they can be searched, corrected, taken back and deleted.
import { Core, sample } from "./scripted_browser.mjs";

export const snapshot = await sample();
export const id = (number) => `0a1b2c3d-0000-4000-8000-${String(number).padStart(12, "0")}`;
const UNDO = "00000000-0000-4000-8000-0000000000aa";
const PIECE = 400; // characters in one answer
const DAY = 86_400_000;
const PNG =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

/** A sound or video file in the list. */
export const fileEntry = (id, source_name, transcription_text = "") => ({
  id,
  file_name: `${id}.wav`,
  timestamp: 1_800_000_000,
  saved: false,
  title: "",
  transcription_text,
  post_processed_text: null,
  post_process_prompt: null,
  post_process_requested: false,
  source_name,
  language: null,
  language_source: null,
});

/** A history of so many texts, so many each day, as the core would answer for it. */
export function newCore(count, settings = {}, daily = 6) {
  const core = new Core();
  core.snapshot = structuredClone(snapshot);
  core.snapshot.recoveries = [];
  core.snapshot.lastResult = null;
  Object.assign(core.settings, settings);
  const noon = new Date().setHours(12, 0, 0, 0);
  core.rows = Array.from({ length: count }, (_, index) => ({
    id: id(index),
    hasReady: true,
    revision: "1",
    createdAt: new Date(
      noon - Math.floor(index / daily) * DAY - (index % daily) * 1000,
    ).toISOString(),
    appLabel: index % 3 ? "Terminal" : null,
    preview: `Text ${index} ${index % 10 ? "" : "with a quartermaster"}`,
    durationMs: 61_400,
    wordCount: 4,
    delivery: index % 2 ? "saved" : "verified",
    reported: false,
    ...(index % 3 && { icon: 0 }),
  }));
  core.answers.query_history = ({ query: { search, cursor, limit } }) => {
    const found = core.rows.filter((row) => row.preview.includes(search));
    const start = cursor ? found.findIndex((row) => row.id === cursor.id) + 1 : 0;
    const entries = found.slice(start, start + limit);
    const last = entries.at(-1);
    const nextCursor =
      start + limit < found.length ? { createdAt: last.createdAt, id: last.id } : null;
    return { entries, nextCursor, icons: [PNG] };
  };
  core.answers.history_totals = ({ from }) => {
    const today = core.rows.filter((row) => row.createdAt >= from && !row.audioOnly);
    const sum = (member) => today.reduce((total, row) => total + row[member], 0);
    return { count: today.length, words: sum("wordCount"), durationMs: sum("durationMs") };
  };
  core.texts = new Map();
  const stored = (id, revision) => {
    if (!core.texts.has(id))
      core.texts.set(id, {
        revision: 1,
        original: "The original text goes on",
        ready: "The ready text goes on",
      });
    const text = core.texts.get(id);
    if (revision && revision !== String(text.revision)) throw "stale_revision";
    return text;
  };
  const view = (id) => {
    const { revision, ready, before } = stored(id);
    return {
      ...snapshot.lastResult,
      id,
      revision: String(revision),
      effectiveVariant: "ready",
      hasReady: true,
      preview: ready,
      isArchived: true,
      undo: before ? { token: UNDO, resultRevision: String(revision) } : null,
    };
  };
  core.answers.result_snapshot = ({ resultId }) => view(resultId);
  core.answers.read_result = ({ id, revision, variant, offset }) => {
    const text = stored(id, revision)[variant];
    const end = Number(offset) + PIECE;
    return {
      text: text.slice(Number(offset), end),
      offset,
      graphemeBoundaries: [],
      nextOffset: end < text.length ? String(end) : null,
    };
  };
  const change = (id, ready, before) => {
    const text = core.texts.get(id);
    Object.assign(text, { revision: text.revision + 1, ready, before });
    Object.assign(core.rows.find((row) => row.id === id) ?? {}, {
      preview: ready,
      revision: String(text.revision),
    });
  };
  core.answers.edit_history_text = ({ id, revision, text }) => {
    change(id, text, stored(id, revision).ready);
    return null;
  };
  core.answers.undo_result_edit = ({ resultId, expectedRevision, undoToken }) => {
    const { before } = stored(resultId, expectedRevision);
    if (!before || undoToken !== UNDO) throw "invalid_undo";
    change(resultId, before, undefined);
    return view(resultId);
  };
  core.answers.history_audio_status = ({ ids }) => ({
    days: 7,
    bytes: 1,
    limitBytes: 536870912,
    count: 1,
    recordings: ids.filter((one) => one === id(2)).map((id) => ({ id, durationMs: 61_400 })),
  });
  core.answers.delete_history_entry = ({ id }) => {
    core.rows = core.rows.filter((row) => row.id !== id);
    return null;
  };
  return core;
}
