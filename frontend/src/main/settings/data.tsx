// What is kept on this computer, and for how long.

import { DropDown } from "../../controls/drop_down";
import { useAction } from "../../controls/hooks";
import { useProduct } from "../../controls/product";
import { Group, Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";

const FOREVER = "unlimited";
const DAYS = ["0", "1", "7", "30"];
/** A dictation in any other phase keeps the promise that it began with. */
const AT_REST = ["idle", "manual", "proposal", "retained"];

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
          disabled={busy || !AT_REST.includes(product.capture?.phase ?? "idle")}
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
      </Group>
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </>
  );
}
