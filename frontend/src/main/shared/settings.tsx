// The settings that more than one view shows and changes.

import { Languages } from "lucide-react";

import type { ProductSettingsPatch } from "../../bindings";
import { useAction, useLoaded, useSetting } from "../../controls/hooks";
import { DictationLanguage } from "../../controls/languages";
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

/** That the speech model knows; empty: it doesn't say. */
export const useKnownLanguages = () => useProduct().value.preparation?.languages ?? [];

interface Properties {
  kind?: "settings" | "hero";
  settings: ReturnType<typeof useAppSettings>;
  language: ReturnType<typeof useDictationLanguage>;
}

export function LanguageChoice({ kind, settings, language }: Properties) {
  return (
    <DictationLanguage
      kind={kind}
      icon={Languages}
      known={useKnownLanguages()}
      spoken={settings.value?.spoken_languages ?? []}
      value={language.value}
      disabled={language.disabled}
      onChange={language.set}
    />
  );
}
