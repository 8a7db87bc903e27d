// One dictation in the list.

import {
  AudioLines,
  Check,
  Copy,
  Download,
  Flag,
  NotebookPen,
  Play,
  Repeat2,
  Square,
  SquareArrowOutUpRight,
  SquareCheckBig,
  Trash2,
  X,
} from "lucide-react";
import { useEffect, useId, useState } from "react";

import type {
  HistoryAudioRecording,
  HistoryRow,
  ResultVariant,
  ResultView,
} from "../../../bindings";
import { Confirm } from "../../../controls/dialog";
import { useAction } from "../../../controls/hooks";
import { IconButton } from "../../../controls/icon_button";
import { Item, Popup } from "../../../controls/popup";
import { call } from "../../../core/bridge";
import { readResult } from "../../../core/commands";
import { useText } from "../../../texts";
import { clock } from "../../../texts/clock";
import { useProduct } from "../../shared/product";
import type { Draft } from "../draft";
import { Player } from "../recordings";
import { useReport } from "../report";
import { insertAgain, readText, readUnchanged, saveToFile } from "../stored_texts";
import { Badge } from "./badge";

const COPIED_SHOWN = 1800;

export interface Row extends HistoryRow {
  picture: string | undefined;
}

// Making one takes longer than drawing the row.
let hours = { language: "", format: new Intl.DateTimeFormat() };
function timeOfDay(time: string): string {
  const language = document.documentElement.lang;
  if (hours.language !== language)
    hours = {
      language,
      format: new Intl.DateTimeFormat(language, { hour: "2-digit", minute: "2-digit" }),
    };
  return hours.format.format(new Date(time));
}
const rounded = (milliseconds: number) => clock(Math.round(milliseconds / 1000));

/** What stands of it in every mode of the list. */
function Content({
  row,
  length,
  detailsId,
}: {
  row: Row;
  length: number | undefined;
  detailsId: string;
}) {
  const t = useText();
  return (
    <>
      {row.audioOnly ? (
        <AudioLines className="entry-badge" size={34} aria-hidden="true" />
      ) : (
        <Badge program={row.appLabel} picture={row.picture} />
      )}
      <span>
        <span className="entry-preview" dir="auto">
          {row.audioOnly ? t("v7.audioOnly") : row.preview}
        </span>
        <small id={detailsId}>
          {row.appLabel && (
            <span>{row.appLabel === "Quillvox" ? t("v7.product") : row.appLabel}</span>
          )}
          <span>{timeOfDay(row.createdAt)}</span>
          {length !== undefined && <span>{rounded(length)}</span>}
          {!row.audioOnly && (
            <span>
              {row.delivery === "verified" && <Check size={13} aria-hidden="true" />}
              {t(`v7.delivery_${row.delivery}`)}
            </span>
          )}
        </small>
      </span>
    </>
  );
}

interface RowProperties {
  row: Row;
  /** One that is kept of it. */
  recording: HistoryAudioRecording | undefined;
  onClick(): void;
  /** While several are being chosen: whether this is one of them. */
  chosen?: boolean;
}

function Opener({ row, recording, onClick, chosen }: RowProperties) {
  const details = useId();
  const Box = chosen ? SquareCheckBig : Square;
  return (
    <button
      type="button"
      className="entry-text"
      aria-pressed={chosen}
      aria-label={row.preview || undefined}
      aria-describedby={row.preview && details}
      onClick={onClick}
    >
      {chosen !== undefined && <Box className="entry-box" size={20} aria-hidden="true" />}
      <Content row={row} length={row.durationMs ?? recording?.durationMs} detailsId={details} />
    </button>
  );
}

/** To be chosen, or one without a text. */
export function PlainEntry(properties: RowProperties) {
  return (
    <li className="entry" data-chosen={properties.chosen}>
      <Opener {...properties} />
    </li>
  );
}

interface EntryProperties extends Pick<RowProperties, "row" | "recording"> {
  draft: Draft;
  /** Only one plays at a time. */
  plays: boolean;
  play(plays: boolean): void;
  deleted(): void;
  changed(): void;
}

export function Entry({ row, recording, draft, plays, play, deleted, changed }: EntryProperties) {
  const t = useText();
  const { shortcuts } = useProduct().value;
  const act = useAction();
  const remove = useAction();
  const report = useReport(row, changed);
  const [copied, setCopied] = useState(false);
  const [asked, setAsked] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_SHOWN);
    return () => clearTimeout(timer);
  }, [copied]);

  const { id } = row;
  const open = () => {
    location.hash = `texts/${id}`;
  };
  /** Only with the text that the user sees. */
  const use = (work: (result: ResultView, variant: ResultVariant) => Promise<unknown>) =>
    void act.run(async () => {
      const result = await readUnchanged(row);
      await work(result, result.effectiveVariant);
    });
  return (
    <>
      <li className="entry">
        <Opener row={row} recording={recording} onClick={open} />
        {recording && (
          <IconButton
            icon={plays ? X : Play}
            label={t(plays ? "v7.close" : "v7.play")}
            aria-expanded={plays}
            onClick={() => play(!plays)}
          />
        )}
        <IconButton
          icon={copied ? Check : Copy}
          label={t(copied ? "v7.copied" : "v7.copy")}
          disabled={act.busy}
          onClick={() =>
            void act
              .run(async () => {
                const { revision, effectiveVariant: variant } = await readResult(id);
                await call("copy_result", { id, revision, variant });
              })
              .then(setCopied)
          }
        />
        {report && <IconButton icon={Flag} label={report.title} onClick={report.open} />}
        <Popup label={t("v7.more")}>
          <Item icon={SquareArrowOutUpRight} title={t("v7.open")} onClick={open} />
          {shortcuts.repeatLast === "available" && (
            <Item icon={Repeat2} title={t("v7.replay")} onClick={() => use(insertAgain)} />
          )}
          <Item
            icon={NotebookPen}
            title={t("v7.toDraft")}
            onClick={() =>
              use(async (result, variant) => draft.open([await readText(result, variant)]))
            }
          />
          <Item
            icon={Download}
            title={t("v7.exportFile")}
            onClick={() =>
              use(({ revision }, variant) =>
                saveToFile((path) => call("export_result", { id, revision, variant, path })),
              )
            }
          />
          {report && <Item icon={Flag} title={report.title} onClick={report.open} />}
          <hr />
          <Item icon={Trash2} title={t("v7.deleteEntry")} danger onClick={() => setAsked(true)} />
        </Popup>
        {act.failed && <p role="alert">{t("v7.failed")}</p>}
        {report?.dialog}
        {asked && (
          <Confirm
            title={t("v7.deleteEntry")}
            text={t("v7.permanent")}
            yes={t("v7.delete")}
            action={remove}
            work={async () => {
              await readUnchanged(row);
              await call("delete_history_entry", { id });
              deleted();
            }}
            close={() => setAsked(false)}
          />
        )}
      </li>
      {plays && recording && (
        <li className="entry-player">
          <Player recording={recording} autoPlay />
        </li>
      )}
    </>
  );
}
