// The settings. Each change holds at once.

import { useLayoutEffect, useRef, type ComponentType } from "react";

import { Choice } from "../../controls/choice";
import { useText } from "../../texts";
import { Appearance } from "./appearance";
import { Data } from "./data";
import { General } from "./general";
import { MicrophoneAndSound } from "./mic";
import "./settings.css";
import { TextSettings } from "./text";

const TABS: { id: string; view: ComponentType }[] = [
  { id: "general", view: General },
  { id: "text", view: TextSettings },
  { id: "mic", view: MicrophoneAndSound },
  { id: "view", view: Appearance },
  { id: "data", view: Data },
];

export function Settings({ path }: { path: string[] }) {
  const t = useText();
  const { id, view: Tab } = TABS.find(({ id }) => id === path[0]) ?? TABS[0]!;
  const top = useRef<HTMLDivElement>(null);
  const choosesKey = path[0] === "preferences";
  useLayoutEffect(() => {
    top.current!.closest("main")!.scrollTop = 0;
    if (!choosesKey) return;
    const keys = document.getElementById("dictation-key")!;
    keys.focus({ preventScroll: true });
    keys.closest(".row")!.scrollIntoView({ block: "center" });
  }, [id, choosesKey]);
  return (
    <div ref={top} className="settings" data-tab={id}>
      <Choice
        label={t("v7.settings")}
        options={TABS.map(({ id }) => ({ id, title: t(`v7.settings_${id}`) }))}
        value={id}
        onChange={(id) => (location.hash = `settings/${id}`)}
      />
      <Tab />
    </div>
  );
}
