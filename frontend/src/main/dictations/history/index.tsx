// All past dictations by their days, and the search in them.

import { ListChecks, Search, X } from "lucide-react";
import { useEffect, useMemo, useRef, useState, type ReactNode } from "react";

import { IconButton } from "../../../controls/icon_button";
import { useText, type Text } from "../../../texts";
import { useProduct } from "../../shared/product";
import { daysText } from "../../shared/retention";
import type { Draft } from "../draft";
import "./history.css";
import { RecordingDialog, useRecordings } from "../recordings";
import { Block, More } from "./block";
import type { Row } from "./row";
import { midnight, PAGE, useRows } from "./rows";
import { Selection } from "./selection";
import { Statistics } from "./statistics";

const BLOCK = 25;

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

/** Those of each day, the last one first, in blocks. */
function byDays(rows: Row[]): Map<number, Row[][]> {
  const days = new Map<number, Row[][]>();
  for (const row of rows) {
    const day = midnight(row.createdAt);
    const blocks = days.get(day) ?? [];
    days.set(day, blocks);
    const last = blocks.at(-1);
    if (last && last.length < BLOCK) last.push(row);
    else blocks.push([row]);
  }
  return days;
}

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
  const list = useRef<HTMLElement>(null);
  const firstSeen = () =>
    list.current?.querySelector<HTMLElement>("ul[data-first]")?.dataset["first"];
  const { value: page, failed, reload, forget } = useRows(typed.trim(), wanted, firstSeen);
  // What the last search found stays until the next one is done.
  const search = page?.search ?? typed.trim();
  const type = (text: string) => {
    setTyped(text);
    setPlaying(null);
    setChosen([]);
    if (text.trim() !== typed.trim()) setWanted(PAGE);
  };

  const kept = useRecordings([]);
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

  const days = useMemo(() => byDays(page?.rows ?? []), [page]);
  const today = midnight(new Date());
  const title = search ? "v7.results" : days.has(today) ? "v7.today" : "v7.history";
  const policy = product.historyPolicy;
  const dictated = page?.today;
  const stored = !policy?.enabled
    ? kept?.days && !policy?.withoutSaving
      ? t("v7.audioStored", { days: daysText(kept.days, t) })
      : t("v7.notStored")
    : policy.retentionDays === null
      ? t("v7.indefinite")
      : t("v7.local", { days: daysText(policy.retentionDays, t) });
  return (
    <section className="history" ref={list}>
      {(days.size > 0 || search || typed || selecting) && (
        <header>
          <h2>
            {t(title)}{" "}
            {search && page && <small>{`${page.rows.length}${page.hasMore ? "+" : ""}`}</small>}
          </h2>
          {dictated && dictated.count > 0 && (
            <Statistics
              words={dictated.words}
              count={dictated.count}
              spoken={dictated.durationMs === null ? undefined : dictated.durationMs / 1000}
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
            forget(chosen.filter((id) => !failed.includes(id)));
            setChosen(failed);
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
      {[...days].map(([day, blocks], place) => (
        <section key={day}>
          {(day !== today || search) && <h3>{dayName(day, t)}</h3>}
          {blocks.map((rows, index) => (
            <Block
              key={index}
              first={place + index < 3}
              rows={rows}
              chosen={selecting ? chosen : undefined}
              choose={setChosen}
              draft={draft}
              playing={playing}
              play={setPlaying}
              deleted={forget}
            />
          ))}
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
        <More
          // The rest of today comes by itself.
          alone={!search && midnight(page.rows.at(-1)!.createdAt) === today}
          rows={page.rows.length}
          more={() => setWanted(page.rows.length + PAGE)}
        />
      )}
      {days.size > 0 && <p className="stored">{stored}</p>}
      {page?.rows.some(({ id, audioOnly }) => audioOnly && id === playing) && (
        <RecordingDialog id={playing!} close={() => setPlaying(null)} />
      )}
    </section>
  );
}
