// What the core publishes about a dictation and everything around it. A value that doesn't have
// the shape given here never reaches a view.

import { z } from "zod";

import { operationToken, revision } from "./revision";

const identifier = z.string().uuid();
const bytes = (text: string) => new TextEncoder().encode(text).length;
const wellFormed = (text: string) => !/\p{Surrogate}/u.test(text);
const previewText = z
  .string()
  .max(512)
  .refine((text) => wellFormed(text) && bytes(text) <= 512);
const reasonText = z
  .string()
  .min(1)
  .max(128)
  // eslint-disable-next-line no-control-regex
  .refine((text) => !/[\u0000-\u001f\u007f]/.test(text) && bytes(text) <= 128);

/** The core sends these as plain text. */
const oneOf = <const Texts extends [string, ...string[]]>(texts: Texts) =>
  z.string().pipe(z.enum(texts));

export const capturePhase = z.enum([
  "idle",
  "opening",
  "quiet",
  "speech",
  "stopping",
  "processing",
  "publishing",
  "proposal",
  "manual",
  "retained",
]);
export type CapturePhase = z.infer<typeof capturePhase>;

export const captureView = z
  .object({
    token: operationToken.nullable(),
    revision,
    phase: capturePhase,
    style: z.enum(["Hold", "HandsFree"]).nullable(),
    indicatorFeedback: z
      .enum(["silent", "cancelled", "done", "mic", "loading", "network"])
      .optional(),
    kind: z.enum(["dictation", "voice_edit"]).nullable(),
    origin: z.enum(["ordinary", "onboarding_trial"]).nullable(),
    elapsedMs: revision.nullable(),
    canFinish: z.boolean(),
    originalReady: z.boolean(),
    originalRequested: z.boolean(),
    canRequestOriginal: z.boolean(),
    publicationState: z.enum([
      "none",
      "staged",
      "commit_pending",
      "committed",
      "released",
      "unknown",
    ]),
  })
  .refine(
    (view) => {
      const identity = [view.token, view.style, view.kind, view.origin];
      return view.phase === "idle"
        ? identity.every((part) => part === null)
        : identity.every((part) => part !== null) && view.indicatorFeedback === undefined;
    },
    { message: "Inconsistent capture identity" },
  );
export type CaptureView = z.infer<typeof captureView>;

export const captureSignal = z.object({
  token: operationToken,
  revision,
  speech: z.boolean(),
  normalizedLevel: z.number().finite().min(0).max(1),
});
export type CaptureSignal = z.infer<typeof captureSignal>;

export const deliveryOutcome = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("verified") }),
  z.object({ kind: z.literal("manual"), reason: reasonText }),
  z.object({ kind: z.literal("uncertain"), reason: reasonText }),
]);

export const resultVariant = z.enum(["original", "ready"]);
export type ResultVariant = z.infer<typeof resultVariant>;

export const resultView = z.object({
  id: identifier,
  revision,
  effectiveVariant: resultVariant,
  hasReady: z.boolean(),
  token: operationToken.nullable(),
  isArchived: z.boolean(),
  completeness: oneOf(["complete", "partial", "unknown"]),
  delivery: deliveryOutcome,
  preview: previewText,
  undo: z.object({ token: identifier, resultRevision: revision }).nullable(),
});
export type ResultView = z.infer<typeof resultView>;

export const productSettings = z.object({
  revision,
  textStyle: z.enum(["your_voice", "soft_edit", "business", "friendly", "informal"]),
  indicator: z.enum(["minimal", "classic"]),
  omitShortPeriod: z.boolean().optional(),
  indicatorPosition: z
    .string()
    .regex(/^(top|center|bottom)-(left|center|right)$/)
    .optional(),
});

export const preparationView = z.object({
  id: identifier,
  revision,
  phase: z.enum([
    "unprepared",
    "checking",
    "awaiting_confirmation",
    "preparing",
    "downloading",
    "paused",
    "ready",
    "failed",
  ]),
  manifestRevision: revision.nullable(),
  requiredDownloadBytes: revision,
  downloadedBytes: revision,
  totalBytes: revision,
  missingBytes: revision.optional(),
  canRetry: z.boolean(),
  previousGoodAvailable: z.boolean(),
  errorCode: reasonText.nullable(),
});
export type PreparationView = z.infer<typeof preparationView>;

