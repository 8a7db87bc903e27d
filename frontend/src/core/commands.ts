// Commands whose answer must fit what was asked.

import type { DictationOutcome, DictationId, ResultView } from "../bindings";
import { call } from "./bridge";
import { sameToken } from "./revision";

export async function cancelCapture(token: DictationId): Promise<DictationOutcome> {
  const reply = await call("cancel_capture", { token });
  if (!sameToken(reply.token, token) || reply.operationId !== token.id)
    throw new Error("Capture cancellation belongs to another operation");
  return reply;
}

export async function readResult(resultId: string): Promise<ResultView> {
  const reply = await call("result_snapshot", { resultId });
  if (reply.id !== resultId) throw new Error("Mismatched result handle");
  return reply;
}
