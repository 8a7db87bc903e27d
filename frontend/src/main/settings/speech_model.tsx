import type { AppSettings } from "../../bindings";
import { DropDown } from "../../controls/drop_down";
import { useLoaded, useSetting, type Loaded } from "../../controls/hooks";
import { Row } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { SaveFailed } from "../shared/settings";

/** Which of several models dictates. Whoever has one isn't asked. */
export function SpeechModel({ settings }: { settings: Loaded<AppSettings> }) {
  const t = useText();
  const models = useLoaded(() => call("get_available_models", {}), ["models-updated"]);
  const chosen = useSetting(
    settings,
    ({ selected_model }) => selected_model ?? "",
    (modelId) => call("set_active_model", { modelId }),
  );
  const there = (models.value ?? []).filter((model) => model.is_downloaded);
  if (there.length < 2) return null;
  return (
    <>
      <Row title={t("v7.model")}>
        <DropDown
          label={t("v7.model")}
          options={there.map(({ id, name }) => ({ id, title: name }))}
          value={chosen.value}
          disabled={chosen.disabled}
          onChange={chosen.set}
        />
      </Row>
      <SaveFailed when={chosen.failed} />
    </>
  );
}
