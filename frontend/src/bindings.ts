// Printed by print-bindings from the tables of the records. Don't edit.

export type NoticeCode =
  | "AutostartFailed"
  | "TranscriptionFailed"
  | "PasteFailed"
  | "PasteBlockedElevated"
  | "NoMicrophone"
  | "MicrophoneSilent"
  | "MicPermissionDenied"
  | "RecordingFailed"
  | "ModelLoadFailed"
  | "NoModelSelected"
  | "PostProcessFailed"
  | "FileTranscriptionFailed"
  | "FilePostProcessFailed";
export type NoticeLevel =
  | "error"
  | "warning";
export type NoticeSource =
  | "dictation"
  | "file"
  | "model"
  | "autostart";
export type NoticeToken = {
  id: string;
  generation: string;
};
export type Notice = {
  code: NoticeCode;
  level: NoticeLevel;
  source: NoticeSource;
  detail: string | null;
  token?: NoticeToken | null;
};
export type NoticesChanged = {
  notices: Array<Notice>;
  raised: Notice | null;
};
export type TranscriptionOutcome =
  | "typed"
  | "empty"
  | "silent"
  | "failed";
export type TranscriptionCompleteEvent = {
  outcome: TranscriptionOutcome;
  audio_seconds: number;
  wait_seconds: number;
};
export type ModelEvent =
  | "loading_started"
  | "loading_completed"
  | "loading_failed"
  | "unloaded";
export type ModelStateChanged = {
  event_type: ModelEvent;
  model_id: string | null;
  model_name: string | null;
  error: string | null;
};
export type StreamTextEvent = {
  committed: string;
  tentative: string;
};
export type StreamPhase =
  | "listening"
  | "working";
export type StreamWorkKind =
  | "transcribing"
  | "polishing";
export type StreamPhaseEvent = {
  phase: StreamPhase;
  kind?: StreamWorkKind | null;
};
export type TranscriptionJobStatus =
  | { state: "queued"; }
  | { state: "running"; percent: number; }
  | { state: "finished"; }
  | { state: "failed"; error: string; };
export type TranscriptionJob = {
  entry_id: number;
  status: TranscriptionJobStatus;
};
export type GpuDeviceOption = {
  id: string;
  name: string;
  total_vram_mb: number;
};
export type AvailableAccelerators = {
  transcribe: Array<string>;
  gpu_devices: Array<GpuDeviceOption>;
};
export type ResultToken = {
  id: string;
  generation: string;
};
export type OutcomeText =
  | "accepted_before_commit"
  | "delivery_revoked_after_commit"
  | "already_terminal";
export type OperationOutcome = {
  token: ResultToken;
  operationId: string;
  outcome: OutcomeText;
  recoveryId?: string | null;
};
export type CorrectionProposalReply = {
  canRemember: boolean;
};
export type ResultVariant =
  | "original"
  | "ready";
export type ResultDelivery =
  | { kind: "verified"; }
  | { kind: "manual"; reason: string; }
  | { kind: "uncertain"; reason: string; };
export type ResultUndo = {
  token: string;
  resultRevision: string;
};
export type ResultView = {
  id: string;
  revision: string;
  effectiveVariant: ResultVariant;
  hasReady: boolean;
  completeness: string;
  delivery: ResultDelivery;
  preview: string;
  undo: ResultUndo | null;
  token: ResultToken;
  isArchived: boolean;
};
export type CorrectionOutcome =
  | { kind: "applied"; handle: ResultView; }
  | { kind: "rule_conflict"; proposalId: string; resultRevision: string; ruleRevision: string; existingReplacement: string; }
  | { kind: "working_copy_required"; }
  | { kind: "stale_result"; }
  | { kind: "stale_rule"; }
  | { kind: "invalid_span"; }
  | { kind: "ineligible"; };
export type ResultCommandReply =
  | CorrectionProposalReply
  | CorrectionOutcome
  | ResultView
  | string;
