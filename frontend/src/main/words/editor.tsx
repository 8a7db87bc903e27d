// The form for a new word, replacement or phrase, and for changing one.

import { Plus, X } from "lucide-react";
import { useId, useState, type FormEvent } from "react";

import type { Action } from "../../controls/hooks";
import { IconButton } from "../../controls/icon_button";
import { useText } from "../../texts";
import { readPronunciations } from "../shared/pronunciations";
import {
  aliasesOf,
  confirmedForms,
  replacementOf,
  saveRule,
  termOf,
  type Entry,
  type Kind,
} from "./rules";

interface Properties {
  kind: Kind;
  /** Missing for a new one. */
  entry?: Entry;
  action: Action;
  change(work: () => Promise<unknown>): void;
  close(): void;
}

export function Editor({ kind, entry, action, change, close }: Properties) {
  const t = useText();
  const id = useId();
  const [term, setTerm] = useState(entry ? termOf(entry) : "");
  const [replacement, setReplacement] = useState(entry ? replacementOf(entry) : "");
  const known = entry ? confirmedForms(entry) : [];
  const [forms, setForms] = useState(known.length ? known : [""]);
  const spoken = readPronunciations(entry ? aliasesOf(entry) : [], forms);
  const isComplete = term.trim() && (kind === "hint" ? !spoken.error : replacement.trim());

  function save(event: FormEvent) {
    event.preventDefault();
    if (!isComplete || action.busy) return;
    const source = term.trim();
    change(() =>
      kind === "hint"
        ? saveRule(entry, { rule: { kind, text: source }, aliases: spoken.aliases })
        : saveRule(entry, { rule: { kind, source, replacement } }),
    );
  }
  const setForm = (place: number, form: string) =>
    setForms(forms.map((other, index) => (index === place ? form : other)));
  const target = {
    id: `${id}target`,
    className: "field",
    value: replacement,
    required: true,
    onChange: ({ target }: { target: { value: string } }) => setReplacement(target.value),
  };

  return (
    <form
      className="word-editor"
      onSubmit={save}
      onKeyDown={(event) => event.key === "Escape" && !action.busy && close()}
    >
      <h2>{t(entry ? "v7.editEntry" : `v7.add_${kind}`)}</h2>
      <label htmlFor={`${id}term`}>{t(`v7.source_${kind}`)}</label>
      <input
        id={`${id}term`}
        className="field"
        autoFocus
        required
        placeholder={t(`v7.example_${kind}`)}
        value={term}
        onChange={({ target }) => setTerm(target.value)}
      />
      {kind === "hint" ? (
        <fieldset>
          <legend>{t("consumer.edit.pronounce")}</legend>
          {forms.map((form, place) => (
            <div key={place} className="word-form">
              <input
                className="field"
                aria-label={t("consumer.edit.pronounce")}
                placeholder={t("v7.optionalPronunciation")}
                value={form}
                onChange={({ target }) => setForm(place, target.value)}
              />
              {forms.length > 1 && (
                <IconButton
                  icon={X}
                  label={t("v7.removePronunciation")}
                  onClick={() => setForms(forms.filter((_, index) => index !== place))}
                />
              )}
              {place === forms.length - 1 && (
                <IconButton
                  icon={Plus}
                  label={t("v7.addPronunciation")}
                  disabled={!form.trim() || !spoken.mayAdd}
                  onClick={() => setForms([...forms, ""])}
                />
              )}
            </div>
          ))}
          {spoken.error && <p role="alert">{t(spoken.error)}</p>}
        </fieldset>
      ) : (
        <>
          <label htmlFor={target.id}>{t(`v7.target_${kind}`)}</label>
          {kind === "phrase" ? (
            <textarea {...target} rows={3} placeholder={t("v7.enterPhrase")} />
          ) : (
            <input {...target} placeholder={t("v7.example_hint")} />
          )}
        </>
      )}
      <div className="buttons">
        <button type="button" className="btn" disabled={action.busy} onClick={close}>
          {t("v7.cancel")}
        </button>
        <button type="submit" className="btn primary" disabled={!isComplete || action.busy}>
          {t("v7.save")}
        </button>
      </div>
    </form>
  );
}
