// The settings that more than one view shows and changes.

import { Languages } from "lucide-react";

import type { ProductSettingsPatch } from "../../bindings";
import { DropDown } from "../../controls/drop_down";
import { useAction, useLoaded, useSetting } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { useProduct } from "./product";

export const useAppSettings = () =>
  useLoaded(() => call("get_app_settings", {}), ["settings-changed"]);

/** They have one revision, so one change waits for the other. */
export function useProductSettings() {
  const { value, reload } = useProduct();
  const { busy, failed, run } = useAction();
  const { settings } = value;
  const save = (patch: ProductSettingsPatch) =>
    void run(() =>
      call("product_settings_patch", { patch, expectedRevision: settings.revision }).finally(
        reload,
      ),
    );
  return { settings, busy, failed, save };
}

export function SaveFailed({ when }: { when: boolean }) {
  const t = useText();
  return when && <p role="alert">{t("consumer.settings.saveFailed")}</p>;
}

export function useDictationLanguage(settings: ReturnType<typeof useAppSettings>) {
  return useSetting(
    settings,
    (settings) => settings.selected_language ?? "auto",
    (language) => call("change_selected_language_setting", { language }),
  );
}

interface Properties {
  kind?: "settings" | "hero";
  language: ReturnType<typeof useDictationLanguage>;
}

export function LanguageChoice({ kind, language }: Properties) {
  const t = useText();
  const options = ["ru", "en", "auto"].map((id) => ({ id, title: t(`v7.language_${id}`) }));
  // Another one, chosen elsewhere, isn't shown as one of these.
  const { value = "auto" } = language;
  if (!options.some(({ id }) => id === value)) options.push({ id: value, title: value });
  return (
    <DropDown
      kind={kind}
      label={t("v7.speech")}
      icon={Languages}
      options={options}
      value={value}
      disabled={language.disabled}
      onChange={language.set}
    />
  );
}
