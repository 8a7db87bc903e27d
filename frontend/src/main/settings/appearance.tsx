// How the indicator looks, and where on the screen it stands.

import { useState } from "react";

import { IndicatorPosition } from "../../bindings";
import { Choice } from "../../controls/choice";
import { DropDown } from "../../controls/drop_down";
import { useSetting } from "../../controls/hooks";
import { Group, Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { SaveFailed, useAppSettings, useProductSettings } from "../shared/settings";
import { Gallery, LOOKS } from "./gallery";
import { Sample } from "./sample";

type Preview = "speech" | "magic" | "idle";
const PREVIEWS: Preview[] = ["speech", "magic", "idle"];

export function Appearance() {
  const t = useText();
  const { settings, busy, failed, save } = useProductSettings();
  const { indicator, indicatorPosition: position } = settings;
  const words = useSetting(
    useAppSettings(),
    (all) => all.overlay_style === "live",
    (shown) => call("change_overlay_style_setting", { style: shown ? "live" : "minimal" }),
  );
  const [preview, setPreview] = useState<Preview>("speech");
  const [gallery, setGallery] = useState(false);
  return (
    <>
      <Group title={t("v7.indicator")}>
        <Row
          title={t("v7.look")}
          note={t(indicator === "classic" ? "v7.capsuleNote" : "v7.circleNote")}
        >
          <Choice
            label={t("v7.indicator")}
            options={LOOKS.map((id) => ({ id, title: t(`v7.look_${id}`) }))}
            value={indicator}
            disabled={busy}
            onChange={(indicator) => save({ indicator })}
          />
        </Row>
        <Switch
          title={t("v7.wordsWhileSpeaking")}
          note={t("v7.wordsWhileSpeakingNote")}
          checked={words.value ?? false}
          disabled={words.disabled}
          onChange={words.set}
        />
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
                <div className="sample-indicator" aria-hidden="true" data-place={position}>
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
              <DropDown
                label={t("v7.preview")}
                options={PREVIEWS.map((id) => ({ id, title: t(`v7.preview_${id}`) }))}
                value={preview}
                onChange={setPreview}
              />
              <small>{t("v7.idleNote")}</small>
              <button type="button" className="btn" onClick={() => setGallery(true)}>
                {t("v7.gallery")}
              </button>
            </div>
          </div>
        </div>
      </Group>
      <SaveFailed when={failed || words.failed} />
      {gallery && <Gallery look={indicator} close={() => setGallery(false)} />}
    </>
  );
}
