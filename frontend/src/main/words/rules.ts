// The user's dictionary, as the core holds it.

import type { DictionaryEntry, DictionaryRule, WordAlias } from "../../bindings";
import { call } from "../../core/bridge";

export type Entry = DictionaryEntry;
export type Kind = DictionaryRule["kind"];

const PAGE = 30;

export async function readRules(): Promise<Entry[]> {
  const all = new Map<string, Entry>();
  for (let cursor: string | null = null; ; ) {
    const page: { entries: Entry[]; nextCursor: string | null } = await call("list_rules", {
      cursor,
      limit: PAGE,
    });
    for (const entry of page.entries) {
      if (all.has(entry.id)) throw new Error("Repeated dictionary row");
      all.set(entry.id, entry);
    }
    if (!page.nextCursor) return [...all.values()];
    cursor = page.nextCursor;
  }
}

interface Change {
  rule?: DictionaryRule;
  enabled?: boolean;
  aliases?: WordAlias[];
}

/** `entry` is missing for a new one, which needs a rule. What isn’t changed stays. */
export function saveRule(entry: Entry | undefined, change: Change) {
  const rule = change.rule ?? entry!.rule;
  return call("save_rule", {
    id: entry?.id ?? null,
    rule,
    enabled: change.enabled ?? entry?.enabled ?? true,
    expectedRevision: entry?.revision ?? null,
    aliases: (rule.kind === "hint" && change.aliases) || null,
  });
}

export const termOf = ({ rule }: Entry) => (rule.kind === "hint" ? rule.text : rule.source);
export const replacementOf = ({ rule }: Entry) => (rule.kind === "hint" ? "" : rule.replacement);
export const aliasesOf = (entry: Entry) => entry.aliases ?? [];
export const confirmedForms = (entry: Entry) =>
  aliasesOf(entry)
    .filter(({ confirmed }) => confirmed)
    .map(({ source }) => source);
export const pendingAliases = (entry: Entry) =>
  aliasesOf(entry).filter(({ confirmed }) => !confirmed);

const plain = (text: string) => text.toLocaleLowerCase().replaceAll("ё", "е").trim();

export function matches(entry: Entry, search: string): boolean {
  const wanted = plain(search);
  return (
    plain(`${termOf(entry)} ${replacementOf(entry)}`).includes(wanted) ||
    aliasesOf(entry).some(({ source }) => plain(source).includes(wanted))
  );
}
