// How the indicator looks, and where on the screen it stands.

import { useEffect, useState } from "react";

import { IndicatorPosition, type Indicator } from "../../bindings";
import { Choice } from "../../controls/choice";
import { DropDown } from "../../controls/drop_down";
import { IndicatorView } from "../../controls/indicator";
import { Group, Row } from "../../controls/rows";
import { SaveFailed, useProductSettings } from "../../controls/settings";
import { useText } from "../../texts";
import "../../styles/indicator.css";

const LOOKS: Indicator[] = ["minimal", "classic"];
type Preview = "speech" | "magic" | "idle";
const PREVIEWS: Preview[] = ["speech", "magic", "idle"];

/** As if somebody spoke. */
const LEVELS = [0.18, 0.35, 0.65, 0.55, 0.3, 0.12, 0.4, 0.7, 0.45, 0.17, 0.05, 0.02];
const LEVEL_TIME = 110;
const lessMotion = matchMedia("(prefers-reduced-motion: reduce)");

function Sample({ look, state }: { look: Indicator; state: "speech" | "magic" }) {
  const t = useText();
  const still = lessMotion.matches;
  const speaks = state === "speech" && look === "minimal" && !still;
  const [time, setTime] = useState(0);
  useEffect(() => {
    if (!speaks) return;
    const timer = setInterval(() => setTime((time) => time + 1), LEVEL_TIME);
    return () => clearInterval(timer);
  }, [speaks]);
  const level = state === "magic" ? 0 : speaks ? LEVELS[time % LEVELS.length]! : 0.55;
  return (
    <div className="consumer-overlay" aria-hidden="true">
      <IndicatorView
        state={state}
        label={t(state === "magic" ? "consumer.capture.processing" : "consumer.capture.speech")}
        look={look}
        still={still}
        elapsed={look === "classic" ? "0:06" : null}
        voice={{ level, signal: String(time) }}
      />
    </div>
  );
}

export function Appearance() {
  const t = useText();
  const { settings, busy, failed, save } = useProductSettings();
  const { indicator, indicatorPosition: position } = settings;
  const [preview, setPreview] = useState<Preview>("speech");
  return (
    <>
      <Group title={t("v7.indicator")}>
        <Row title={t("v7.look")} note={t(indicator === "classic" ? "v7.capsuleNote" : "v7.circleNote")}>
          <Choice
            label={t("v7.indicator")}
            options={LOOKS.map((id) => ({ id, title: t(`v7.look_${id}`) }))}
            value={indicator}
            disabled={busy}
            onChange={(indicator) => save({ indicator })}
          />
        </Row>
        <div className="row placing">
          <div className="screen">
            <div role="group" aria-label={t("v7.position")} className="places">
              {IndicatorPosition.options.map((place) => (
                <button
                  key={place}
                  type="button"
                  title={t(`v7.place_${place}`)}
                  aria-label={t(`v7.place_${place}`)}
                  aria-pressed={place === position}
                  disabled={busy}
                  onClick={() => place !== position && save({ indicatorPosition: place })}
                />
              ))}
              {preview !== "idle" && (
                <div className="sample-indicator" data-place={position}>
                  <Sample key={indicator + preview} look={indicator} state={preview} />
                </div>
              )}
            </div>
            <div className="taskbar" aria-hidden="true">
              {[1, 2, 3, 4, 5].map((item) => (
                <i key={item} />
              ))}
            </div>
          </div>
          <div className="placing-side">
            <div>
              <strong>{t("v7.position")}</strong>
              <p>{t(`v7.place_${position}`)}</p>
              <small>{t("v7.positionHint")}</small>
            </div>
            <div>
              <strong>{t("v7.preview")}</strong>
              <DropDown<Preview>
                label={t("v7.preview")}
                options={PREVIEWS.map((id) => ({ id, title: t(`v7.preview_${id}`) }))}
                value={preview}
                onChange={setPreview}
              />
              <small>{t("v7.idleNote")}</small>
            </div>
          </div>
        </div>
      </Group>
      <SaveFailed when={failed} />
    </>
  );
}
