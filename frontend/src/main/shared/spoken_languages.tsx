// The languages among which a dictation's own is found, where the user leaves that to the program.

import { Plus, X } from "lucide-react";

import { DropDown } from "../../controls/drop_down";
import { useSetting } from "../../controls/hooks";
import { languageName, languageOptions, languageSearch } from "../../controls/languages";
import { Row } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { SaveFailed, useKnownLanguages, type useAppSettings } from "./settings";
import "./spoken_languages.css";

export function SpokenLanguages({ settings }: { settings: ReturnType<typeof useAppSettings> }) {
  const t = useText();
  const known = useKnownLanguages();
  const spoken = useSetting(
    settings,
    (all) => all.spoken_languages ?? [],
    (languages) => call("change_spoken_languages_setting", { languages }),
  );
  const selected = settings.value?.selected_language ?? "auto";
  // One that the model doesn't know leaves the choice to it.
  const isFixed = selected !== "auto" && (known.length === 0 || known.includes(selected));
  const { value: chosen = [], disabled } = spoken;
  if (isFixed || known.length === 1 || chosen.length === 0) return null;
  return (
    <Row title={t("v7.spoken")} note={t("v7.spokenHint")}>
      <ul className="chips" aria-label={t("v7.spoken")}>
        {chosen.map((code) => {
          const remove = t("v7.removeLanguage", { language: languageName(code) });
          return (
            <li key={code}>
              {languageName(code)}
              <button
                type="button"
                title={remove}
                aria-label={remove}
                disabled={disabled || chosen.length === 1}
                onClick={() => spoken.set(chosen.filter((one) => one !== code))}
              >
                <X size={13} aria-hidden="true" />
              </button>
            </li>
          );
        })}
        <li>
          <DropDown
            label={t("v7.addLanguage")}
            action={t("v7.addLanguage")}
            icon={Plus}
            options={languageOptions(known.filter((code) => !chosen.includes(code)))}
            value={undefined}
            disabled={disabled}
            search={languageSearch(t)}
            onChange={(code) => spoken.set([...chosen, code])}
          />
        </li>
      </ul>
      <SaveFailed when={spoken.failed} />
    </Row>
  );
}
