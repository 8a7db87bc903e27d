// How what was said is written.

import { Check } from "lucide-react";

import type { ProductTextStyle } from "../../bindings";
import { useLoaded, useSetting } from "../../controls/hooks";
import { Group, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { SaveFailed, useProductSettings } from "../shared/settings";

const STYLES: { id: ProductTextStyle; hint: string; label: string; sample: string }[] = [
  { id: "your_voice", hint: "v7.voiceHint", label: "v7.before", sample: "v7.beforeSample" },
  { id: "soft_edit", hint: "v7.editHint", label: "v7.after", sample: "v7.afterSample" },
];

function Learning() {
  const t = useText();
  const learning = useSetting(
    useLoaded(() => call("word_learning_enabled", {})),
    (enabled) => enabled,
    (enabled: boolean) => call("set_word_learning", { enabled }),
  );
  return (
    <>
      <Switch
        title={t("consumer.words.learning")}
        note={t("consumer.words.learningDescription")}
        checked={learning.value ?? false}
        disabled={learning.disabled}
        onChange={learning.set}
      />
      <SaveFailed when={learning.failed} />
    </>
  );
}

export function TextSettings() {
  const t = useText();
  const { settings, busy, failed, save } = useProductSettings();
  return (
    <>
      <section className="group">
        <h2>{t("v7.formatText")}</h2>
        <div role="group" aria-label={t("v7.style")} className="cards">
          {STYLES.map(({ id, hint, label, sample }) => (
            <button
              key={id}
              type="button"
              className="card"
              aria-pressed={settings.textStyle === id}
              disabled={busy}
              onClick={() => settings.textStyle !== id && save({ textStyle: id })}
            >
              <strong>
                {t(`v7.style_${id}`)}
                {settings.textStyle === id && <Check size={17} aria-hidden="true" />}
              </strong>
              <p>{t(hint)}</p>
              <p className="sample">
                <small>{t(label)}</small>
                {t(sample)}
              </p>
            </button>
          ))}
        </div>
      </section>
      <Group title={t("v7.corrections")}>
        <Switch
          title={t("v7.period")}
          note={t(settings.omitShortPeriod ? "v7.shortPeriodOff" : "v7.shortPeriodOn")}
          checked={settings.omitShortPeriod}
          disabled={busy}
          onChange={(omitShortPeriod) => save({ omitShortPeriod })}
        />
        <Learning />
      </Group>
      <SaveFailed when={failed} />
    </>
  );
}
