// How to dictate, in which language, and how the text is written; or why that isn't possible yet.

import { Sparkles } from "lucide-react";

import type { ProductTextStyle } from "../../bindings";
import { DropDown } from "../../controls/drop_down";
import { useText } from "../../texts";
import { keyLabel } from "../../texts/keys";
import { PreparationCard, useModel } from "../shared/preparation";
import { useProduct } from "../shared/product";
import {
  LanguageChoice,
  SaveFailed,
  useAppSettings,
  useDictationLanguage,
  useProductSettings,
} from "../shared/settings";
import { Weave } from "./weave";

export function Home() {
  const { phase } = useModel();
  return (
    <section className="home">
      <Weave />
      {phase === "ready" ? <HowTo /> : <PreparationCard kind="block" />}
    </section>
  );
}

const CHOOSE_KEY = "#settings/preferences";

function HowTo() {
  const t = useText();
  const { bindingLabel } = useProduct().value.shortcuts.record;
  const appSettings = useAppSettings();
  const language = useDictationLanguage(appSettings);
  const { settings, busy, failed, save } = useProductSettings();
  return (
    <>
      {bindingLabel ? (
        <>
          <h2>
            {t("v7.press")}{" "}
            <a href={CHOOSE_KEY} title={t("v7.key")}>
              <kbd>{keyLabel(bindingLabel, t)}</kbd>
            </a>{" "}
            {t("v7.speak")}
          </h2>
          <p>
            {t("v7.cursor")} <span>{t("v7.twice")}</span>
          </p>
        </>
      ) : (
        <h2>
          <a href={CHOOSE_KEY}>{t("v7.noKey")}</a>
        </h2>
      )}
      <div className="home-choices">
        <LanguageChoice kind="hero" settings={appSettings} language={language} />
        <DropDown<ProductTextStyle>
          kind="hero"
          label={t("v7.style")}
          icon={Sparkles}
          options={[
            { id: "soft_edit", title: t("v7.style_soft_edit"), description: t("v7.editHint") },
            { id: "your_voice", title: t("v7.style_your_voice"), description: t("v7.voiceHint") },
          ]}
          value={settings.textStyle}
          disabled={busy}
          onChange={(textStyle) => save({ textStyle })}
        />
      </div>
      <SaveFailed when={language.failed || failed} />
    </>
  );
}
