// Where speech is recognised, its language, and the application's own language and colours.

import { Monitor, Moon, Sun, type LucideIcon } from "lucide-react";

import type { Theme } from "../../bindings";
import { Choice } from "../../controls/choice";
import { DropDown } from "../../controls/drop_down";
import { useSetting } from "../../controls/hooks";
import { Group, Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { DesktopRows } from "../shared/desktop_access";
import { DictationKey } from "../shared/dictation_key";
import { PreparationCard } from "../shared/preparation";
import { useProduct } from "../shared/product";
import { Recognition } from "../shared/recognition";
import {
  LanguageChoice,
  SaveFailed,
  useAppSettings,
  useDictationLanguage,
} from "../shared/settings";
import { SpokenLanguages } from "../shared/spoken_languages";
import { useUpdates } from "../shared/updates";
import { MouseButton } from "./mouse_button";
import { SpeechModel } from "./speech_model";

const THEMES: { id: Theme; icon: LucideIcon }[] = [
  { id: "system", icon: Monitor },
  { id: "light", icon: Sun },
  { id: "dark", icon: Moon },
];

/** Not for a copy that is carried along: its user unpacks each new version. */
function AutomaticUpdates() {
  const t = useText();
  const { view, reload } = useUpdates();
  const automatic = useSetting(
    { value: view, failed: false, reload },
    (now) => now.automatic,
    async (enabled) => {
      const now = await call("desktop_update", { action: enabled ? "enable" : "disable" });
      if (now.automatic !== enabled) throw new Error("It wasn't saved");
    },
  );
  if (!view || view.portable) return null;
  return (
    <Switch
      title={t("v7.updAuto")}
      note={t(automatic.failed ? "v7.updSaveFailed" : "v7.updAutoNote")}
      checked={automatic.value ?? false}
      disabled={automatic.disabled || view.phase === "installing"}
      onChange={automatic.set}
    />
  );
}

export function General() {
  const t = useText();
  const settings = useAppSettings();
  const access = useProduct().value.desktopAccess;
  const speech = useDictationLanguage(settings);
  const language = useSetting(
    settings,
    ({ app_language }) =>
      app_language === "ru" || app_language === "en" ? app_language : "system",
    (id) => call("change_app_language_setting", { language: id === "system" ? "" : id }),
  );
  const theme = useSetting(
    settings,
    (all): Theme => all.theme ?? "system",
    (theme) => call("change_theme_setting", { theme }),
  );
  const autostart = useSetting(
    settings,
    ({ autostart_enabled }) => autostart_enabled ?? false,
    (enabled) => call("change_autostart_setting", { enabled }),
  );
  return (
    <>
      <section className="group">
        <h2>{t("v7.recognition")}</h2>
        <Recognition local={t("v7.localInfo")} online={t("v7.serverInfo")} />
        <PreparationCard kind="row" />
      </section>
      <Group title={t("v7.dictation")}>
        <Row
          title={t("v7.speech")}
          note={speech.value && t(speech.value === "auto" ? "v7.speechAuto" : "v7.speechFixed")}
        >
          <LanguageChoice settings={settings} language={speech} />
        </Row>
        <SpokenLanguages settings={settings} />
        <SpeechModel settings={settings} />
        {access ? (
          <DesktopRows access={access} />
        ) : (
          <>
            <Row title={t("v7.key")} note={t("v7.keyInfo")}>
              <DictationKey settings={settings} />
            </Row>
            <MouseButton />
          </>
        )}
      </Group>
      <Group title={t("v7.app")}>
        <Row title={t("v7.uiLang")}>
          <DropDown
            label={t("v7.uiLang")}
            options={[
              { id: "system", title: t("v7.system") },
              // Each in its own words, for whoever can't read the present one.
              { id: "ru", title: "Русский" },
              { id: "en", title: "English" },
            ]}
            value={language.value}
            disabled={language.disabled}
            onChange={language.set}
          />
        </Row>
        <Row title={t("v7.theme")}>
          <Choice
            label={t("v7.theme")}
            options={THEMES.map((one) => ({ ...one, title: t(`v7.theme_${one.id}`) }))}
            value={theme.value}
            disabled={theme.disabled}
            onChange={theme.set}
          />
        </Row>
        <Switch
          title={t("v7.startup")}
          checked={autostart.value ?? false}
          disabled={autostart.disabled}
          onChange={autostart.set}
        />
        <AutomaticUpdates />
      </Group>
      <SaveFailed when={speech.failed || language.failed || theme.failed || autostart.failed} />
    </>
  );
}
