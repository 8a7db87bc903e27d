// What the dialogs of one dictation share.

import type { Action } from "../../../controls/hooks";
import { readResult } from "../../../core/commands";
import { useText } from "../../../texts";
import { readText } from "../stored_texts";

export async function readTexts(id: string) {
  const result = await readResult(id);
  const original = await readText(result, "original");
  return { result, original, ready: result.hasReady ? await readText(result, "ready") : original };
}

export type Texts = Awaited<ReturnType<typeof readTexts>>;

/** What the user does with it: one thing at a time, whose outcome they are told. */
export interface Work extends Pick<Action, "busy" | "failed"> {
  /** The key of what to say. */
  notice: string;
  /** The work answers that key. */
  run(work: () => Promise<string>): Promise<boolean>;
}

export const closeDictation = () => {
  location.hash = "texts";
};

export function Outcome({ of: { notice, failed } }: { of: Work }) {
  const t = useText();
  if (failed) return <p role="alert">{t("v7.failed")}</p>;
  return notice && <p role="status">{t(notice)}</p>;
}
