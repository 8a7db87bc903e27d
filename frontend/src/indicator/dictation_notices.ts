import type { Notice } from "../bindings";

const DICTATION_CODES = new Set([
  "NoMicrophone",
  "MicPermissionDenied",
  "MicrophoneSilent",
  "RecordingFailed",
  "ModelLoadFailed",
  "NoModelSelected",
  "SelectionEditFailed",
  "PostProcessFailed",
  "TranscriptionFailed",
  "NoWordsFound",
  "PasteFailed",
  "PasteBlockedElevated",
]);

/** The newest notice that tells how a dictation went. */
export function dictationNotice(notices: Notice[]): Notice | null {
  return (
    notices.find(
      (notice) => notice.source === "dictation" && notice.token && DICTATION_CODES.has(notice.code),
    ) ?? null
  );
}
