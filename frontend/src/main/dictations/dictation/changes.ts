// What differs between the two versions of a text.

/** Words, white space, and everything else by itself. */
const tokens = (text: string): string[] => text.match(/[\p{L}\p{N}]+|\s+|[^]/gu) ?? [];
const isWord = (token = "") => /[\p{L}\p{N}]/u.test(token);

/** How many tokens apart the next word that both versions have may be. */
const FARTHEST = 1000;

export interface Piece {
  text: string;
  /** "own" and "gone": only this version has it at this place, or only the other one. */
  kind: "common" | "own" | "gone";
}

/** Where both go on with the same word, or else their ends. */
function nextCommon(ours: string[], theirs: string[], own: number, other: number) {
  for (let apart = 1; apart < FARTHEST; apart++)
    for (let skipped = 0; skipped <= apart; skipped++) {
      const word = ours[own + skipped];
      if (isWord(word) && word === theirs[other + apart - skipped])
        return [own + skipped, other + apart - skipped] as const;
    }
  return [ours.length, theirs.length] as const;
}

/** With `showsGone`, what only the other version has stands in its place among the words. */
export function compare(shown: string, other: string, showsGone: boolean): Piece[] {
  const ours = tokens(shown);
  const theirs = tokens(other);
  const pieces: Piece[] = [];
  const add = (kind: Piece["kind"], text: string) => {
    const last = pieces.at(-1);
    if (last?.kind === kind) last.text += text;
    else pieces.push({ text, kind });
  };
  for (let [own, their] = [0, 0]; own < ours.length || their < theirs.length; ) {
    if (ours[own] === theirs[their]) {
      add("common", ours[own++]!);
      their++;
      continue;
    }
    const [nextOwn, nextTheir] = nextCommon(ours, theirs, own, their);
    const gone = theirs.slice(their, nextTheir).join("");
    if (showsGone && gone.trim()) {
      if (/^\s/.test(gone)) add("common", " ");
      add("gone", gone.trim());
      if (/\s$/.test(gone) && isWord(ours[own])) add("common", " ");
    }
    for (const token of ours.slice(own, nextOwn)) add(token.trim() ? "own" : "common", token);
    [own, their] = [nextOwn, nextTheir];
  }
  return pieces;
}
