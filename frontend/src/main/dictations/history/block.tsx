// Some entries of the list. They are drawn only near what the user sees, since each takes the page a
// quarter of a megabyte. Elsewhere only their room is kept.

import { memo, useEffect, useLayoutEffect, useRef, useState, type RefObject } from "react";

import { useText } from "../../../texts";
import type { Draft } from "../draft";
import { useRecordings } from "../recordings";
import { Entry, PlainEntry, type Row } from "./row";

const ENTRY = 80; // pixels, as long as nobody has measured them

/** Calls back whenever the element comes near what the user sees, and when it goes. */
function observe(
  place: RefObject<HTMLElement>,
  changed: (near: boolean, height: number) => void,
): () => void {
  const element = place.current!;
  const observer = new IntersectionObserver(
    ([now]) => changed(now!.isIntersecting, now!.boundingClientRect.height),
    { root: element.closest(".scroll"), rootMargin: "1200px 0px" },
  );
  observer.observe(element);
  return () => observer.disconnect();
}

interface Properties {
  rows: Row[];
  /** While several are being chosen. */
  chosen: string[] | undefined;
  choose(ids: string[]): void;
  draft: Draft;
  playing: string | null;
  play(id: string | null): void;
  deleted(ids: string[]): void;
}

interface BlockProperties extends Properties {
  /** The user sees it at once. */
  first: boolean;
}

/** Drawn anew only when something of it has changed, not whenever there are more entries. */
export const Block = memo(DrawnBlock, ({ rows: before, ...were }, { rows, ...are }) => {
  const isSame = (key: keyof typeof are) => are[key] === were[key];
  return (
    before.length === rows.length &&
    before.every((row, place) => row === rows[place]) &&
    (Object.keys(are) as (keyof typeof are)[]).every(isSame)
  );
});

function DrawnBlock({ first, ...list }: BlockProperties) {
  const { rows, playing } = list;
  const place = useRef<HTMLUListElement>(null);
  const [near, setNear] = useState(first);
  const [height, setHeight] = useState(rows.length * ENTRY);
  useLayoutEffect(
    () =>
      observe(place, (isNear, now) => {
        if (isNear) return setNear(true);
        const block = place.current!;
        if (block.contains(document.activeElement)) return; // which would lose the focus
        if (block.childElementCount > 0) setHeight(now);
        setNear(false);
      }),
    [],
  );
  const isDrawn = near || rows.some(({ id }) => id === playing);
  return isDrawn ? (
    <ul ref={place} data-first={rows[0]!.id}>
      <Entries {...list} />
    </ul>
  ) : (
    <ul ref={place} style={{ height }} aria-hidden="true" />
  );
}

function Entries({ rows, chosen, choose, draft, playing, play, deleted }: Properties) {
  const kept = useRecordings(rows.map(({ id }) => id));
  const draw = (row: Row) => {
    const { id } = row;
    const recording = kept?.recordings.get(id);
    if (chosen) {
      const isChosen = chosen.includes(id);
      const change = () => choose(isChosen ? chosen.filter((one) => one !== id) : [...chosen, id]);
      return (
        <PlainEntry key={id} row={row} recording={recording} chosen={isChosen} onClick={change} />
      );
    }
    if (row.audioOnly)
      return <PlainEntry key={id} row={row} recording={recording} onClick={() => play(id)} />;
    return (
      <Entry
        key={id}
        row={row}
        recording={recording}
        draft={draft}
        plays={id === playing}
        play={(plays) => play(plays ? id : null)}
        deleted={() => deleted([id])}
        changed={() => deleted([])}
      />
    );
  };
  return <>{rows.map(draw)}</>;
}

/** What follows comes with a click, or `alone` when the user gets near it. */
export function More({ alone, rows, more }: { alone: boolean; rows: number; more(): void }) {
  const t = useText();
  const place = useRef<HTMLButtonElement>(null);
  const latest = useRef(more);
  latest.current = more;
  useEffect(() => {
    if (alone) return observe(place, (isNear) => isNear && latest.current());
  }, [alone, rows]);
  return (
    <button ref={place} type="button" className="btn" onClick={more}>
      {t("v7.moreRows")}
    </button>
  );
}
