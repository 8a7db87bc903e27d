// What the indicator remembers of the dictation that it shows, also after the capture went idle.

import type { DictationView, DictationOutcome, DictationId, Snapshot } from "../bindings";
import { sameToken } from "../core/revision";

export interface CancellationRecord {
  token: DictationId;
  state: "pending" | "checking" | "accepted" | "revoked" | "failed";
  recoveryId: string | null;
}

export interface Shown {
  capture: DictationView | null;
  snapshot: Snapshot | null;
  /** The capture's revision when the snapshot came. */
  snapshotCapture: string | null;
  /** The dictation whose outcome is shown: the last capture that had a token. */
  dictation: DictationId | null;
  /** Whether its text goes into the window in front, rather than into one of our own fields. */
  ordinary: boolean;
  originalRequested: DictationId | null;
  cancellation: CancellationRecord | null;
}

export const nothingShown: Shown = {
  capture: null,
  snapshot: null,
  snapshotCapture: null,
  dictation: null,
  ordinary: false,
  originalRequested: null,
  cancellation: null,
};

export type Change =
  | { kind: "capture"; capture: DictationView | null }
  | { kind: "snapshot"; snapshot: Snapshot; captureRevision: string }
  | { kind: "cancel"; token: DictationId }
  | { kind: "cancelled"; of: CancellationRecord; reply: DictationOutcome | null };

const OUTCOMES = {
  already_terminal: "checking",
  accepted_before_commit: "accepted",
  delivery_revoked_after_commit: "revoked",
} as const;

export function mayCancel(shown: Shown, token: DictationId): boolean {
  const record = shown.cancellation;
  const asked = sameToken(record?.token, token) && record?.state !== "failed";
  return sameToken(shown.capture?.token, token) && !asked;
}

export function remember(shown: Shown, change: Change): Shown {
  switch (change.kind) {
    case "capture": {
      const { capture } = change;
      if (!capture?.token) return { ...shown, capture };
      const dictated = capture.kind === "dictation";
      return {
        ...shown,
        capture,
        dictation: capture.token,
        ordinary: dictated && capture.origin === "ordinary",
        originalRequested:
          dictated && capture.originalRequested ? capture.token : shown.originalRequested,
      };
    }
    case "snapshot": {
      const { snapshot, captureRevision } = change;
      const before = shown.snapshot;
      const sameScope = !before || before.accountScopeId === snapshot.accountScopeId;
      const kept = sameScope ? shown : { ...nothingShown, capture: shown.capture };
      return { ...kept, snapshot, snapshotCapture: captureRevision };
    }
    case "cancel":
      return {
        ...shown,
        cancellation: { token: change.token, state: "pending", recoveryId: null },
      };
    case "cancelled": {
      const { of, reply } = change;
      if (shown.cancellation !== of || !sameToken(shown.dictation, of.token)) return shown;
      const state = reply ? OUTCOMES[reply.outcome] : "failed";
      return { ...shown, cancellation: { ...of, state, recoveryId: reply?.recoveryId ?? null } };
    }
  }
}
