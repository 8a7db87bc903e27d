// What is new in a version, and how it gets here without disturbing anybody.

import { useEffect } from "react";

import type { UpdateView } from "../bindings";
import { Dialog } from "../controls/dialog";
import { listen, tell } from "../core/bridge";
import { useText } from "../texts";
import { draftHasText } from "./dictations/draft";
import { isAtRest, usePossibleProduct } from "./shared/product";
import { isWorking, UpdateStatus, useUpdates } from "./shared/updates";
import "./update_dialog.css";

const OTHERS = "dialog:modal:not(:has(.update)), [role=listbox], [role=menu], [aria-busy=true]";
const FIELDS =
  "textarea, [contenteditable=true], input:is(:not([type]), [type=text], [type=password], [type=email], [type=tel], [type=number], [type=search])";

/** Something would be lost, or torn out of somebody's hands, if the program ended now. */
function isPageInUse(): boolean {
  const seen = (selector: string) =>
    [...document.querySelectorAll<HTMLInputElement>(selector)].filter((one) =>
      one.checkVisibility(),
    );
  return (
    location.hash.startsWith("#setup") ||
    seen(OTHERS).length > 0 ||
    seen(FIELDS).some((field) => !field.readOnly && field.value !== "")
  );
}

function useBlocked(): () => string | undefined {
  const { value: product } = usePossibleProduct();
  return () => {
    if (draftHasText()) return "v7.updDraft";
    const isFree =
      product?.onboardingComplete &&
      isAtRest(product) &&
      !product.pendingReplay &&
      !["opening", "ready"].includes(product.microphoneTest?.state ?? "") &&
      !["checking", "preparing", "downloading"].includes(product.preparation?.phase ?? "");
    return isFree && !isPageInUse() ? undefined : "v7.updBusy";
  };
}

export function UpdateDialog() {
  const { view, panel, show } = useUpdates();
  const blocked = useBlocked();
  // The core has found that nobody is at the computer.
  useEffect(
    () =>
      listen("desktop-update-idle", () => {
        if (!panel && !blocked()) tell("desktop_update", { action: "background" });
      }),
    [panel, blocked],
  );
  if (!view || !panel) return null;
  const close = () => show(undefined);
  return panel === "release" ? (
    <Release view={view} blocked={blocked()} close={close} />
  ) : (
    <Installed view={view} close={close} />
  );
}

interface Properties {
  view: UpdateView;
  close(): void;
}

const Notes = ({ notes }: { notes: string[] }) => (
  <ul className="update" dir="auto">
    {notes.map((note) => (
      <li key={note}>{note}</li>
    ))}
  </ul>
);

function Installed({ view, close }: Properties) {
  const t = useText();
  return (
    <Dialog title={t("v7.updNotes")} close={close}>
      <Notes notes={view.installedNotes} />
      <div className="buttons">
        <button type="button" className="btn" onClick={close}>
          {t("v7.close")}
        </button>
      </div>
    </Dialog>
  );
}

function Release({ view, blocked, close }: Properties & { blocked: string | undefined }) {
  const t = useText();
  const { act, refused } = useUpdates();
  const { phase, portable, version } = view;
  const installs = phase === "ready" && !portable;
  const refusal = installs ? (blocked ?? (refused && "v7.updBusy")) : undefined;
  const next = portable ? "v7.updPortable" : installs ? "v7.updRestart" : "v7.updDownloadNote";
  const label = installs
    ? "v7.updNow"
    : phase === "modelsDeferred"
      ? "v7.updRetryDownload"
      : "v7.download";
  return (
    <Dialog
      title={[t("v7.updRelease"), version].filter(Boolean).join(" ")}
      close={close}
      busy={phase === "installing"}
    >
      <Notes notes={view.notes} />
      {version && !isWorking(view) && phase !== "modelsDeferred" && <p>{t(next)}</p>}
      {refusal && <p role="alert">{t(refusal)}</p>}
      <UpdateStatus view={view} />
      <div className="buttons">
        <button type="button" className="btn" disabled={phase === "installing"} onClick={close}>
          {t(version && !isWorking(view) ? "v7.updLater" : "v7.close")}
        </button>
        {version && !isWorking(view) && (
          <button
            type="button"
            className="btn primary"
            disabled={installs && blocked !== undefined}
            onClick={() => act(installs ? "install" : "download")}
          >
            {t(label)}
          </button>
        )}
      </div>
    </Dialog>
  );
}
