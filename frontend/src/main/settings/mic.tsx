// The microphone, and the sounds of a recording.

import { useSetting } from "../../controls/hooks";
import { Group, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { Microphone } from "../shared/microphone";
import { useMicrophoneTest } from "../shared/microphone_test";
import { SaveFailed, useAppSettings } from "../shared/settings";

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
      <Microphone test={useMicrophoneTest()} />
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
