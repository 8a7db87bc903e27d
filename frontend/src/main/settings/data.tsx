// What is kept on this computer, and for how long.

import { useState } from "react";

import type { ExportFormat } from "../../bindings";
import { Confirm } from "../../controls/dialog";
import { useAction } from "../../controls/hooks";
import { Group, Row, Switch } from "../../controls/rows";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { isAtRest, useProduct } from "../shared/product";
import { KeepRecordings, KeepTexts, MEBIBYTE, useAllRecordings } from "../shared/retention";
import { Account } from "./account";
import { Privacy } from "./privacy";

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
          text={t("v7.clearHistoryInfo") + t("v7.betweenSentences") + t("v7.permanent")}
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
  const [lacking, setLacking] = useState<number | null>(null); // null: nothing was saved yet
  const selection = { kind: "all" } as const;
  const write = (format: ExportFormat) =>
    run(async () => setLacking(await call("export_history", { selection, format, path: null })));
  return (
    <Row title={t("v7.historyTransferTitle")} note={t("v7.historyTransferNote")}>
      {(["txt", "json"] as const).map((format) => (
        <button
          key={format}
          type="button"
          className="btn"
          disabled={busy}
          aria-label={`${t("v7.export")}, ${format.toUpperCase()}`}
          onClick={() => void write(format)}
        >
          {format.toUpperCase()}
        </button>
      ))}
      {failed && <p role="alert">{t("v7.failed")}</p>}
      {!busy && !failed && lacking !== null && (
        <p role="status">{t(lacking ? "v7.exportLacks" : "v7.fileSaved", { n: lacking })}</p>
      )}
    </Row>
  );
}

function DiskUsage({ recordings }: { recordings: ReturnType<typeof useAllRecordings> }) {
  const t = useText();
  const remove = useAction();
  const [asked, setAsked] = useState(false);
  const kept = recordings.value;
  if (!kept) return null;
  return (
    <Row
      title={t("v7.diskUsageTitle")}
      note={t("v7.usedAudioSpace", { used: Math.ceil(kept.bytes / MEBIBYTE) })}
    >
      <button
        type="button"
        className="btn danger"
        disabled={kept.count === 0}
        onClick={() => setAsked(true)}
      >
        {t("v7.deleteAudioButton")}
      </button>
      {asked && (
        <Confirm
          title={t("v7.deleteAudioTitle")}
          text={t("v7.deleteAudioHint")}
          yes={t("v7.deleteAudioButton")}
          action={remove}
          work={() => call("delete_history_audio", { id: null }).finally(recordings.reload)}
          close={() => setAsked(false)}
        />
      )}
    </Row>
  );
}

export function Data() {
  const t = useText();
  const { value: product, reload } = useProduct();
  const { busy, failed, run } = useAction();
  const recordings = useAllRecordings();
  return (
    <>
      <Account />
      <Group title={t("v7.storage")}>
        <Switch
          title={t("v7.tray.private")}
          note={t("v7.privateNote")}
          checked={product.historyPolicy.withoutSaving ?? false}
          // A dictation keeps the promise that it began with.
          disabled={busy || !isAtRest(product)}
          onChange={(enabled) =>
            void run(() => call("set_without_saving", { enabled }).finally(reload))
          }
        />
        {failed && <p role="alert">{t("v7.failed")}</p>}
        <KeepTexts />
        <KeepRecordings recordings={recordings} />
        <DiskUsage recordings={recordings} />
        <ExportHistory />
      </Group>
      <Privacy recordings={recordings}>
        <ClearHistory />
      </Privacy>
    </>
  );
}
