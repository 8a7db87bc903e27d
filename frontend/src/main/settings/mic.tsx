// Which microphone dictations hear, and the sounds of a recording.

import { DropDown, type Option } from "../../controls/drop_down";
import { useLoaded, useSetting } from "../../controls/hooks";
import { isAtRest, useProduct } from "../../controls/product";
import { Group, Row, Switch } from "../../controls/rows";
import { SaveFailed, useAppSettings } from "../../controls/settings";
import { call } from "../../core/bridge";
import { useText } from "../../texts";

const DEFAULT = "default";

async function readMicrophones() {
  const [selected, devices] = await Promise.all([
    call("get_selected_microphone", {}),
    call("get_available_microphones", {}),
  ]);
  return { selected, devices };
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
  if (!options.some(({ id }) => id === value))
    options.push({ id: value, title: t("consumer.preferences.missingMicrophone", { device: value }) });
  return (
    <>
      <Group title={t("v7.inputDevice")}>
        <Row title={t("v7.inputDeviceTitle")}>
          <DropDown
            label={t("v7.inputDeviceTitle")}
            options={options}
            value={value}
            disabled={selected.disabled || !isAtRest(product)}
            onChange={selected.set}
          />
        </Row>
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
      </Group>
      <SaveFailed when={start.failed || end.failed} />
    </>
  );
}
