// All that the indicator can show, to look at and to try.

import { Moon, RotateCcw, Sun } from "lucide-react";
import { useEffect, useState } from "react";

import type { Indicator } from "../../bindings";
import { Choice } from "../../controls/choice";
import { Dialog } from "../../controls/dialog";
import { IconButton } from "../../controls/icon_button";
import { useText } from "../../texts";
import { Sample, sampleActions, type SampleState } from "./sample";

const STATES: SampleState[] = [
  "quiet",
  "speech",
  "locked",
  "magic",
  "done",
  "copied",
  "failed",
  "cancelled",
  "silent",
  "mic",
  "loading",
];
const TRANSCRIBING_TIME = 1050;

export const LOOKS: Indicator[] = ["minimal", "classic"];

function isDark(): boolean {
  const { theme } = document.documentElement.dataset;
  return theme ? theme === "dark" : matchMedia("(prefers-color-scheme: dark)").matches;
}

function Tile({ look, first, close }: { look: Indicator; first: SampleState; close(): void }) {
  const t = useText();
  const [state, show] = useState(first);
  const stopped = first === "locked" && state === "magic";
  useEffect(() => {
    if (!stopped) return;
    const timer = setTimeout(() => show("done"), TRANSCRIBING_TIME);
    return () => clearTimeout(timer);
  }, [stopped]);
  return (
    <figure data-state={state}>
      <Sample key={look} look={look} state={state}>
        {sampleActions({ look, state, show, openSettings: close, t })}
      </Sample>
      <figcaption>
        {t(`v7.caption_${state}`)}
        {state !== first && (
          <IconButton
            icon={RotateCcw}
            size={14}
            label={t("v7.repeat")}
            onClick={() => show(first)}
          />
        )}
      </figcaption>
    </figure>
  );
}

export function Gallery({ look: stored, close }: { look: Indicator; close(): void }) {
  const t = useText();
  const [look, setLook] = useState(stored);
  const [night, setNight] = useState(isDark);
  return (
    <Dialog wide title={t("v7.indicator")} close={close}>
      <div className="gallery-head">
        <Choice
          label={t("v7.look")}
          options={LOOKS.map((id) => ({ id, title: t(`v7.look_${id}`) }))}
          value={look}
          onChange={setLook}
        />
        <IconButton
          icon={night ? Sun : Moon}
          label={t(night ? "v7.theme_light" : "v7.theme_dark")}
          onClick={() => setNight(!night)}
        />
      </div>
      <div className="gallery" data-look={look} style={{ colorScheme: night ? "dark" : "light" }}>
        {STATES.map((state) => (
          <Tile key={state} look={look} first={state} close={close} />
        ))}
      </div>
    </Dialog>
  );
}
