import { ArrowRight, Pencil, Trash2 } from "lucide-react";

import type { WordAlias } from "../../bindings";
import { IconButton } from "../../controls/icon_button";
import { useText } from "../../texts";
import {
  aliasesOf,
  confirmedForms,
  pendingAliases,
  replacementOf,
  saveRule,
  termOf,
  type Entry,
} from "./rules";

interface Properties {
  entry: Entry;
  busy: boolean;
  /** Nothing can be accepted meanwhile. */
  editing: boolean;
  change(work: () => Promise<unknown>): void;
  edit(): void;
  remove(): void;
}

export function WordRow({ entry, busy, editing, change, edit, remove }: Properties) {
  const t = useText();
  const term = termOf(entry);
  const forms = confirmedForms(entry);
  const pending = pendingAliases(entry);
  const isSuggestion = entry.learned && !entry.enabled && pending.length > 0 && forms.length === 0;

  const accept = (alias: WordAlias) =>
    change(() =>
      saveRule(entry, {
        enabled: entry.enabled || isSuggestion,
        aliases: aliasesOf(entry).map((one) => (one === alias ? { ...one, confirmed: true } : one)),
      }),
    );
  const decline = (alias: WordAlias) =>
    change(() => saveRule(entry, { aliases: aliasesOf(entry).filter((one) => one !== alias) }));

  return (
    <>
      {pending.map((alias) => (
        <div key={alias.source + alias.context} className="row">
          <span className="row-text" dir="auto">
            {alias.source} <ArrowRight size={15} aria-hidden="true" /> {term}
          </span>
          <button
            type="button"
            className="btn"
            disabled={busy || editing}
            onClick={() => accept(alias)}
          >
            {t("v7.acceptPronunciation")}
          </button>
          <button
            type="button"
            className="btn"
            disabled={busy || editing}
            onClick={() => decline(alias)}
          >
            {t("v7.declinePronunciation")}
          </button>
        </div>
      ))}
      {!isSuggestion && (
        <div className="row word" data-enabled={entry.enabled}>
          <div className="row-text" dir="auto">
            <button type="button" className="word-term" disabled={busy} onClick={edit}>
              {term}
            </button>
            {entry.rule.kind === "hint" ? (
              forms.length > 0 && <small>{forms.join(", ")}</small>
            ) : (
              <span className="word-replacement">
                <ArrowRight size={15} aria-hidden="true" />
                {replacementOf(entry)}
              </span>
            )}
          </div>
          {entry.learned && <small className="word-badge">{t("v7.automatic")}</small>}
          <button
            type="button"
            role="switch"
            className="switch"
            aria-checked={entry.enabled}
            aria-label={t("v7.enable", { term })}
            disabled={busy}
            onClick={() =>
              change(() => saveRule(entry, { enabled: !entry.enabled, aliases: entry.aliases }))
            }
          />
          <IconButton icon={Pencil} label={t("v7.edit")} disabled={busy} onClick={edit} />
          <IconButton icon={Trash2} label={t("v7.delete")} disabled={busy} onClick={remove} />
        </div>
      )}
    </>
  );
}
