// What the list shows of the core's history. A long day has thousands of entries: only as many are
// read as the user looks at, and after a change only the newest and those in view are read again.

import { useCallback, useEffect, useRef, useState } from "react";

import type { HistoryCursor, HistoryTotals } from "../../../bindings";
import { call, listen } from "../../../core/bridge";
import { useProduct } from "../../shared/product";
import type { Row } from "./row";

export const PAGE = 50;
const LARGEST_PAGE = 100;
const PAUSE_OF_TYPING = 180;
const REFRESHED_EVERY = 60_000;

/** From the newest on, without a gap. */
export interface List {
  rows: Row[];
  hasMore: boolean;
}
export interface Found extends List {
  search: string;
  /** All that was dictated today; missing while something is searched. */
  today: HistoryTotals | undefined;
}

export const midnight = (time: Date | string, days = 0) => {
  const day = new Date(time);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + days).getTime();
};

/** Where it stands in the list: the first ones are the largest. */
const placeOf = ({ createdAt, id }: HistoryCursor) => `${createdAt} ${id}`;

/** The known rows, but behind the cursor what was read there. */
export function merge(known: List, cursor: HistoryCursor | undefined, page: List): List {
  const start = cursor && placeOf(cursor);
  const before = start ? known.rows.filter((row) => placeOf(row) >= start) : [];
  const rows = [...before, ...page.rows];
  const last = page.rows.at(-1);
  if (!page.hasMore || !last) return { rows, hasMore: false };
  const end = placeOf(last);
  const after = known.rows.filter((row) => placeOf(row) < end);
  // When none of them was known, others may stand between these and what was known.
  if (before.length + after.length === known.rows.length) return { rows, hasMore: true };
  return { rows: [...rows, ...after], hasMore: after.length === 0 || known.hasMore };
}

async function read(search: string, after: HistoryCursor | undefined, limit: number) {
  const cursor = after && { createdAt: after.createdAt, id: after.id };
  const page = await call("query_history", { query: { search, limit, ...(cursor && { cursor }) } });
  const pictures = page.icons ?? [];
  const rows: Row[] = page.entries.map((row) => ({ ...row, picture: pictures[row.icon ?? -1] }));
  return { rows, hasMore: page.nextCursor !== null };
}

/** What may have changed since it was read: the newest, and those that the user sees. */
async function refresh(known: List, search: string, seen: string | undefined): Promise<Found> {
  let list = merge(known, undefined, await read(search, undefined, PAGE));
  const first = list.rows.findIndex(({ id }) => id === seen);
  if (first >= PAGE / 2) {
    const before = list.rows[first - 1];
    list = merge(list, before, await read(search, before, LARGEST_PAGE));
  }
  const from = new Date(midnight(new Date())).toISOString();
  return { ...list, search, today: search ? undefined : await call("history_totals", { from }) };
}

async function extend(list: Found, wanted: number): Promise<Found> {
  let { rows, hasMore } = list;
  while (hasMore && rows.length < wanted) {
    const missing = Math.min(wanted - rows.length, LARGEST_PAGE);
    const page = await read(list.search, rows.at(-1), missing);
    rows = [...rows, ...page.rows];
    hasMore = page.hasMore;
  }
  return { ...list, rows, hasMore };
}

const NOTHING: List = { rows: [], hasMore: true };

/** At least so many, if there are. `firstSeen` tells where those begin that the user sees. */
export function useRows(search: string, wanted: number, firstSeen: () => string | undefined) {
  const { value: product } = useProduct();
  const [value, setValue] = useState<Found>();
  const [failed, setFailed] = useState(false);
  const now = useRef({
    search,
    wanted,
    known: undefined as Found | undefined,
    firstSeen,
    isStale: false,
    reading: undefined as Promise<void> | undefined,
  }).current;
  now.search = search;
  now.wanted = wanted;
  now.firstSeen = firstSeen;

  /** One reading at a time. However often it is asked for meanwhile, one more follows. */
  const readMissing = useCallback(() => {
    const readAll = async () => {
      for (;;) {
        const { search, wanted, isStale } = now;
        const known = now.known?.search === search ? now.known : undefined;
        const isShort = known?.hasMore && known.rows.length < wanted;
        if (!isStale && !isShort) return;
        now.isStale = false;
        const fresh = isStale ? await refresh(known ?? NOTHING, search, now.firstSeen()) : known!;
        const found = await extend(fresh, wanted);
        if (now.search !== search) continue;
        setValue((now.known = found));
        setFailed(false);
      }
    };
    now.reading ??= readAll()
      .catch(() => setFailed(true))
      .finally(() => (now.reading = undefined));
    return now.reading;
  }, [now]);
  const reload = useCallback(() => {
    now.isStale = true;
    return readMissing();
  }, [now, readMissing]);

  const last = product.lastResult;
  const changes = [
    search,
    last?.id,
    last?.revision,
    last?.delivery.kind,
    product.capture?.phase === "idle",
    product.historyPolicy?.revision,
    product.pendingRevision,
  ].join();
  useEffect(() => {
    if (!search) return void reload();
    const timer = setTimeout(() => void reload(), PAUSE_OF_TYPING);
    return () => clearTimeout(timer);
  }, [changes, search, reload]);
  useEffect(() => void readMissing(), [wanted, readMissing]);
  useEffect(() => {
    const again = () => void reload();
    const ends = [listen("history-icons-changed", again), listen("history-audio-changed", again)];
    window.addEventListener("focus", again);
    const timer = setInterval(() => document.hidden || again(), REFRESHED_EVERY);
    return () => {
      for (const end of ends) end();
      window.removeEventListener("focus", again);
      clearInterval(timer);
    };
  }, [reload]);

  /** These are deleted. */
  const forget = useCallback(
    (ids: string[]) => {
      if (now.known) {
        now.known = { ...now.known, rows: now.known.rows.filter(({ id }) => !ids.includes(id)) };
        setValue(now.known);
      }
      void reload();
    },
    [now, reload],
  );
  return { value, failed, reload, forget };
}
