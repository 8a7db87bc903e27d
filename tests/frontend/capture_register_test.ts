import assert from "node:assert/strict";
import { test } from "node:test";

import { CaptureRegister } from "../../frontend/src/core/capture_register";
import type { DictationPhase, DictationView } from "../../frontend/src/bindings";

const id = (generation: number) =>
  `00000000-0000-4000-8000-${String(generation).padStart(12, "0")}`;

function state(
  revision: number,
  phase: DictationPhase,
  generation = 5,
  elapsedMs: number | null = null,
): DictationView {
  const idle = phase === "idle";
  return {
    token: idle ? null : { id: id(generation), generation: String(generation) },
    revision: String(revision),
    phase,
    style: idle ? null : "Hold",
    kind: idle ? null : "dictation",
    origin: idle ? null : "ordinary",
    elapsedMs: elapsedMs === null ? null : String(elapsedMs),
    canFinish: false,
    originalReady: false,
    originalRequested: false,
    canRequestOriginal: false,
    publicationState: "none",
  };
}

/** What a register holds after these states: revision, phase and time. */
const rows: [string, { states: DictationView[]; read?: boolean }, string][] = [
  ["a revision twice", { states: [state(12, "quiet"), state(12, "speech")] }, "12 quiet null"],
  [
    "revisions beyond their text's order",
    { states: [state(9, "quiet"), state(10, "speech")] },
    "10 speech null",
  ],
  [
    "an older dictation with a newer revision",
    { states: [state(1, "quiet", 5), state(2, "quiet", 4)] },
    "1 quiet null",
  ],
  ["a step back", { states: [state(1, "processing"), state(2, "speech")] }, "1 processing null"],
  [
    "speech and quiet by turns",
    { states: [state(1, "speech"), state(2, "quiet")] },
    "2 quiet null",
  ],
  [
    "the next dictation",
    { states: [state(1, "manual", 5), state(2, "opening", 6)] },
    "2 opening null",
  ],
  [
    "idle between two",
    { states: [state(1, "manual"), state(2, "idle"), state(3, "opening", 6)] },
    "3 opening null",
  ],
  [
    "an old dictation after idle",
    { states: [state(1, "manual"), state(2, "idle"), state(3, "quiet", 4)] },
    "2 idle null",
  ],
  [
    "time that runs backwards",
    { states: [state(1, "quiet", 5, 900), state(2, "speech", 5, 700)] },
    "2 speech 900",
  ],
  [
    "time after the end",
    { states: [state(1, "stopping", 5, 900), state(2, "processing", 5, 1500)] },
    "2 processing 900",
  ],
  [
    "a read snapshot with a later time",
    { states: [state(1, "speech", 5, 900), state(1, "speech", 5, 1500)], read: true },
    "1 speech 1500",
  ],
  [
    "an event with a later time alone",
    { states: [state(1, "speech", 5, 900), state(1, "speech", 5, 1500)] },
    "1 speech 900",
  ],
];

for (const [name, { states, read }, held] of rows)
  test(name, () => {
    const register = new CaptureRegister();
    for (const view of states) register.set(view, view.revision, read);
    const { revision, phase, elapsedMs } = register.read()!;
    assert.equal(`${revision} ${phase} ${elapsedMs}`, held);
  });
