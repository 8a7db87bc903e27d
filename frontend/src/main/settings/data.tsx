// What is kept on this computer, and for how long.

import { useState } from "react";

import { Confirm } from "../../controls/dialog";
import { DropDown } from "../../controls/drop_down";
import { useAction, useLoaded } from "../../controls/hooks";
import { isAtRest, useProduct } from "../../controls/product";
import { Group, Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";

const FOREVER = "unlimited";
const MEBIBYTE = 1 << 20;
const DAYS = ["0", "1", "7", "30"];

function ClearHistory() {
  const t = useText();
  const clearing = useAction();
  const [asked, setAsked] = useState(false);
  return (
    <Row title={t("v7.clearHistory")} note={t("v7.clearHistoryInfo")}>
      <button type="button" className="btn danger" onClick={() => setAsked(true)}>
        {t("v7.delete")}
      </button>
      {asked && (
        <Confirm
          title={t("v7.deleteHistoryTitle")}
          text={`${t("v7.clearHistoryInfo")}. ${t("v7.permanent")}`}
          yes={t("v7.delete")}
          action={clearing}
          work={() => call("clear_history", {})}
          close={() => setAsked(false)}
        />
      )}
    </Row>
  );
}

function ExportHistory() {
  const t = useText();
  const { busy, failed, run } = useAction();
  const selection = { kind: "all" } as const;
  return (
    <Row title={t("v7.historyTransferTitle")} note={failed ? t("v7.failed") : t("v7.historyTransferNote")}>
      {(["txt", "json"] as const).map((format) => (
        <button
          key={format}
          type="button"
          className="btn"
          disabled={busy}
          aria-label={`${t("v7.export")}, ${format.toUpperCase()}`}
          onClick={() => void run(() => call("export_history", { selection, format, path: null }))}
        >
          {format.toUpperCase()}
        </button>
      ))}
    </Row>
  );
}

function Recordings({ disabled }: { disabled: boolean }) {
  const t = useText();
  const status = useLoaded(() => call("history_audio_status", { ids: [] }), ["history-audio-changed"]);
  const change = useAction();
  const remove = useAction();
  const [asked, setAsked] = useState(false);
  const kept = status.value;
  if (!kept)
    return (
      <Row title={t("v7.audioRetentionTitle")}>
        {status.failed && (
          <button type="button" className="btn" onClick={() => void status.reload()}>
            {t("consumer.retry")}
          </button>
        )}
      </Row>
    );
  return (
    <>
      <Row
        title={t("v7.audioRetentionTitle")}
        note={t("v7.audioLimitNote", { limit: Math.round(kept.limitBytes / MEBIBYTE) })}
      >
        <DropDown
          label={t("v7.keepAudioLabel")}
          options={DAYS.map((id) => ({ id, title: t(`v7.days${id}`) }))}
          value={disabled ? "0" : String(kept.days)}
          disabled={disabled || change.busy}
          onChange={(days) =>
            void change.run(() => call("set_history_audio", { days: Number(days) }).finally(status.reload))
          }
        />
      </Row>
      {change.failed && <p role="alert">{t("v7.failed")}</p>}
      <Row
        title={t("v7.diskUsageTitle")}
        note={t("v7.usedAudioSpace", { used: Math.ceil(kept.bytes / MEBIBYTE) })}
      >
        <button type="button" className="btn danger" disabled={kept.count === 0} onClick={() => setAsked(true)}>
          {t("v7.deleteAudioButton")}
        </button>
      </Row>
      {asked && (
        <Confirm
          title={t("v7.deleteAudioTitle")}
          text={t("v7.deleteAudioHint")}
          yes={t("v7.deleteAudioButton")}
          action={remove}
          work={() => call("delete_history_audio", { id: null }).finally(status.reload)}
          close={() => setAsked(false)}
        />
      )}
    </>
  );
}

export function Data() {
  const t = useText();
  const { value: product, reload } = useProduct();
  const { enabled, retentionDays, withoutSaving = false } = product.historyPolicy;
  const { busy, failed, run } = useAction();
  const change = (work: () => Promise<unknown>) => void run(() => work().finally(reload));

  const kept = enabled ? String(retentionDays ?? FOREVER) : "0";
  const choices = DAYS.map((id) => ({ id, title: t(`v7.days${id}`) }));
  if (kept !== FOREVER && !DAYS.includes(kept))
    choices.push({ id: kept, title: t("v7.daysCustom", { n: kept }) });
  choices.push({ id: FOREVER, title: t("v7.keepUntilDeleted") });

  return (
    <>
      <Group title={t("v7.storage")}>
        <Switch
          title={t("v7.tray.private")}
          note={t("v7.privateNote")}
          checked={withoutSaving}
          // A dictation keeps the promise that it began with.
          disabled={busy || !isAtRest(product)}
          onChange={(enabled) => change(() => call("set_without_saving", { enabled }))}
        />
        <Row title={t("v7.textRetentionTitle")} note={t("v7.textRetentionNote")}>
          <DropDown
            label={t("v7.keepTextsLabel")}
            options={choices}
            value={kept}
            disabled={busy || withoutSaving}
            onChange={(days) =>
              change(() =>
                call("set_history_policy", {
                  enabled: days !== "0",
                  retention: days === "0" || days === FOREVER ? null : Number(days),
                }),
              )
            }
          />
        </Row>
        <Recordings disabled={withoutSaving} />
        <ExportHistory />
      </Group>
      <Group title={t("v7.dataPrivacyTitle")}>
        <Row title={t("v7.networkDataTitle")} note={t("v7.networkDataNote")} />
        <ClearHistory />
      </Group>
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </>
  );
}
