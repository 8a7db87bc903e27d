// Printed by print-bindings from the tables of the records and of the commands. Don't edit.

export type GpuDeviceOption = {
  id: string;
  name: string;
  total_vram_mb: number;
};
export type AvailableAccelerators = {
  transcribe: Array<string>;
  gpu_devices: Array<GpuDeviceOption>;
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
export type ResultToken = {
  id: string;
  generation: string;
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
export type ProductTextStyle =
  | "your_voice"
  | "soft_edit"
  | "business"
  | "friendly"
  | "informal";
export type Indicator =
  | "minimal"
  | "classic";
export type IndicatorPosition =
  | "top-left"
  | "top-center"
  | "top-right"
  | "center-left"
  | "center-center"
  | "center-right"
  | "bottom-left"
  | "bottom-center"
  | "bottom-right";
export type ProductSettingsPatch = {
  textStyle?: ProductTextStyle;
  indicator?: Indicator;
  indicatorPosition?: IndicatorPosition;
  omitShortPeriod?: boolean;
};
export type ProductSettingsError =
  | "invalid_patch"
  | "stale_revision"
  | "revision_exhausted"
  | "storage";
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
export type DomainRevisions = {
  capture: string;
  access: string;
  microphoneTest: string;
};
export type OperationToken = {
  id: string;
  generation: string;
};
export type CapturePhase =
  | "idle"
  | "opening"
  | "quiet"
  | "speech"
  | "stopping"
  | "processing"
  | "publishing"
  | "proposal"
  | "manual"
  | "retained";
export type CaptureStyle =
  | "Hold"
  | "HandsFree";
export type CaptureKind =
  | "dictation"
  | "voice_edit";
export type CaptureOrigin =
  | "ordinary"
  | "onboarding_trial";
export type PublicationState =
  | "none"
  | "staged"
  | "commit_pending"
  | "committed"
  | "released"
  | "unknown";
export type IndicatorFeedback =
  | "silent"
  | "cancelled"
  | "done"
  | "mic"
  | "loading"
  | "network";
export type CaptureView = {
  token: OperationToken | null;
  revision: string;
  phase: CapturePhase;
  style: CaptureStyle | null;
  kind: CaptureKind | null;
  origin: CaptureOrigin | null;
  elapsedMs: string | null;
  canFinish: boolean;
  canRequestOriginal: boolean;
  originalReady: boolean;
  originalRequested: boolean;
  publicationState: PublicationState;
  indicatorFeedback?: IndicatorFeedback | null;
};
export type AuthView =
  | { stage: "idle"; }
  | { stage: "code_sent"; challengeId: string; expiresAt: string; resendAt: string; };
export type AccountView = {
  revision: string;
  completedChallengeId: string | null;
  accountRevision: string | null;
  serverTimeMicros: string | null;
  isGuest: boolean;
  lastSyncedAt: string | null;
  emailHint: string | null;
  auth: AuthView;
  mode: string;
};
export type MicrophoneTestPhase =
  | "idle"
  | "opening"
  | "ready"
  | "error";
export type MicrophoneTestView = {
  state: MicrophoneTestPhase;
  token: OperationToken | null;
  revision: string;
  level: number;
};
export type ProductSettings = {
  revision: string;
  textStyle: ProductTextStyle;
  indicator: Indicator;
  indicatorPosition: IndicatorPosition;
  omitShortPeriod: boolean;
};
export type HistoryPolicy = {
  revision: string;
  enabled: boolean;
  retentionDays: number | null;
};
export type PreparationPhase =
  | "unprepared"
  | "paused"
  | "checking"
  | "awaiting_confirmation"
  | "preparing"
  | "downloading"
  | "ready"
  | "failed";
export type PreparationView = {
  id: string;
  revision: string;
  phase: PreparationPhase;
  manifestRevision: string | null;
  requiredDownloadBytes: string;
  downloadedBytes: string;
  totalBytes: string;
  canRetry: boolean;
  previousGoodAvailable: boolean;
  errorCode: string | null;
  missingBytes?: string | null;
};
export type ReplayIntent = {
  intentId: string;
  resultId: string;
  resultRevision: string;
  variant: ResultVariant;
  expiresAfterMs: string;
};
export type TrayOpenLast = {
  requestId: string;
  resultId: string | null;
  revision: string | null;
};
export type GapView =
  | { kind: "missing_interval"; start: string; end: string; }
  | { kind: "rejected_at"; at: string; }
  | { kind: "unlocated"; droppedFrames: string; deviceRate: number; }
  | { kind: "unknown_tail"; };
export type AudioCoverage = {
  committedEnd: string;
  gaps: Array<GapView>;
};
export type RecoveryEntry = {
  id: string;
  revision: string;
  operationId: string;
  operationKind: string;
  kind: string;
  coverage: AudioCoverage;
  state: string;
  actions: Array<string>;
};
export type RegistrationState =
  | "available"
  | "conflict"
  | "unavailable";
export type ShortcutStatus = {
  state: RegistrationState;
  bindingLabel: string | null;
};
export type ShortcutStates = {
  record: ShortcutStatus;
  copyLast: RegistrationState;
  repeatLast: RegistrationState;
  voiceEdit: ShortcutStatus;
};
export type ProductSnapshot = {
  accountScopeId: string;
  draftScopeId?: string | null;
  revision: string;
  domainRevisions: DomainRevisions;
  capture: CaptureView | null;
  access: AccountView | null;
  microphoneTest: MicrophoneTestView | null;
  settings: ProductSettings;
  historyPolicy: HistoryPolicy;
  preparation: PreparationView | null;
  lastResult: ResultView | null;
  pendingReplay: ReplayIntent | null;
  trayOpenLast: TrayOpenLast | null;
  recoveries: Array<RecoveryEntry>;
  pendingRevision: string;
  shortcuts: ShortcutStates;
  editorAvailable: boolean;
  onboardingComplete: boolean;
  selectionEditAvailable: boolean;
  selectionEdit: unknown | null;
  proposal: unknown | null;
};
export type CaptureSignal = {
  token: OperationToken;
  revision: string;
  speech: boolean;
  normalizedLevel: number;
};
export type SettingChange = {
  setting: string;
  value: unknown;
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
export type IndicatorAction =
  | "dismiss"
  | "settings";
export type DictationMode =
  | "raw"
  | "prepared";
export type ShortcutBinding = {
  id: string;
  name: string;
  description: string;
  default_binding: string;
  current_binding: string;
};
export type ShortcutActivation =
  | "toggle"
  | "push_to_talk"
  | "hold_or_toggle";
export type SoundTheme =
  | "marimba"
  | "pop"
  | "custom";
export type OverlayPosition =
  | "top"
  | "bottom";
export type LogLevel =
  | "trace"
  | "debug"
  | "info"
  | "warn"
  | "error";
export type ModelUnloadTimeout =
  | "never"
  | "immediately"
  | "min2"
  | "min5"
  | "min10"
  | "min15"
  | "hour1"
  | "sec15";
export type RecordingRetentionPeriod =
  | "never"
  | "preserve_limit"
  | "days3"
  | "weeks2"
  | "months3";
export type PasteMethod =
  | "ctrl_v"
  | "direct"
  | "none"
  | "shift_insert"
  | "ctrl_shift_v"
  | "external_script";
export type ClipboardHandling =
  | "dont_modify"
  | "copy_to_clipboard";
export type AutoSubmitKey =
  | "enter"
  | "ctrl_enter"
  | "cmd_enter";
export type PostProcessApiFormat =
  | "openai"
  | "anthropic";
export type PostProcessProvider = {
  id: string;
  label: string;
  base_url: string;
  allow_base_url_edit?: boolean;
  models_endpoint?: string | null;
  supports_structured_output?: boolean;
  api_format?: PostProcessApiFormat;
};
export type LLMPrompt = {
  id: string;
  name: string;
  prompt: string;
};
export type Theme =
  | "system"
  | "light"
  | "dark";
export type KeyboardImplementation =
  | "framework"
  | "tamsel_keys"
  | "none";
export type TypingTool =
  | "auto"
  | "wtype"
  | "kwtype"
  | "dotool"
  | "ydotool"
  | "xdotool";
export type ChineseScript =
  | "as_transcribed"
  | "simplified"
  | "traditional_tw"
  | "traditional_hk";
export type TranscribeAcceleratorSetting =
  | "auto"
  | "cpu"
  | "gpu";
export type VadBackend =
  | "silero"
  | "earshot";
export type LanguageDetectionMode =
  | "when_needed"
  | "always";
export type OverlayStyle =
  | "none"
  | "minimal"
  | "live";
export type AppSettings = {
  settings_schema_version?: number;
  dictation_mode: DictationMode;
  history_enabled: boolean;
  history_policy_revision?: number;
  history_retention_days: number | null;
  suggestions_enabled: boolean;
  bindings?: Record<string, ShortcutBinding>;
  shortcut_activation?: ShortcutActivation;
  hold_threshold_ms?: number;
  audio_feedback?: boolean;
  audio_feedback_end?: boolean | null;
  audio_feedback_volume?: number;
  sound_theme?: SoundTheme;
  start_hidden?: boolean;
  autostart_enabled?: boolean;
  update_checks_enabled?: boolean;
  show_whats_new_on_update?: boolean;
  whats_new_last_seen_version?: string;
  selected_model?: string;
  onboarding_completed?: boolean;
  always_on_microphone?: boolean;
  selected_microphone?: string | null;
  selected_channel?: number | null;
  clamshell_microphone?: string | null;
  selected_output_device?: string | null;
  translate_to_english?: boolean;
  selected_language?: string;
  spoken_languages?: Array<string>;
  overlay_position?: OverlayPosition;
  debug_mode?: boolean;
  log_level?: LogLevel;
  custom_words?: Array<string>;
  model_unload_timeout?: ModelUnloadTimeout;
  history_limit?: number;
  recording_retention_period?: RecordingRetentionPeriod;
  paste_method?: PasteMethod;
  clipboard_handling?: ClipboardHandling;
  auto_submit?: boolean;
  auto_submit_key?: AutoSubmitKey;
  post_process_enabled?: boolean;
  post_process_provider_id?: string;
  post_process_providers?: Array<PostProcessProvider>;
  post_process_api_keys?: Record<string, string>;
  post_process_models?: Record<string, string>;
  post_process_prompts?: Array<LLMPrompt>;
  post_process_selected_prompt_id?: string | null;
  mute_while_recording?: boolean;
  append_trailing_space?: boolean;
  app_language?: string;
  theme?: Theme;
  experimental_enabled?: boolean;
  lazy_stream_close?: boolean;
  airpods_mode?: boolean;
  keyboard_implementation?: KeyboardImplementation;
  show_tray_icon?: boolean;
  paste_delay_ms?: number;
  paste_delay_after_ms?: number;
  reliable_paste?: boolean;
  typing_tool?: TypingTool;
  external_script_path?: string | null;
  filler_word_removal_enabled?: boolean;
  custom_filler_words?: Array<string> | null;
  chinese_script?: ChineseScript;
  transcribe_accelerator?: TranscribeAcceleratorSetting;
  transcribe_gpu_device?: string | null;
  extra_recording_buffer_ms?: number;
  vad_enabled?: boolean;
  vad_backend?: VadBackend;
  long_form_chunking?: boolean;
  language_detection?: LanguageDetectionMode;
  language_detection_window_secs?: number;
  overlay_style?: OverlayStyle;
};
export type AudioDevice = {
  index: string;
  name: string;
  is_default: boolean;
};
export type PermissionAccess =
  | "allowed"
  | "denied"
  | "unknown";
export type WindowsMicrophonePermissionStatus = {
  supported: boolean;
  overall_access: PermissionAccess;
  device_access: PermissionAccess;
  app_access: PermissionAccess;
  desktop_app_access: PermissionAccess;
};
export type RecoveryList = {
  pendingRevision: string;
  entries: Array<RecoveryEntry>;
};
export type RecoveryText = {
  text: string;
};
export type HistoryCursor = {
  createdAt: string;
  id: string;
};
export type HistoryQuery = {
  search?: string | null;
  appLabel?: string | null;
  from?: string | null;
  to?: string | null;
  cursor?: HistoryCursor | null;
  limit: number;
};
export type HistoryRow = {
  id: string;
  hasReady: boolean;
  revision: string;
  createdAt: string;
  appLabel: string | null;
  preview: string;
  durationMs?: number | null;
  wordCount: number;
  delivery: string;
  reported: boolean;
};
export type HistoryPage = {
  entries: Array<HistoryRow>;
  nextCursor: HistoryCursor | null;
};
export type ResultTextPage = {
  text: string;
  offset: string;
  nextOffset: string | null;
  graphemeBoundaries: Array<string>;
};

export interface Events {
  "notices-changed": NoticesChanged;
  "transcription-complete-event": TranscriptionCompleteEvent;
  "model-state-changed": ModelStateChanged;
  "stream-text-event": StreamTextEvent;
  "stream-phase-event": StreamPhaseEvent;
  "transcription-job": TranscriptionJob;
  "product-state": ProductSnapshot;
  "capture-state": CaptureView;
  "capture-signal": CaptureSignal;
  "microphone-test-state": MicrophoneTestView;
  "access-state": AccountView;
  "settings-changed": SettingChange;
  "theme-changed": string;
}

export interface Commands {
  begin_dictation: { arguments: { style: CaptureStyle; }; result: OperationToken };
  cancel_capture: { arguments: { token: OperationToken; }; result: OperationOutcome };
  cancel_operation: { arguments: {}; result: null };
  change_app_language_setting: { arguments: { language: string; }; result: null };
  change_audio_feedback_setting: { arguments: { enabled: boolean; }; result: null };
  change_mute_while_recording_setting: { arguments: { enabled: boolean; }; result: null };
  change_recording_cue_setting: { arguments: { atEnd: boolean; enabled: boolean; }; result: null };
  change_selected_language_setting: { arguments: { language: string; }; result: null };
  change_theme_setting: { arguments: { theme: string; }; result: null };
  clear_history: { arguments: {}; result: null };
  complete_onboarding: { arguments: {}; result: null };
  confirm_ordinary_paste: { arguments: { id: string; revision: string; }; result: boolean };
  copy_result: { arguments: { id: string; revision: string; variant: ResultVariant; }; result: null };
  delete_history_entry: { arguments: { id: string; }; result: null };
  dictation_copy_surface: { arguments: { revision: string; active: boolean; }; result: null };
  dictation_indicator_action: { arguments: { revision: string; action: IndicatorAction; }; result: null };
  discard_recording: { arguments: { id: string; expectedRevision: string; }; result: null };
  dismiss_notice: { arguments: { source: NoticeSource; code: NoticeCode; }; result: null };
  dismiss_overlay_notice: { arguments: {}; result: null };
  get_active_notices: { arguments: {}; result: Array<Notice> };
  get_app_settings: { arguments: {}; result: AppSettings };
  get_available_microphones: { arguments: {}; result: Array<AudioDevice> };
  get_windows_microphone_permission_status: { arguments: {}; result: WindowsMicrophonePermissionStatus };
  history_policy_snapshot: { arguments: {}; result: HistoryPolicy };
  last_result: { arguments: {}; result: ResultView | null };
  list_recoveries: { arguments: {}; result: RecoveryList };
  open_microphone_privacy_settings: { arguments: {}; result: null };
  ordinary_result_copied: { arguments: { id: unknown | null; revision: unknown | null; }; result: boolean };
  preview_recovery_audio: { arguments: { id: string; expectedRevision: string; }; result: RecoveryText };
  product_settings_patch: { arguments: { patch: ProductSettingsPatch; expectedRevision: string; }; result: ProductSettings };
  product_snapshot: { arguments: {}; result: ProductSnapshot };
  query_history: { arguments: { query: HistoryQuery; }; result: HistoryPage };
  read_result: { arguments: { id: string; revision: string; variant: ResultVariant; offset: string; limit: number; }; result: ResultTextPage };
  request_original: { arguments: { token: OperationToken; }; result: null };
  result_snapshot: { arguments: { resultId: string; }; result: ResultView };
  set_history_policy: { arguments: { enabled: boolean; retention: number | null; }; result: HistoryPolicy };
  set_without_saving: { arguments: { enabled: boolean; }; result: null };
  show_main_window_command: { arguments: {}; result: null };
  stop_capture: { arguments: { token: OperationToken; }; result: null };
}
