// Which of a dictation's two texts is shown.

import type { ResultVariant } from "../../bindings";
import { Choice } from "../../controls/choice";
import { useText } from "../../texts";

export function VariantChoice(props: {
  value: ResultVariant;
  onChange(variant: ResultVariant): void;
}) {
  const t = useText();
  return (
    <Choice
      label={t("v7.version")}
      options={[
        { id: "ready", title: t("v7.readyText") },
        { id: "original", title: t("consumer.texts.audio.transcript") },
      ]}
      {...props}
    />
  );
}
