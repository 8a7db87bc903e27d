// How to dictate, in which language, and how the text is written; or why that isn't possible yet.

import { Sparkles } from "lucide-react";

import type { DesktopAccess, ProductTextStyle } from "../../bindings";
import { DropDown } from "../../controls/drop_down";
import { useText } from "../../texts";
import { keyLabel } from "../../texts/keys";
import { AllowKey, AllowTyping } from "../shared/desktop_access";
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

function Keys() {
  const t = useText();
  const { shortcuts, desktopAccess } = useProduct().value;
  const { bindingLabel } = shortcuts.record;
  if (desktopAccess) return <DesktopKeys access={desktopAccess} binding={bindingLabel} />;
  if (!bindingLabel)
    return (
      <h2>
        <a href={CHOOSE_KEY}>{t("v7.noKey")}</a>
      </h2>
    );
  return (
    <>
      <HoldKey binding={bindingLabel} />
      <p>
        {t("v7.cursor")} <span>{t("v7.twice")}</span>
      </p>
    </>
  );
}

function HoldKey({ binding, text = "v7.hold" }: { binding: string; text?: string }) {
  const t = useText();
  const [before, key, after] = t(text, { binding: keyLabel(binding, t) }).split(/<\/?0>/);
  return (
    <h2>
      {before}
      <a href={CHOOSE_KEY} title={t("v7.key")}>
        <kbd>{key}</kbd>
      </a>
      {after}
    </h2>
  );
}

/** On Wayland: also what the desktop hasn't allowed yet. */
function DesktopKeys({ access, binding }: { access: DesktopAccess; binding: string | null }) {
  const t = useText();
  const { keeper, typing } = access;
  if (keeper !== "user" && !binding)
    return (
      <>
        <h2>{t("v7.desktop.noKey")}</h2>
        <AllowKey {...access} />
      </>
    );
  return (
    <>
      {binding ? (
        <HoldKey binding={binding} text={keeper === "gnome" ? "v7.desktop.hold" : "v7.hold"} />
      ) : (
        <h2>
          <a href={CHOOSE_KEY}>{t("v7.desktop.pressOwn")}</a>
        </h2>
      )}
      <p>
        {t(typing === "allowed" ? "v7.cursor" : `v7.desktop.home_${typing}`)}{" "}
        <span>{t(keeper === "desktop" ? "v7.twice" : "v7.desktop.pressTwice")}</span>
      </p>
      {typing === "missing" && <AllowTyping />}
    </>
  );
}

function HowTo() {
  const t = useText();
  const appSettings = useAppSettings();
  const language = useDictationLanguage(appSettings);
  const { settings, busy, failed, save } = useProductSettings();
  return (
    <>
      <Keys />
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
