// All past dictations by their days, and the search in them.

import { ListChecks, Search, X } from "lucide-react";
import { useEffect, useRef, useState, type ReactNode } from "react";

import type { HistoryCursor } from "../../../bindings";
import { useLast, useLoaded } from "../../../controls/hooks";
import { IconButton } from "../../../controls/icon_button";
import { call } from "../../../core/bridge";
import { useText, type Text } from "../../../texts";
import { useProduct } from "../../shared/product";
import { daysText } from "../../shared/retention";
import type { Draft } from "../draft";
import "./history.css";
import { RecordingDialog, useRecordings } from "../recordings";
import { Entry, PlainEntry, type Row } from "./row";
import { Selection } from "./selection";
import { Statistics } from "./statistics";

const PAGE = 50;
const PAUSE_OF_TYPING = 180;
const REFRESHED_EVERY = 60_000;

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
    const page: Awaited<ReturnType<typeof call<"query_history">>> = await call("query_history", {
      query,
    });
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
    wanted,
    last?.id,
    last?.revision,
    last?.delivery.kind,
    product.capture?.phase === "idle",
    product.historyPolicy?.revision,
    product.pendingRevision,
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
  return { ...loaded, value: useLast(loaded) };
}

function dayName(day: number, t: Text): string {
  const now = new Date();
  if (day === midnight(now)) return t("v7.today");
  if (day === midnight(now, -1)) return t("v7.yesterday");
  const isThisYear = new Date(day).getFullYear() === now.getFullYear();
  return new Intl.DateTimeFormat(document.documentElement.lang, {
    day: "numeric",
    month: "long",
    ...(!isThisYear && { year: "numeric" }),
  }).format(day);
}

const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);

interface Properties {
  /** A dialog lies over it. */
  covered: boolean;
  draft: Draft;
  /** Stands above the list, unless something is searched. */
  children: ReactNode;
}

export function History({ covered, draft, children }: Properties) {
  const { selecting, select } = draft;
  const t = useText();
  const { value: product } = useProduct();
  const [typed, setTyped] = useState("");
  const [wanted, setWanted] = useState(PAGE);
  const field = useRef<HTMLInputElement>(null);
  const { value: page, failed, reload } = useRows(typed.trim(), wanted);
  // What the last search found stays until the next one is done.
  const search = page?.search ?? typed.trim();
  const type = (text: string) => {
    setTyped(text);
    setPlaying(null);
    setChosen([]);
    if (text.trim() !== typed.trim()) setWanted(PAGE);
  };

  const kept = useRecordings((page?.rows ?? []).map((row) => row.id));
  const [playing, setPlaying] = useState<string | null>(null);
  const [chosen, setChosen] = useState<string[]>([]);
  useEffect(() => {
    setPlaying(null);
    setChosen([]);
  }, [covered, selecting]);
  const wasCovered = useRef(covered);
  useEffect(() => {
    if (wasCovered.current && !covered) void reload();
    wasCovered.current = covered;
  }, [covered, reload]);

  const days = new Map<number, Row[]>();
  for (const row of page?.rows ?? []) {
    const day = midnight(row.createdAt);
    days.get(day)?.push(row) ?? days.set(day, [row]);
  }
  const today = midnight(new Date());
  const title = search ? "v7.results" : days.has(today) ? "v7.today" : "v7.history";
  const policy = product.historyPolicy;
  const texts = (days.get(today) ?? []).filter(({ audioOnly }) => !audioOnly);
  const lengths = texts.map(
    ({ id, durationMs }) => durationMs ?? kept?.recordings.get(id)?.durationMs,
  );
  const stored = !policy?.enabled
    ? kept?.days && !policy?.withoutSaving
      ? t("v7.audioStored", { days: daysText(kept.days, t) })
      : t("v7.notStored")
    : policy.retentionDays === null
      ? t("v7.indefinite")
      : t("v7.local", { days: daysText(policy.retentionDays, t) });
  return (
    <section className="history">
      {(days.size > 0 || search || typed || selecting) && (
        <header>
          <h2>
            {t(title)}{" "}
            {search && page && <small>{`${page.rows.length}${page.hasMore ? "+" : ""}`}</small>}
          </h2>
          {!search && texts.length > 0 && (
            <Statistics
              words={sum(texts.map(({ wordCount }) => wordCount))}
              count={texts.length}
              spoken={lengths.includes(undefined) ? undefined : sum(lengths as number[]) / 1000}
            />
          )}
          <div className="history-tools">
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
            {(days.size > 0 || selecting) && (
              <IconButton
                icon={selecting ? X : ListChecks}
                label={t(selecting ? "v7.cancel" : "v7.selectRows")}
                aria-pressed={selecting}
                onClick={() => select(!selecting)}
              />
            )}
          </div>
        </header>
      )}
      {selecting && (
        <Selection
          rows={(page?.rows ?? []).filter(({ id }) => chosen.includes(id))}
          draft={draft}
          deleted={(failed) => {
            setChosen(failed);
            void reload();
            if (failed.length === 0) select(false);
          }}
        />
      )}
      {!search && children}
      {failed && (
        <button type="button" className="btn" onClick={() => void reload()}>
          {t("consumer.retry")}
        </button>
      )}
      {[...days].map(([day, rows]) => (
        <section key={day}>
          {(day !== today || search) && <h3>{dayName(day, t)}</h3>}
          <ul>
            {rows.map((row) => {
              const recording = kept?.recordings.get(row.id);
              const play = (plays: boolean) => setPlaying(plays ? row.id : null);
              if (selecting) {
                const isChosen = chosen.includes(row.id);
                const choose = () =>
                  setChosen(isChosen ? chosen.filter((id) => id !== row.id) : [...chosen, row.id]);
                return (
                  <PlainEntry
                    key={row.id}
                    row={row}
                    recording={recording}
                    chosen={isChosen}
                    onClick={choose}
                  />
                );
              }
              if (row.audioOnly)
                return (
                  <PlainEntry
                    key={row.id}
                    row={row}
                    recording={recording}
                    onClick={() => play(true)}
                  />
                );
              return (
                <Entry
                  key={row.id}
                  row={row}
                  recording={recording}
                  draft={draft}
                  plays={row.id === playing}
                  play={play}
                  changed={() => void reload()}
                />
              );
            })}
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
            {policy?.enabled && <p className="stored">{stored}</p>}
          </div>
        ))}
      {page?.hasMore && (
        <button type="button" className="btn" onClick={() => setWanted(wanted + PAGE)}>
          {t("v7.moreRows")}
        </button>
      )}
      {days.size > 0 && <p className="stored">{stored}</p>}
      {page?.rows.some(({ id, audioOnly }) => audioOnly && id === playing) && (
        <RecordingDialog id={playing!} close={() => setPlaying(null)} />
      )}
    </section>
  );
}
