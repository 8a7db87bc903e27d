// The commands of the core that the pages call. Each answer is checked against its shape, and
// against what was asked, before a view sees it.

import { z } from "zod";

import type { NoticeCode } from "../bindings";
import { call, listen } from "./bridge";
import { operationToken, sameToken, type OperationToken } from "./revision";
import {
  captureSignal,
  captureView,
  productSnapshot,
  resultView,
  type CaptureSignal,
  type CaptureView,
  type ProductSnapshot,
  type ResultVariant,
  type ResultView,
} from "./state";

const nothing = z.null();

const cancellation = z.object({
  token: operationToken,
  operationId: z.string().uuid(),
  recoveryId: z.string().uuid().nullish(),
  outcome: z.enum(["accepted_before_commit", "delivery_revoked_after_commit", "already_terminal"]),
});
export type Cancellation = z.infer<typeof cancellation>;

const notice = z.object({
  code: z.custom<NoticeCode>((code) => typeof code === "string"),
  level: z.enum(["error", "warning"]),
  source: z.enum(["dictation", "file", "model", "autostart"]),
  detail: z.string().nullish(),
  token: z
    .object({ id: z.string(), generation: z.string() })
    .nullish()
    .transform((token) => operationToken.safeParse(token).data ?? null),
  savedAudio: z.enum(["none", "recoverable"]).nullish(),
});
export type Notice = z.infer<typeof notice>;

const appSettings = z.object({
  theme: z.enum(["system", "light", "dark"]).catch("system"),
  app_language: z.string().catch(""),
});

const microphones = z.array(
  z.object({ index: z.string(), name: z.string(), is_default: z.boolean() }),
);

const recoveryText = z.object({ text: z.string().regex(/\S/) });

export const core = {
  productSnapshot: () => call("product_snapshot", {}, productSnapshot),
  appSettings: () => call("get_app_settings", {}, appSettings),
  activeNotices: () => call("get_active_notices", {}, z.array(notice)),
  dismissNotice({ source, code }: Notice): void {
    call("dismiss_notice", { source, code }, nothing).catch(() => {});
  },
  microphones: () => call("get_available_microphones", {}, microphones),
  openMicrophoneSettings: () => call("open_microphone_privacy_settings", {}, nothing),

  beginDictation: (style: "Hold" | "HandsFree") =>
    call("begin_dictation", { style }, operationToken),
  stopCapture: (token: OperationToken) => call("stop_capture", { token }, nothing),
  requestOriginal: (token: OperationToken) => call("request_original", { token }, nothing),
  async cancelCapture(token: OperationToken): Promise<Cancellation> {
    const reply = await call("cancel_capture", { token }, cancellation);
    if (!sameToken(reply.token, token) || reply.operationId !== token.id)
      throw new Error("Capture cancellation belongs to another operation");
    return reply;
  },

  lastResult: () => call("last_result", {}, resultView.nullable()),
  async result(resultId: string): Promise<ResultView> {
    const reply = await call("result_snapshot", { resultId }, resultView);
    if (reply.id !== resultId) throw new Error("Mismatched result handle");
    return reply;
  },
  copyResult: ({ id, revision }: ResultView, variant: ResultVariant) =>
    call("copy_result", { id, revision, variant }, nothing),
  confirmPaste: ({ id, revision }: ResultView) =>
    call("confirm_ordinary_paste", { id, revision }, z.boolean()),
  alreadyCopied: ({ id, revision }: ResultView) =>
    call("ordinary_result_copied", { id, revision }, z.boolean()),

  previewRecovery: async (id: string, expectedRevision: string) =>
    (await call("preview_recovery_audio", { id, expectedRevision }, recoveryText)).text,
  discardRecovery: (id: string, expectedRevision: string) =>
    call("discard_recording", { id, expectedRevision }, nothing),

  /** From the recording indicator alone; nobody waits for these two. */
  indicatorAction(revision: string, action: "dismiss" | "settings"): void {
    call("dictation_indicator_action", { revision, action }, nothing).catch(() => {});
  },
  copySurface(revision: string, active: boolean): void {
    call("dictation_copy_surface", { revision, active }, nothing).catch(() => {});
  },
};

export const events = {
  productState: (handler: (snapshot: ProductSnapshot) => void) =>
    listen("product-state", productSnapshot, handler),
  captureState: (handler: (capture: CaptureView) => void) =>
    listen("capture-state", captureView, handler),
  captureSignal: (handler: (signal: CaptureSignal) => void) =>
    listen("capture-signal", captureSignal, handler),
  noticesChanged: (handler: (change: { notices: Notice[]; raised: Notice | null }) => void) =>
    listen(
      "notices-changed",
      z.object({ notices: z.array(notice), raised: notice.nullable() }),
      handler,
    ),
  settingsChanged: (handler: (change: { setting: string }) => void) =>
    listen("settings-changed", z.object({ setting: z.string(), value: z.unknown() }), handler),
  themeChanged: (handler: (theme: string) => void) =>
    listen("theme-changed", z.string(), handler),
};
