// Which microphone dictations hear, and how loud it is there.

import { Mic, Square } from "lucide-react";
import { useEffect } from "react";

import { DropDown, type Option } from "../../controls/drop_down";
import { useLoaded, useSetting } from "../../controls/hooks";
import { Group, Row } from "../../controls/rows";
import { call, tell } from "../../core/bridge";
import { useText } from "../../texts";
import "./microphone.css";
import type { MicrophoneTest } from "./microphone_test";
import { isAtRest, useProduct } from "./product";

/** Stands for whichever one the system prefers. */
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

/** Nothing tells of one that is plugged in while the user looks. */
function useWatch(reload: () => Promise<void>, active: boolean) {
  useEffect(() => {
    if (!active) return;
    const timer = setInterval(() => document.hasFocus() && void reload(), 2000);
    return () => clearInterval(timer);
  }, [reload, active]);
}

function useMicrophones() {
  const microphones = useLoaded(readMicrophones, ["settings-changed"]);
  useWatch(microphones.reload, true);
  return microphones;
}

/** Looked for only while there is none: on the first page the program rests. */
export function useHasMicrophone(): boolean {
  const { value, failed, reload } = useLoaded(readMicrophones, ["settings-changed"]);
  const has = value ? value.devices.some(({ index }) => index !== DEFAULT) : !failed;
  useWatch(reload, !has);
  return has;
}

/** From a whisper across the room to a voice right at the microphone. */
function segments(level: number) {
  const decibels = 20 * Math.log10(level);
  return level > 0 ? Math.round(SEGMENTS * Math.min(1, Math.max(0, (decibels + 60) / 50))) : 0;
}

interface CheckProperties extends Properties {
  forbidden: boolean;
  disabled: boolean;
}

function Check({ test, guided, forbidden, disabled }: CheckProperties) {
  const t = useText();
  const { phase, level, runs, isFine, start, stop } = test;
  const lit = phase === "ready" ? segments(level) : 0;
  let status = t("v7.signalLevel");
  if (forbidden) status = t("v7.permission");
  else if (phase === "error" && !guided) status = t("v7.micError");
  else if (runs && !guided) status = t(isFine ? "v7.micFine" : "v7.micSpeak");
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
        <button
          type="button"
          className="btn"
          onClick={() => tell("open_microphone_privacy_settings", {})}
        >
          {t("v7.permissions")}
        </button>
      )}
      {!forbidden && (
        <button
          type="button"
          className="btn"
          disabled={!runs && disabled}
          onClick={runs ? stop : start}
        >
          {runs ? <Square size={15} aria-hidden="true" /> : <Mic size={15} aria-hidden="true" />}
          {t(runs ? "consumer.preferences.finishTest" : "consumer.preferences.checkMicrophone")}
        </button>
      )}
    </div>
  );
}

interface Properties {
  test: MicrophoneTest;
  /** The view itself says how the test goes. */
  guided?: boolean;
}

export function Microphone({ test, guided }: Properties) {
  const t = useText();
  const { value: product } = useProduct();
  const microphones = useMicrophones();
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
    options.push({
      id: value,
      title: t("consumer.preferences.missingMicrophone", { device: value }),
    });
  const current = microphones.value?.devices.find(
    ({ index, is_default }) => is_default && index !== DEFAULT,
  );
  const note =
    value === DEFAULT && current ? `${t("v7.currentInput")} · ${current.name}` : undefined;
  const { stop } = test;
  useEffect(() => stop, [stop, value, current?.index]);
  return (
    <>
      <Group title={guided ? undefined : t("v7.inputDevice")}>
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
          test={test}
          guided={guided}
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
