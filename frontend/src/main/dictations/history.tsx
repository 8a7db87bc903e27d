// All past dictations by their days, and the search in them.

import { AudioLines, Check, Copy, FileText, Play, Search, SquareArrowOutUpRight, Trash2, X } from "lucide-react";
import { useEffect, useId, useRef, useState } from "react";

import type { HistoryAudioRecording, HistoryCursor, HistoryRow } from "../../bindings";
import { Confirm } from "../../controls/dialog";
import { useAction, useLoaded } from "../../controls/hooks";
import { IconButton } from "../../controls/icon_button";
import { Item, Popup } from "../../controls/popup";
import { useProduct } from "../../controls/product";
import { call } from "../../core/bridge";
import { readResult } from "../../core/commands";
import { useText, type Text } from "../../texts";
import "./history.css";
import { clock, Player, RecordingDialog, useRecordings } from "./recordings";

const PAGE = 50;
const PAUSE_OF_TYPING = 180;
const REFRESHED_EVERY = 60_000;
const COPIED_SHOWN = 1800;

interface Row extends HistoryRow {
  picture: string | undefined;
}
interface Rows {
  search: string;
  rows: Row[];
  hasMore: boolean;
}

const midnight = (time: Date | string, days = 0) => {
  const day = new Date(time);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + days).getTime();
};

/** At least so many rows; without a search also the rest of today's. */
async function load(search: string, wanted: number): Promise<Rows> {
  const today = midnight(new Date());
  const rows: Row[] = [];
  const seen = new Set<string>();
  for (let cursor: HistoryCursor | null = null; ; ) {
    const query = { search, limit: PAGE, ...(cursor && { cursor }) };
    const page: Awaited<ReturnType<typeof call<"query_history">>> = await call("query_history", { query });
    const pictures = page.icons ?? [];
    for (const row of page.entries) rows.push({ ...row, picture: pictures[row.icon ?? -1] });
    cursor = page.nextCursor;
    if (!cursor) return { search, rows, hasMore: false };
    if (seen.has(cursor.id)) throw new Error("Repeated history cursor");
    seen.add(cursor.id);
    if (rows.length >= wanted && (search || Date.parse(cursor.createdAt) < today))
      return { search, rows, hasMore: true };
  }
}

function useRows(search: string, wanted: number) {
  const { value: product } = useProduct();
  const latest = useRef(search);
  latest.current = search;
  const loaded = useLoaded(
    async () => {
      if (search) await new Promise((later) => setTimeout(later, PAUSE_OF_TYPING));
      if (latest.current !== search) throw new Error("The user types on");
      return load(search, wanted);
    },
    ["history-icons-changed", "history-audio-changed"],
    search,
  );
  const { reload } = loaded;

  const last = product.lastResult;
  const state = [
    wanted, last?.id, last?.revision, product.capture?.phase === "idle", product.historyPolicy?.revision,
  ].join();
  const shown = useRef(state);
  useEffect(() => {
    if (shown.current !== state) void reload();
    shown.current = state;
  }, [state, reload]);
  useEffect(() => {
    const timer = setInterval(() => document.hidden || void reload(), REFRESHED_EVERY);
    return () => clearInterval(timer);
  }, [reload]);
  // What another search has found is on its way out.
  return { ...loaded, value: loaded.value?.search === search ? loaded.value : undefined };
}

function dayName(day: number, t: Text): string {
  const now = new Date();
  if (day === midnight(now)) return t("v7.today");
  if (day === midnight(now, -1)) return t("v7.yesterday");
  const isThisYear = new Date(day).getFullYear() === now.getFullYear();
  return new Intl.DateTimeFormat(document.documentElement.lang, {
    day: "numeric", month: "long", ...(!isThisYear && { year: "numeric" }),
  }).format(day);
}

const rounded = (milliseconds: number) => clock(Math.round(milliseconds / 1000) * 1000);

interface EntryProperties {
  row: Row;
  recording: HistoryAudioRecording | undefined;
  /** Only one plays at a time. */
  plays: boolean;
  play(plays: boolean): void;
  changed(): void;
}

