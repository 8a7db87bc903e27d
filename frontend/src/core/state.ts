// What must hold between the members of a value, beside the shapes that the core declares. A value
// that breaks it never reaches a view.

import * as core from "../bindings";

const captureView = core.DictationView.refine(
  (view) => {
    const identity = [view.token, view.style, view.kind, view.origin];
    return view.phase === "idle"
      ? identity.every((part) => part === null)
      : identity.every((part) => part !== null) && view.indicatorFeedback === undefined;
  },
  { message: "Inconsistent capture identity" },
);

const microphoneTestView = core.MicrophoneTestView.refine(
  (test) =>
    (test.state === "idle") === (test.token === null) &&
    (test.state === "ready" || test.level === 0),
  { message: "Inconsistent microphone test" },
);

const trayOpenLast = core.TrayOpenLast.refine(
  (request) => (request.resultId === null) === (request.revision === null),
  { message: "Half a result" },
);

const productSnapshot = core.Snapshot.extend({
  capture: captureView.nullable(),
  microphoneTest: microphoneTestView.nullable(),
  trayOpenLast: trayOpenLast.nullable(),
}).superRefine((snapshot, context) => {
  for (const slice of ["capture", "access", "microphoneTest"] as const) {
    const value = snapshot[slice];
    if (value && value.revision !== snapshot.domainRevisions[slice])
      context.addIssue({
        code: "custom",
        path: ["domainRevisions", slice],
        message: "Domain clock differs from the slice revision",
      });
  }
});

export const results = { ...core.results, product_snapshot: productSnapshot };

export const payloads = {
  ...core.payloads,
  "product-state": productSnapshot,
  "capture-state": captureView,
  "microphone-test-state": microphoneTestView,
};
