// What the user reads for each problem that the core reports.

import type { Notice } from "../core/commands";

const TITLES = {
  AutostartFailed: "errors.autostartFailedTitle",
  TranscriptionFailed: "errors.transcriptionFailedTitle",
  PasteFailed: "errors.pasteFailedTitle",
  PasteBlockedElevated: "errors.pasteBlockedElevatedTitle",
  NoMicrophone: "errors.noInputDeviceTitle",
  MicrophoneSilent: "errors.microphoneSilentTitle",
  MicPermissionDenied: "errors.micPermissionDeniedTitle",
  RecordingFailed: "errors.recordingFailedTitle",
  ModelLoadFailed: "errors.modelLoadFailedTitle",
  NoModelSelected: "errors.noModelSelectedTitle",
  PostProcessFailed: "errors.postProcessFailedTitle",
  FileTranscriptionFailed: "errors.fileTranscriptionFailedTitle",
  FilePostProcessFailed: "errors.filePostProcessFailedTitle",
} as const;

export function noticeTitle(code: string): string | null {
  return code in TITLES ? TITLES[code as keyof typeof TITLES] : null;
}

const DICTATION_CODES = new Set([
  "NoMicrophone",
  "MicPermissionDenied",
  "MicrophoneSilent",
  "RecordingFailed",
  "PostProcessFailed",
  "TranscriptionFailed",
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
