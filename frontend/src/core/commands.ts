// The commands of the core that the pages call. Each answer is checked against its shape, and
// against what was asked, before a view sees it.

import { z } from "zod";

import { invoke, listen } from "./bridge";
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

const cancellation = z.object({
  token: operationToken,
  operationId: z.string().uuid(),
  recoveryId: z.string().uuid().nullish(),
  outcome: z.enum(["accepted_before_commit", "delivery_revoked_after_commit", "already_terminal"]),
});
export type Cancellation = z.infer<typeof cancellation>;

export const notice = z.object({
  code: z.string(),
  level: z.enum(["error", "warning"]),
  source: z.enum(["dictation", "file", "model", "autostart"]),
  detail: z.string().nullish(),
  token: operationToken.nullish().catch(null),
  savedAudio: z.enum(["none", "recoverable"]).nullish(),
});
export type Notice = z.infer<typeof notice>;

const appSettings = z.object({
  theme: z.enum(["system", "light", "dark"]).catch("system"),
  app_language: z.string().catch(""),
});

const audioDevice = z.object({ index: z.string(), name: z.string(), is_default: z.boolean() });

const microphones = z.array(audioDevice);

export const core = {
  async productSnapshot(): Promise<ProductSnapshot> {
    return productSnapshot.parse(await invoke("product_snapshot"));
  },
  async appSettings() {
    return appSettings.parse(await invoke("get_app_settings"));
  },
  async activeNotices(): Promise<Notice[]> {
    return z.array(notice).parse(await invoke("get_active_notices"));
  },
  async microphones() {
    return microphones.parse(await invoke("get_available_microphones"));
  },

  async beginDictation(style: "Hold" | "HandsFree"): Promise<OperationToken> {
    return operationToken.parse(await invoke("begin_dictation", { style, draftField: null }));
  },
  async stopCapture(token: OperationToken): Promise<void> {
    await invoke("stop_capture", { token });
  },
  async requestOriginal(token: OperationToken): Promise<void> {
    await invoke("request_original", { token });
  },
  async cancelCapture(token: OperationToken): Promise<Cancellation> {
    const reply = cancellation.parse(await invoke("cancel_capture", { token }));
    if (!sameToken(reply.token, token) || reply.operationId !== token.id)
      throw new Error("Capture cancellation belongs to another operation");
    return reply;
  },

  async lastResult(): Promise<ResultView | null> {
    return resultView.nullable().parse(await invoke("last_result"));
  },
  async result(resultId: string): Promise<ResultView> {
    const reply = resultView.parse(await invoke("result_snapshot", { resultId }));
    if (reply.id !== resultId) throw new Error("Mismatched result handle");
    return reply;
  },
  async copyResult(result: ResultView, variant: ResultVariant): Promise<void> {
    await invoke("copy_result", { id: result.id, revision: result.revision, variant });
  },
  async confirmPaste({ id, revision }: ResultView): Promise<boolean> {
    return z.boolean().parse(await invoke("confirm_ordinary_paste", { id, revision }));
  },
  async alreadyCopied({ id, revision }: ResultView): Promise<boolean> {
    return z.boolean().parse(await invoke("ordinary_result_copied", { id, revision }));
  },

  async previewRecovery(id: string, expectedRevision: string): Promise<string> {
    const reply = z.object({ text: z.string().regex(/\S/) });
    return reply.parse(await invoke("preview_recovery_audio", { id, expectedRevision })).text;
  },
  async discardRecovery(id: string, expectedRevision: string): Promise<void> {
    await invoke("discard_recording", { id, expectedRevision });
  },

  async openMicrophoneSettings(): Promise<void> {
    await invoke("open_microphone_privacy_settings");
  },

  /** From the recording indicator alone; nobody waits for these two. */
  indicatorAction(revision: string, action: "dismiss" | "settings"): void {
    invoke("dictation_indicator_action", { revision, action }).catch(() => {});
  },
  copySurface(revision: string, active: boolean): void {
    invoke("dictation_copy_surface", { revision, active }).catch(() => {});
  },
};

/** Drops payloads that don't have the shape. */
function follow<T>(event: string, shape: z.ZodType<T, z.ZodTypeDef, unknown>) {
  return (handler: (payload: T) => void) =>
    listen(event, (payload) => {
      const read = shape.safeParse(payload);
      if (read.success) handler(read.data);
    });
}

export const events = {
  productState: follow<ProductSnapshot>("product-state", productSnapshot),
  captureState: follow<CaptureView>("capture-state", captureView),
  captureSignal: follow<CaptureSignal>("capture-signal", captureSignal),
  noticesChanged: follow("notices-changed", z.object({ notices: z.array(notice) })),
  themeChanged: follow("theme-changed", z.string()),
};
