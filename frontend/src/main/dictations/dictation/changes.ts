// What differs between the two versions of a text.

/** Words, white space, and everything else by itself. */
const tokens = (text: string) => text.match(/[\p{L}\p{N}]+|\s+|[^]/gu) ?? [];

/** How far ahead a word of one version is looked for in the other. */
const AHEAD = 10;

export interface Piece {
  text: string;
  /** The other version doesn't have it at this place. */
  isOwn: boolean;
}

export function compare(shown: string, other: string): Piece[] {
  const others = tokens(other);
  let place = 0;
  const pieces: Piece[] = [];
  for (const token of tokens(shown)) {
    const found = others.slice(place, place + AHEAD).indexOf(token);
    if (found >= 0) place += found + 1;
    const isOwn = found < 0 && token.trim() !== "";
    const last = pieces.at(-1);
    if (last?.isOwn === isOwn) last.text += token;
    else pieces.push({ text: token, isOwn });
  }
  return pieces;
}
