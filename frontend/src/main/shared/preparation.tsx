// The speech model's card: what there is to know of it, and the one thing to do about it.

import { createContext, useContext, type ReactNode } from "react";

import { useAction } from "../../controls/hooks";
import { usePreparation, type Preparation, type Wish } from "../../controls/preparation";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import "./preparation.css";
import { usePossibleProduct } from "./product";

const Context = createContext<Preparation | null>(null);

export function PreparationProvider({ children }: { children: ReactNode }) {
  const { value } = usePossibleProduct();
  return (
    <Context.Provider value={usePreparation(value?.preparation ?? null)}>
      {children}
    </Context.Provider>
  );
}
export const useModel = () => useContext(Context)!;

export function act(wish: Wish): Promise<unknown> {
  switch (wish.kind) {
    case "download":
      return call("start_preparation_v7", {});
    case "confirm":
      return call("confirm_download_v7", { id: wish.id, revision: wish.revision });
    case "pause":
      return call("pause_preparation", { id: wish.id });
    case "resume":
      return call("resume_preparation", { id: wish.id });
  }
}

/** As a row, or as the block that stands in the place of how to dictate. */
export function PreparationCard({ kind }: { kind: "row" | "block" }) {
  const t = useText();
  const {
    phase,
    status,
    resumed,
    icon: Icon,
    detail,
    size,
    percent,
    action,
    ...model
  } = useModel();
  const { busy, failed, run } = useAction();
  const told = ["downloading", "paused"].includes(phase) && size !== detail ? size : "";
  const isBlock = kind === "block";
  const Title = isBlock ? "h2" : "strong";
  const title = isBlock && phase === "downloading" && !resumed ? t("v7.preparing") : model.title;
  return (
    <div className={`preparation preparation-${kind}`} data-status={status}>
      {!isBlock && <Icon size={19} aria-hidden="true" />}
      <div role="status" className="preparation-text">
        <Title>{title}</Title>
        <small>{[told, detail].filter(Boolean).join(" · ")}</small>
      </div>
      {percent !== null && (
        <div className="preparation-progress">
          <progress aria-label={t("v7.download")} max={100} value={percent} />
          <span>{percent}%</span>
        </div>
      )}
      {action && (
        <button
          type="button"
          className={isBlock ? "btn primary" : "btn"}
          disabled={busy}
          onClick={() => void run(() => act(action.wish))}
        >
          <action.icon size={15} aria-hidden="true" />
          {t(action.label)}
        </button>
      )}
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </div>
  );
}
