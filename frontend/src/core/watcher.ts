// Follows the running dictation and the product snapshot for as long as a page shows them.

import type { DictationView, Snapshot } from "../bindings";
import { call, listen } from "./bridge";
import { CaptureRegister } from "./capture_register";
import { newer } from "./revision";

export interface Watcher {
  /** Reads the snapshot now, for instance after a command failed. */
  refresh(): Promise<void>;
  dispose(): void;
}

interface Listener {
  onCapture(capture: DictationView | null): void;
  /** `captureRevision` is the capture's revision in the snapshot as it came. */
  onSnapshot(snapshot: Snapshot, captureRevision: string): void;
  onFailure?(): void;
}

export function watchProduct({ onCapture, onSnapshot, onFailure }: Listener): Watcher {
  const capture = new CaptureRegister();
  const leftScopes = new Set<string>();
  let held: Snapshot | null = null;
  let closed = false;

  function apply(snapshot: Snapshot, wasRead: boolean) {
    if (closed || leftScopes.has(snapshot.accountScopeId)) return;
    const isNewer = newer(snapshot.revision, held?.revision ?? null);
    const scopeChanged = held !== null && held.accountScopeId !== snapshot.accountScopeId;
    if (held && scopeChanged) {
      if (!isNewer) return;
      leftScopes.add(held.accountScopeId);
    }
    const captureRevision = snapshot.domainRevisions.capture;
    const accepted = capture.set(snapshot.capture, captureRevision, wasRead);
    if (isNewer) {
      held = snapshot;
      onSnapshot({ ...snapshot, capture: capture.read() }, captureRevision);
    }
    if (accepted || scopeChanged) onCapture(capture.read());
  }

  async function refresh() {
    try {
      apply(await call("product_snapshot", {}), true);
    } catch {
      if (!closed && !held) onFailure?.();
    }
  }

  const ends = [
    listen("product-state", (snapshot) => apply(snapshot, false)),
    listen("capture-state", (view) => {
      if (!closed && capture.set(view, view.revision)) onCapture(capture.read());
    }),
  ];
  void refresh();
  return {
    refresh,
    dispose() {
      closed = true;
      for (const end of ends) end();
    },
  };
}
