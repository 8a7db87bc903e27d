// Holds the newest state of the running dictation. States reach a page on two roads, alone and
// inside snapshots, and may overtake each other there.

import type { DictationPhase, DictationView, DictationId } from "../bindings";
import { newer, sameToken } from "./revision";

/** How far a dictation has come; a state of the same dictation never goes back. */
const RANK: Record<DictationPhase, number> = {
  opening: 0,
  quiet: 1,
  speech: 1,
  stopping: 2,
  processing: 3,
  publishing: 4,
  proposal: 5,
  manual: 5,
  retained: 5,
  idle: 6,
};

const longer = (one: string, than: string | null) => than === null || BigInt(one) > BigInt(than);

export class CaptureRegister {
  #value: DictationView | null = null;
  #revision: string | null = null;
  #latest: DictationId | null = null;

  read = () => this.#value;
  revision = () => this.#revision;

  /** Answers whether the register changed. */
  set(value: DictationView | null, revision: string, fromSnapshot = false): boolean {
    const held = this.#value;
    if (!value) return this.#store(null, revision);
    const bothIdle = !value.token && !held?.token;
    const same = held !== null && (bothIdle || sameToken(value.token, held.token));

    // The clock of a running dictation runs on without a new revision.
    if (
      fromSnapshot &&
      held &&
      same &&
      value.revision === this.#revision &&
      value.phase === held.phase &&
      (held.phase === "quiet" || held.phase === "speech") &&
      value.elapsedMs !== null &&
      longer(value.elapsedMs, held.elapsedMs)
    ) {
      this.#value = { ...held, elapsedMs: value.elapsedMs };
      return true;
    }

    if (value.token && this.#latest && !newer(value.token.generation, this.#latest.generation)) {
      const goesOn =
        !!held?.token &&
        sameToken(value.token, this.#latest) &&
        RANK[value.phase] >= RANK[held.phase];
      if (!goesOn) return false;
    }

    let next = value;
    if (held?.token && same && held.elapsedMs !== null) {
      const stopped = RANK[held.phase] >= RANK.stopping;
      if (stopped || value.elapsedMs === null || longer(held.elapsedMs, value.elapsedMs))
        next = { ...value, elapsedMs: held.elapsedMs };
    }
    if (this.#store(next, revision)) {
      this.#latest = next.token ?? this.#latest;
      return true;
    }
    // Too late to be shown, yet it tells that states of still older dictations are out of date.
    if (
      !newer(value.revision, this.#revision) &&
      !held?.token &&
      value.token &&
      newer(value.token.generation, this.#latest?.generation ?? null)
    )
      this.#latest = value.token;
    return false;
  }

  #store(value: DictationView | null, revision: string): boolean {
    if (!newer(revision, this.#revision)) return false;
    this.#value = value;
    this.#revision = revision;
    return true;
  }
}
