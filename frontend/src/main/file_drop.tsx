// Sound and video files can be dropped anywhere on the window.

import { FileAudio } from "lucide-react";
import { useEffect, useState } from "react";

import { listen } from "../core/bridge";
import { useText } from "../texts";
import "./file_drop.css";
import { usePossibleProduct } from "./shared/product";
import { KEEPS_TEXTS, transcribe } from "./shared/sound_files";

export function FileDrop() {
  const t = useText();
  const { value: product } = usePossibleProduct();
  const [isOver, setOver] = useState(false);
  const isReady = product?.onboardingComplete;
  const keeps = product?.historyPolicy?.enabled;
  useEffect(() => {
    if (!isReady) return;
    return listen("dragged-files", ({ paths, dropped }) => {
      setOver(paths.length > 0 && !dropped);
      if (!dropped) return;
      location.hash = keeps ? "texts" : KEEPS_TEXTS;
      if (keeps) transcribe(paths);
    });
  }, [isReady, keeps]);
  if (!isOver) return null;
  return (
    <div className="file-drop" role="status">
      <FileAudio size={34} aria-hidden="true" />
      <p>{t("settings.history.dropTitle")}</p>
    </div>
  );
}
