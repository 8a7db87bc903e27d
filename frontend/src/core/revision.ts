// Revisions travel as decimal text, since they may be larger than the numbers that a page can hold.

import { z } from "zod";

import type { DictationId } from "../bindings";

export const identifier = z.string().uuid();

const LARGEST = "18446744073709551615";

export const revision = z.string().superRefine((text, context) => {
  const valid =
    /^(0|[1-9][0-9]{0,19})$/.test(text) && (text.length < LARGEST.length || text <= LARGEST);
  // Fatal: nothing that reckons with it may see it.
  if (!valid) context.addIssue({ code: "custom", message: "Invalid revision", fatal: true });
});

export function newer(revision: string, than: string | null): boolean {
  return than === null || BigInt(revision) > BigInt(than);
}

/** A missing token equals nothing, not even another missing one. */
export function sameToken(one?: DictationId | null, other?: DictationId | null): boolean {
  return !!one && !!other && one.id === other.id && one.generation === other.generation;
}