const replayIntent = z.object({
  intentId: identifier,
  resultId: identifier,
  resultRevision: revision,
  variant: resultVariant,
  expiresAfterMs: revision.refine((text) => BigInt(text) > 0n && BigInt(text) <= 30000n),
});

const coverageGap = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("missing_interval"), start: revision, end: revision }),
  z.object({ kind: z.literal("rejected_at"), at: revision }),
  z.object({
    kind: z.literal("unlocated"),
    droppedFrames: revision,
    deviceRate: z.number().int().min(1).max(4294967295),
  }),
  z.object({ kind: z.literal("unknown_tail") }),
]);
export const recoveryEntry = z
  .object({
    id: identifier,
    revision,
    operationId: identifier,
    operationKind: oneOf(["dictation", "voice_edit", "trial"]),
    state: oneOf(["audio_available", "reconciling", "committed", "received", "discarded"]),
    actions: z.array(oneOf(["resume", "receive", "discard", "preview"])),
    kind: oneOf(["audio", "sealed"]),
    coverage: z
      .object({
        committedEnd: revision,
        gaps: z.array(
          coverageGap.refine(
            (gap) => gap.kind !== "missing_interval" || BigInt(gap.start) < BigInt(gap.end),
          ),
        ),
      })
      .optional(),
    parts: z.array(z.enum(["original", "ready", "source", "instruction", "replacement"])).optional(),
  })
  .refine((entry) => (entry.kind === "audio" ? entry.coverage : entry.parts) !== undefined);
export type RecoveryEntry = z.infer<typeof recoveryEntry>;

const microphoneTestView = z
  .object({
    state: z.enum(["idle", "opening", "ready", "error"]),
    token: operationToken.nullable(),
    revision,
    level: z.number().min(0).max(1),
  })
  .refine((test) => (test.state === "idle") === (test.token === null))
  .refine((test) => test.state === "ready" || test.level === 0);

const timestamp = z.string().datetime({ offset: true });
const accountView = z.object({
  revision,
  completedChallengeId: identifier.nullable(),
  accountRevision: revision.nullable(),
  mode: z.string(),
  emailHint: z.string().nullable(),
  auth: z.discriminatedUnion("stage", [
    z.object({ stage: z.literal("idle") }),
    z.object({
      stage: z.literal("code_sent"),
      challengeId: identifier,
      expiresAt: timestamp,
      resendAt: timestamp,
    }),
  ]),
  isGuest: z.boolean().optional(),
});

const shortcutState = z.enum(["available", "conflict", "unavailable"]);
const shortcutStates = z.object({
  record: z
    .object({ state: shortcutState, bindingLabel: z.string().nullable() })
    .refine(({ state, bindingLabel }) =>
      state === "available" ? !!bindingLabel?.trim() : bindingLabel === null,
    ),
  copyLast: shortcutState,
  repeatLast: shortcutState,
  voiceEdit: z.object({ state: shortcutState, bindingLabel: z.string().nullable() }),
});

const trayOpenLast = z
  .object({
    requestId: identifier,
    resultId: identifier.nullable(),
    revision: revision.nullable(),
  })
  .strict()
  .refine((request) => (request.resultId === null) === (request.revision === null));

export const productSnapshot = z
  .object({
    accountScopeId: identifier,
    draftScopeId: identifier.optional(),
    // Editing a selection by voice has no core side yet, so nothing is ever offered.
    selectionEdit: z.unknown().pipe(z.null()),
    proposal: z.unknown().pipe(z.null()),
    revision,
    domainRevisions: z.object({ capture: revision, access: revision, microphoneTest: revision }),
    settings: productSettings,
    editorAvailable: z.boolean().optional(),
    selectionEditAvailable: z.boolean().optional(),
    preparation: preparationView.nullable(),
    capture: captureView.nullable(),
    lastResult: resultView.nullable(),
    trayOpenLast: trayOpenLast.nullish(),
    access: accountView.nullable(),
    microphoneTest: microphoneTestView.nullable(),
    pendingReplay: replayIntent.nullable(),
    recoveries: z.array(recoveryEntry),
    pendingRevision: revision,
    historyPolicy: z.object({
      withoutSaving: z.boolean().optional(),
      revision,
      enabled: z.boolean(),
      retentionDays: z.number().int().min(1).max(4294967295).nullable(),
    }),
    shortcuts: shortcutStates,
    onboardingComplete: z.boolean(),
  })
  .superRefine((snapshot, context) => {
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
export type ProductSnapshot = z.infer<typeof productSnapshot>;
