// Which microphone dictations hear, and the sounds of a recording.

import { Mic, Square } from "lucide-react";

import { DropDown, type Option } from "../../controls/drop_down";
import { useLoaded, useSetting } from "../../controls/hooks";
import { isAtRest, useProduct } from "../../controls/product";
import { Group, Row, Switch } from "../../controls/rows";
import { SaveFailed, useAppSettings } from "../../controls/settings";
import { call, tell } from "../../core/bridge";
import { useText } from "../../texts";
import { useMicrophoneTest } from "./microphone_test";

const DEFAULT = "default";

const SEGMENTS = 32;

async function readMicrophones() {
  const [selected, devices, permission] = await Promise.all([
    call("get_selected_microphone", {}),
    call("get_available_microphones", {}),
    call("get_windows_microphone_permission_status", {}),
  ]);
  return { selected, devices, forbidden: permission.overall_access === "denied" };
}

/** From a whisper across the room to a voice right at the microphone. */
function segments(level: number) {
  const decibels = 20 * Math.log10(level);
  return level > 0 ? Math.round(SEGMENTS * Math.min(1, Math.max(0, (decibels + 60) / 50))) : 0;
}

interface CheckProperties {
  forbidden: boolean;
  disabled: boolean;
}

function Check({ forbidden, disabled }: CheckProperties) {
  const t = useText();
  const { phase, level, start, stop } = useMicrophoneTest();
  const runs = phase === "opening" || phase === "ready";
  const lit = phase === "ready" ? segments(level) : 0;
  let status = t("v7.signalLevel");
  if (forbidden) status = t("v7.permission");
  else if (phase === "error") status = t("v7.micError");
  else if (runs) status = t("v7.micSpeak");
  return (
    <div className="row">
      <div className="row-text">
        <span role="status">{status}</span>
        <div
          role="meter"
          className="level"
          aria-label={t("v7.signalLevel")}
          aria-valuemin={0}
          aria-valuemax={SEGMENTS}
          aria-valuenow={lit}
        >
          {Array.from({ length: SEGMENTS }, (_, index) => (
            <i key={index} data-lit={index < lit} />
          ))}
        </div>
      </div>
      {(forbidden || phase === "error") && (
        <button type="button" className="btn" onClick={() => tell("open_microphone_privacy_settings", {})}>
          {t("v7.permissions")}
        </button>
      )}
      {!forbidden && (
        <button type="button" className="btn" disabled={!runs && disabled} onClick={runs ? stop : start}>
          {runs ? <Square size={15} aria-hidden="true" /> : <Mic size={15} aria-hidden="true" />}
          {t(runs ? "consumer.preferences.finishTest" : "consumer.preferences.checkMicrophone")}
        </button>
      )}
    </div>
  );
}

function Microphone() {
  const t = useText();
  const { value: product } = useProduct();
  const microphones = useLoaded(readMicrophones, ["settings-changed"]);
  const selected = useSetting(
    microphones,
    ({ selected }) => selected,
    (deviceName) => call("set_selected_microphone", { deviceName }),
  );
  const options: Option[] = [{ id: DEFAULT, title: t("consumer.preferences.systemMicrophone") }];
  for (const { index, name } of microphones.value?.devices ?? []) {
    if (index === DEFAULT) continue;
    // Two of the same make bear the same name.
    options.push({ id: options.some(({ id }) => id === name) ? index : name, title: name });
  }
  const { value = DEFAULT } = selected;
  const disabled = selected.disabled || !isAtRest(product);
  const missing = !options.some(({ id }) => id === value);
  if (missing)
    options.push({ id: value, title: t("consumer.preferences.missingMicrophone", { device: value }) });
  const current = microphones.value?.devices.find(({ index, is_default }) => is_default && index !== DEFAULT);
  const note = value === DEFAULT && current ? `${t("v7.currentInput")} · ${current.name}` : undefined;
  return (
    <>
      <Group title={t("v7.inputDevice")}>
        <Row title={t("v7.inputDeviceTitle")} note={note}>
          <DropDown
            label={t("v7.inputDeviceTitle")}
            options={options}
            value={value}
            disabled={disabled}
            onChange={selected.set}
          />
        </Row>
        <Check
          key={value}
          forbidden={microphones.value?.forbidden ?? false}
          disabled={disabled || missing}
        />
      </Group>
      {selected.failed && (
        <p role="alert">
          {t("v7.micError")}{" "}
          <button type="button" className="btn" onClick={() => void microphones.reload()}>
            {t("consumer.retry")}
          </button>
        </p>
      )}
    </>
  );
}

export function MicrophoneAndSound() {
  const t = useText();
  const settings = useAppSettings();
  const write = (atEnd: boolean) => (enabled: boolean) =>
    call("change_recording_cue_setting", { atEnd, enabled });
  const start = useSetting(settings, (all) => all.audio_feedback ?? false, write(false));
  const end = useSetting(
    settings,
    (all) => all.audio_feedback_end ?? all.audio_feedback ?? false,
    write(true),
  );
  const mute = useSetting(
    settings,
    (all) => all.mute_while_recording ?? false,
    (enabled) => call("change_mute_while_recording_setting", { enabled }),
  );
  return (
    <>
      <Microphone />
      <Group title={t("v7.sound")}>
        <Switch
          title={t("v7.cueStart")}
          checked={start.value ?? false}
          disabled={start.disabled}
          onChange={start.set}
        />
        <Switch
          title={t("v7.cueEnd")}
          checked={end.value ?? false}
          disabled={end.disabled}
          onChange={end.set}
        />
        <Switch
          title={t("v7.mute")}
          checked={mute.value ?? false}
          disabled={mute.disabled}
          onChange={mute.set}
        />
      </Group>
      <SaveFailed when={start.failed || end.failed || mute.failed} />
    </>
  );
}
