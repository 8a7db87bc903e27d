// Dictated texts, as the core keeps them.

import type { ResultVariant, ResultView } from "../../bindings";
import { call } from "../../core/bridge";
import { readResult } from "../../core/commands";

const WINDOW = 4096;

interface Page {
  text: string;
  nextOffset: string | null;
}

/** The whole of a text that comes in pages. */
export async function readPages(
  page: (offset: string, limit: number) => Promise<Page>,
): Promise<string> {
  let text = "";
  for (let offset: string | null = "0"; offset !== null; ) {
    const next: Page = await page(offset, WINDOW);
    text += next.text;
    offset = next.nextOffset;
  }
  return text;
}

export const readText = ({ id, revision }: ResultView, variant: ResultVariant) =>
  readPages((offset, limit) => call("read_result", { id, revision, variant, offset, limit }));

/** What the user sees in the list is still what the core has. */
export async function readUnchanged({
  id,
  revision,
}: {
  id: string;
  revision: string;
}): Promise<ResultView> {
  const result = await readResult(id);
  if (result.revision !== revision) throw new Error("Stale history entry");
  return result;
}

/** From now on it waits for the key that inserts it. */
export async function insertAgain(
  { id, revision }: ResultView,
  variant: ResultVariant,
): Promise<void> {
  const { kind } = await call("arm_result_replay", { id, revision, variant });
  if (kind !== "armed") throw new Error("The key that inserts a text doesn't work");
}

/** Asks the user for a file, and answers the key of what to tell them. They may want none. */
export async function saveToFile(write: (path: string) => Promise<unknown>): Promise<string> {
  const path = await call("choose_new_file", { name: "Quillvox.txt" });
  if (path === null) return "";
  await write(path);
  return "v7.fileSaved";
}
