// How long texts and recordings stay on this computer.

import { DropDown } from "../../controls/drop_down";
import { useAction, useLoaded } from "../../controls/hooks";
import { Row } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText, type Text } from "../../texts";
import { useProduct } from "./product";

export const MEBIBYTE = 1 << 20;

const FOREVER = "unlimited";
const DAYS = ["0", "1", "7", "30"];

/** How long something is kept, such as "7 days". */
export const daysText = (days: number, t: Text) =>
  DAYS.includes(String(days)) ? t(`v7.days${days}`) : t("v7.daysCustom", { n: days });

export function KeepTexts() {
  const t = useText();
  const { value: product, reload } = useProduct();
  const { enabled, retentionDays, withoutSaving } = product.historyPolicy;
  const { busy, failed, run } = useAction();

  const kept = enabled ? String(retentionDays ?? FOREVER) : "0";
  const choices = DAYS.map((id) => ({ id, title: t(`v7.days${id}`) }));
  if (kept !== FOREVER && !DAYS.includes(kept))
    choices.push({ id: kept, title: daysText(Number(kept), t) });
  choices.push({ id: FOREVER, title: t("v7.keepUntilDeleted") });
  const keep = (days: string) =>
    call("set_history_policy", {
      enabled: days !== "0",
      retention: days === "0" || days === FOREVER ? null : Number(days),
    });
  return (
    <Row title={t("v7.textRetentionTitle")} note={t("v7.textRetentionNote")}>
      <DropDown
        label={t("v7.keepTextsLabel")}
        options={choices}
        value={kept}
        disabled={busy || withoutSaving}
        onChange={(days) => void run(() => keep(days).finally(reload))}
      />
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </Row>
  );
}

export const useAllRecordings = () =>
  useLoaded(() => call("history_audio_status", { ids: [] }), ["history-audio-changed"]);

export function KeepRecordings({
  recordings,
}: {
  recordings: ReturnType<typeof useAllRecordings>;
}) {
  const t = useText();
  const { withoutSaving } = useProduct().value.historyPolicy;
  const { busy, failed, run } = useAction();
  const { value: kept, reload } = recordings;
  if (!kept)
    return (
      <Row title={t("v7.audioRetentionTitle")}>
        {recordings.failed && (
          <button type="button" className="btn" onClick={() => void reload()}>
            {t("consumer.retry")}
          </button>
        )}
      </Row>
    );
  return (
    <Row
      title={t("v7.audioRetentionTitle")}
      note={t("v7.audioLimitNote", { limit: Math.round(kept.limitBytes / MEBIBYTE) })}
    >
      <DropDown
        label={t("v7.keepAudioLabel")}
        options={DAYS.map((id) => ({ id, title: t(`v7.days${id}`) }))}
        value={withoutSaving ? "0" : String(kept.days)}
        disabled={busy || withoutSaving}
        onChange={(days) =>
          void run(() => call("set_history_audio", { days: Number(days) }).finally(reload))
        }
      />
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </Row>
  );
}
