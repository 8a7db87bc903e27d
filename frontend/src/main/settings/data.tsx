// What is kept on this computer, and for how long.

import { useState } from "react";

import { Confirm } from "../../controls/dialog";
import { DropDown } from "../../controls/drop_down";
import { useAction } from "../../controls/hooks";
import { isAtRest, useProduct } from "../../controls/product";
import { Group, Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";

const FOREVER = "unlimited";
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
      </Group>
      <Group title={t("v7.dataPrivacyTitle")}>
        <Row title={t("v7.networkDataTitle")} note={t("v7.networkDataNote")} />
        <ClearHistory />
      </Group>
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </>
  );
}
