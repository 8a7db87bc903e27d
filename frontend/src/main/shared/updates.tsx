// Newer versions of the program, and of its speech model.

import { createContext, useCallback, useContext, useEffect, useState, type ReactNode } from "react";

import type { UpdateView } from "../../bindings";
import { useLast, useLoaded } from "../../controls/hooks";
import { call, tell } from "../../core/bridge";
import { useText } from "../../texts";

/** What "update_dialog.tsx" shows: the newer version, or what is new in this one. */
export type Panel = "release" | "installed";

interface Updates {
  /** Missing until it is known, and where nobody publishes newer versions. */
  view?: UpdateView;
  models?: UpdateView["models"];
  /** The last thing that people wanted couldn't be done, as somebody dictates. */
  refused: boolean;
  /** They have asked whether there is a newer version. */
  asked: boolean;
  act(action: "check" | "download" | "install" | "read"): void;
  panel?: Panel;
  show(panel?: Panel): void;
  reload(): Promise<void>;
}

const Context = createContext<Updates | null>(null);
export const useUpdates = () => useContext(Context)!;

export const isWorking = ({ phase }: UpdateView) =>
  ["checking", "downloading", "preparingModels", "installing"].includes(phase);

export function UpdatesProvider({ children }: { children: ReactNode }) {
  const loaded = useLoaded(
    () => call("desktop_update", { action: "status" }),
    ["desktop-update-state"],
  );
  const known = useLast(loaded);
  const view = known?.phase === "disabled" ? undefined : known;
  const { reload } = loaded;
  const [panel, show] = useState<Panel>();
  const [asked, setAsked] = useState(false);
  const [refused, setRefused] = useState(false);

  // The answer comes when all is done. Until then the view tells how it goes.
  const act = useCallback<Updates["act"]>(
    (action) => {
      setRefused(false);
      if (action === "check" || action === "download") setAsked(true);
      const done = call("desktop_update", { action }).then(({ busy, portable, phase }) => {
        setRefused(busy);
        // Its archive is shown in the file manager.
        if (action === "download" && portable && phase === "ready") show(undefined);
      });
      void done.catch(() => {}).then(reload);
    },
    [reload],
  );

  const isPublished = view !== undefined;
  useEffect(() => {
    if (!isPublished) return;
    const online = () => tell("desktop_update", { action: "online" });
    window.addEventListener("online", online);
    return () => window.removeEventListener("online", online);
  }, [isPublished]);

  return (
    <Context.Provider
      value={{ view, models: known?.models, refused, asked, act, panel, show, reload }}
    >
      {children}
    </Context.Provider>
  );
}

const STATUS: Partial<Record<UpdateView["phase"], string>> = {
  idle: "v7.updCurrent",
  checking: "v7.updChecking",
  downloading: "v7.updProgress",
  preparingModels: "v7.updPreparingModels",
  modelsDeferred: "v7.updModelsDeferred",
  installing: "v7.updInstalling",
  error: "v7.updFailed",
};

/** One line about what goes on, and what the user can do about a failure. */
export function UpdateStatus({ view }: { view: UpdateView }) {
  const t = useText();
  const { phase, progress, portable, missingPackages: packages, missingBytes } = view;
  const goesOn = phase === "downloading" || phase === "preparingModels";
  const isExplained = phase === "error" && (packages || missingBytes);
  const line = !isExplained && STATUS[phase];
  return (
    <div className="update-status" role="status">
      {line && (
        <p>
          {t(line)}
          {goesOn && progress > 0 && ` · ${progress}%`}
          {goesOn && !portable && `. ${t("v7.updCanDictate")}`}
        </p>
      )}
      {packages && (
        <>
          <p>{t("v7.updPackages")}</p>
          <code>sudo apt install {packages}</code>
        </>
      )}
      {missingBytes && (
        <p>
          {t("v7.progress_no_space")}.{" "}
          {t("v7.freeSpace", { size: t("v7.modelMB", { n: Math.ceil(missingBytes / 1e6) }) })}
        </p>
      )}
    </div>
  );
}
