// What can be done with several dictations at once.

import { useState } from "react";

import { Confirm } from "../../../controls/dialog";
import { useAction } from "../../../controls/hooks";
import { call } from "../../../core/bridge";
import { readResult } from "../../../core/commands";
import { useText } from "../../../texts";
import type { Draft } from "../draft";
import { readText, readUnchanged } from "../stored_texts";
import type { Row } from "./row";

interface Properties {
  /** As in the list: the newest first. */
  rows: Row[];
  draft: Draft;
  /** Some are gone; these couldn't be deleted. */
  deleted(failed: string[]): void;
}

async function remove(row: Row) {
  if (row.audioOnly) return call("delete_history_audio", { id: row.id });
  await readUnchanged(row);
  return call("delete_history_entry", { id: row.id });
}

export function Selection({ rows, draft, deleted }: Properties) {
  const t = useText();
  const act = useAction();
  const [asked, setAsked] = useState(false);
  const [failed, setFailed] = useState(false);
  const picked = t("v7.picked", { n: rows.length });

  const combine = async () => {
    const texts = [];
    for (const { id } of rows.toReversed()) {
      const result = await readResult(id);
      texts.push(await readText(result, result.effectiveVariant));
    }
    draft.open(texts);
  };
  const removeAll = async () => {
    const left: string[] = [];
    for (const row of rows) await remove(row).catch(() => left.push(row.id));
    setFailed(left.length > 0);
    deleted(left);
  };
  return (
    <div className="selection">
      <span role="status">{rows.length > 0 ? picked : t("v7.pick")}</span>
      <button
        type="button"
        className="btn danger"
        disabled={rows.length === 0 || act.busy}
        onClick={() => setAsked(true)}
      >
        {t("v7.delete")}
      </button>
      <button
        type="button"
        className="btn primary"
        disabled={rows.length === 0 || rows.some(({ audioOnly }) => audioOnly) || act.busy}
        onClick={() => void act.run(combine)}
      >
        {t("v7.combine")}
      </button>
      {act.failed && <p role="alert">{t("v7.failed")}</p>}
      {failed && <p role="alert">{t("v7.deleteSelectedFailed")}</p>}
      {asked && (
        <Confirm
          title={t("v7.deleteSelected")}
          text={picked + t("v7.betweenSentences") + t("v7.deleteSelectedBody")}
          yes={t("v7.delete")}
          action={act}
          work={removeAll}
          close={() => setAsked(false)}
        />
      )}
    </div>
  );
}
