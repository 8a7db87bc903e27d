// A text that the user wants to insert again: it waits for its key, wherever they go.

import { Repeat2 } from "lucide-react";
import { useCallback, useEffect, useState } from "react";

import type { ReplayIntent } from "../bindings";
import { useAction } from "../controls/hooks";
import { call } from "../core/bridge";
import { useText } from "../texts";
import "./replay.css";
import { usePossibleProduct } from "./shared/product";

export function Replay() {
  const { value: product } = usePossibleProduct();
  const pending = product?.shortcuts.repeatLast === "available" && product.pendingReplay;
  return (
    <div className="replay" role="status">
      {pending && <Waiting key={pending.intentId} intent={pending} />}
    </div>
  );
}

function Waiting({ intent: { intentId, expiresAfterMs } }: { intent: ReplayIntent }) {
  const t = useText();
  const [isOver, setOver] = useState(false);
  const [lasts] = useState(Number(expiresAfterMs));
  const { busy, failed, run } = useAction();
  const cancel = useCallback(
    () =>
      void run(() => call("cancel_result_replay", { intentId })).then(
        (done) => done && setOver(true),
      ),
    [run, intentId],
  );
  useEffect(() => {
    const timer = setTimeout(() => setOver(true), lasts);
    return () => clearTimeout(timer);
  }, [lasts]);
  useEffect(() => {
    if (isOver) return;
    const pressed = ({ key }: KeyboardEvent) => key === "Escape" && cancel();
    document.addEventListener("keydown", pressed);
    return () => document.removeEventListener("keydown", pressed);
  }, [isOver, cancel]);

  if (isOver) return null;
  return (
    <article className="floating">
      <Repeat2 size={20} aria-hidden="true" />
      <p>{t(failed ? "consumer.recording.failed" : "consumer.texts.replayHelp")}</p>
      <button type="button" className="btn" disabled={busy} onClick={cancel}>
        {t("v7.cancel")}
      </button>
    </article>
  );
}