function Entry({ row, recording, plays, play, changed }: EntryProperties) {
  const t = useText();
  const copy = useAction();
  const remove = useAction();
  const [copied, setCopied] = useState(false);
  const [asked, setAsked] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_SHOWN);
    return () => clearTimeout(timer);
  }, [copied]);
  const { id } = row;
  const open = () => (location.hash = `texts/${id}`);
  const time = new Intl.DateTimeFormat(document.documentElement.lang, { hour: "2-digit", minute: "2-digit" });
  const duration = row.durationMs ?? recording?.durationMs;
  const details = useId();
  return (
    <>
      <li className="entry">
        <button type="button" className="entry-text" aria-label={row.preview} aria-describedby={details} onClick={open}>
          {row.picture ? (
            <img src={`data:image/png;base64,${row.picture}`} width={34} height={34} alt="" draggable={false} />
          ) : (
            <FileText className="entry-badge" size={34} strokeWidth={1.4} aria-hidden="true" />
          )}
          <span>
            <span className="entry-preview" dir="auto">{row.preview}</span>
            <small id={details}>
              {row.appLabel && <span>{row.appLabel === "Quillvox" ? t("v7.product") : row.appLabel}</span>}
              <span>{time.format(new Date(row.createdAt))}</span>
              {duration != null && <span>{rounded(duration)}</span>}
              <span>
                {row.delivery === "verified" && <Check size={13} aria-hidden="true" />}
                {t(`v7.delivery_${row.delivery}`)}
              </span>
            </small>
            {copy.failed && <small role="alert">{t("v7.failed")}</small>}
          </span>
        </button>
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
          disabled={copy.busy}
          onClick={() =>
            void copy
              .run(async () => {
                const { revision, effectiveVariant: variant } = await readResult(id);
                await call("copy_result", { id, revision, variant });
              })
              .then(setCopied)
          }
        />
        <Popup label={t("v7.more")}>
          <Item icon={SquareArrowOutUpRight} title={t("v7.open")} onClick={open} />
          <Item icon={Trash2} title={t("v7.deleteEntry")} danger onClick={() => setAsked(true)} />
        </Popup>
        {asked && (
          <Confirm
            title={t("v7.deleteEntry")}
            text={t("v7.permanent")}
            yes={t("v7.delete")}
            action={remove}
            work={async () => {
              if ((await readResult(id)).revision !== row.revision) throw new Error("Stale history entry");
              await call("delete_history_entry", { id });
              changed();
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

/** A dictation whose text wasn't kept. */
function RecordingEntry({ row, open }: { row: Row; open(): void }) {
  const t = useText();
  const time = new Intl.DateTimeFormat(document.documentElement.lang, { hour: "2-digit", minute: "2-digit" });
  return (
    <li className="entry">
      <button type="button" className="entry-text" onClick={open}>
        <AudioLines className="entry-badge" size={34} strokeWidth={1.4} aria-hidden="true" />
        <span>
          <span className="entry-preview">{t("v7.audioOnly")}</span>
          <small>
            <span>{time.format(new Date(row.createdAt))}</span>
            {row.durationMs != null && <span>{rounded(row.durationMs)}</span>}
          </small>
        </span>
      </button>
    </li>
  );
}

/** Nothing plays behind the dialog with one of them. */
export function History({ covered }: { covered: boolean }) {
  const t = useText();
  const { value: product } = useProduct();
  const [typed, setTyped] = useState("");
  const [wanted, setWanted] = useState(PAGE);
  const field = useRef<HTMLInputElement>(null);
  const search = typed.trim();
  const { value: page, failed, reload } = useRows(search, wanted);
  const type = (text: string) => {
    setTyped(text);
    setPlaying(null);
    if (text.trim() !== search) setWanted(PAGE);
  };

  const recordings = useRecordings((page?.rows ?? []).map((row) => row.id));
  const [playing, setPlaying] = useState<string | null>(null);
  const [opened, setOpened] = useState<string | null>(null);
  useEffect(() => setPlaying(null), [covered]);

  const days = new Map<number, Row[]>();
  for (const row of page?.rows ?? []) {
    const day = midnight(row.createdAt);
    days.get(day)?.push(row) ?? days.set(day, [row]);
  }
  // While the list is read anew the search stays, and so does the focus in it.
  const searchable = useRef(false);
  if (page || typed) searchable.current = days.size > 0 || typed !== "";
  const today = midnight(new Date());
  const title = search ? "v7.results" : days.has(today) ? "v7.today" : "v7.history";
  const policy = product.historyPolicy;
  const stored = !policy?.enabled
    ? t("v7.notStored")
    : policy.retentionDays === null
      ? t("v7.indefinite")
      : t("v7.local", { days: policy.retentionDays });
  return (
    <section className="history">
      {searchable.current && (
        <header>
          <h2>
            {t(title)} {search && page && <small>{`${page.rows.length}${page.hasMore ? "+" : ""}`}</small>}
          </h2>
          <label className="search">
            <Search size={16} aria-hidden="true" />
            <input
              ref={field}
              type="text"
              value={typed}
              placeholder={t("v7.search")}
              aria-label={t("v7.search")}
              onChange={({ target }) => type(target.value)}
              onKeyDown={({ key }) => key === "Escape" && type("")}
            />
            {typed && (
              <IconButton
                icon={X}
                size={15}
                label={t("v7.clearSearch")}
                onClick={() => {
                  type("");
                  field.current!.focus();
                }}
              />
            )}
          </label>
        </header>
      )}
      {failed && (
        <button type="button" className="btn" onClick={() => void reload()}>
          {t("consumer.retry")}
        </button>
      )}
      {[...days].map(([day, rows]) => (
        <section key={day}>
          {(day !== today || search) && <h3>{dayName(day, t)}</h3>}
          <ul>
            {rows.map((row) =>
              row.audioOnly ? (
                <RecordingEntry key={row.id} row={row} open={() => setOpened(row.id)} />
              ) : (
                <Entry
                  key={row.id}
                  row={row}
                  recording={recordings.get(row.id)}
                  plays={row.id === playing}
                  play={(plays) => setPlaying(plays ? row.id : null)}
                  changed={() => void reload()}
                />
              ),
            )}
          </ul>
        </section>
      ))}
      {page?.rows.length === 0 &&
        (search ? (
          <div className="nothing">
            <h3>{t("v7.noResults")}</h3>
            <button type="button" className="btn" onClick={() => type("")}>
              {t("v7.resetSearch")}
            </button>
          </div>
        ) : (
          <div className="nothing">
            <h3>{policy?.enabled ? t("v7.empty") : stored}</h3>
            <p>{t("v7.emptyHint")}</p>
          </div>
        ))}
      {page?.hasMore && (
        <button type="button" className="btn" onClick={() => setWanted(wanted + PAGE)}>
          {t("v7.moreRows")}
        </button>
      )}
      {days.size > 0 && <p className="stored">{stored}</p>}
      {opened && <RecordingDialog id={opened} close={() => setOpened(null)} />}
    </section>
  );
}
