// Whether a dictated text has arrived in the window in front. Only the core can tell, after a moment.

import { useEffect, useState } from "react";

import type { ResultView } from "../bindings";
import { call } from "../core/bridge";

/** How long the core may take to tell whether a paste arrived, and whether the text was copied. */
const PASTE_TIMEOUT = 1850;
const COPY_TIMEOUT = 900;
/** So that "inserted" doesn't follow the paste itself too closely to be noticed. */
const CONFIRMED_DELAY = 140;

const PASTED = ["ordinary_paste_sent_unverified", "ordinary_dispatch_pending"];
const isPasted = ({ delivery }: ResultView) =>
  delivery.kind === "uncertain" && PASTED.includes(delivery.reason);
const mayBeCopied = (result: ResultView) =>
  result.completeness === "complete" &&
  (isPasted(result) ||
    result.delivery.kind === "manual" ||
    (result.delivery.kind === "uncertain" &&
      result.delivery.reason === "ordinary_dispatch_uncertain"));

/** "offer": the user may copy it. "copied": it lies on the clipboard already. */
export type Arrival = "checking" | "arrived" | "copied" | "offer";

const pause = (time: number) => new Promise<void>((later) => setTimeout(later, time));

async function findOut(
  result: ResultView,
  settle: (arrival: Arrival) => void,
  end: AbortSignal,
): Promise<void> {
  const { id, revision } = result;
  if (isPasted(result)) {
    const arrived = call("confirm_ordinary_paste", { id, revision }).catch(() => false);
    if (await Promise.race([arrived, pause(PASTE_TIMEOUT)])) {
      await pause(CONFIRMED_DELAY);
      return settle("arrived");
    }
  }
  if (!mayBeCopied(result)) return settle("offer");
  if (end.aborted) return;
  // A later answer still counts.
  const waited = setTimeout(() => settle("offer"), COPY_TIMEOUT);
  const copied = await call("ordinary_result_copied", { id, revision }).catch(() => false);
  clearTimeout(waited);
  settle(copied ? "copied" : "offer");
}

/** Of one revision of a result. Only an `ordinary` dictation goes into the window in front. */
export function useArrival(result: ResultView, ordinary: boolean): Arrival {
  const isOpen = ordinary && (isPasted(result) || mayBeCopied(result));
  const [arrival, settle] = useState<Arrival>(
    result.delivery.kind === "verified" ? "arrived" : isOpen ? "checking" : "offer",
  );
  useEffect(() => {
    if (!isOpen) return;
    const end = new AbortController();
    void findOut(result, settle, end.signal);
    return () => end.abort();
  }, []);
  return arrival;
}
