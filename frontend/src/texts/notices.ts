// What the user reads for each problem that the core reports.

import type { Notice, NoticeCode } from "../bindings";

interface NoticeTexts {
  title: string;
  explanation?: string;
}

export const noticeTexts: Record<NoticeCode, NoticeTexts> = {
  AutostartFailed: { title: "errors.autostartFailedTitle" },
  TranscriptionFailed: { title: "errors.transcriptionFailedTitle" },
  NoWordsFound: { title: "v7.noWordsTitle", explanation: "v7.noWords" },
  PasteFailed: { title: "errors.pasteFailedTitle", explanation: "errors.pasteFailed" },
  PasteBlockedElevated: {
    title: "errors.pasteBlockedElevatedTitle",
    explanation: "errors.pasteBlockedElevated",
  },
  NoMicrophone: { title: "errors.noInputDeviceTitle", explanation: "errors.noInputDevice" },
  MicrophoneSilent: {
    title: "errors.microphoneSilentTitle",
    explanation: "errors.microphoneSilent",
  },
  MicPermissionDenied: {
    title: "errors.micPermissionDeniedTitle",
    explanation: "errors.micPermissionDenied.linux",
  },
  RecordingFailed: { title: "errors.recordingFailedTitle" },
  ModelLoadFailed: { title: "errors.modelLoadFailedTitle", explanation: "errors.modelLoadFailed" },
  NoModelSelected: { title: "errors.noModelSelectedTitle", explanation: "errors.noModelSelected" },
  OwnModelFailed: { title: "v7.ownModelFailedTitle", explanation: "v7.ownModelFailed" },
  SelectionEditFailed: { title: "consumer.recording.editorFailed" },
  PostProcessFailed: { title: "consumer.recording.editorFailure" },
  FileTranscriptionFailed: { title: "errors.fileTranscriptionFailedTitle" },
  FilePostProcessFailed: {
    title: "errors.filePostProcessFailedTitle",
    explanation: "errors.filePostProcessFailed",
  },
  UpdateFailed: { title: "v7.updateFailedTitle", explanation: "v7.updateFailed" },
};

/** Where a model that the user chose can't be loaded, the program's own takes its place. */
export const explanationOf = ({ code, source }: Notice) =>
  noticeTexts[code === "ModelLoadFailed" && source === "model" ? "OwnModelFailed" : code]
    .explanation;
