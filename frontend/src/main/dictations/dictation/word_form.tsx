// A word of a dictation, to be known from now on.

import { useId, useState, type FormEvent } from "react";

import { Dialog } from "../../../controls/dialog";
import { useAction } from "../../../controls/hooks";
import { call } from "../../../core/bridge";
import { useText } from "../../../texts";
import { readPronunciations } from "../../shared/pronunciations";

interface Properties {
  text: string;
  close(): void;
  saved(): void;
}

export function WordForm({ text, close, saved }: Properties) {
  const t = useText();
  const id = useId();
  const [spelling, setSpelling] = useState(text);
  const [form, setForm] = useState("");
  const action = useAction();
  const { error, aliases } = readPronunciations([], [form]);

  function save(event: FormEvent) {
    event.preventDefault();
    const rule = { kind: "hint" as const, text: spelling.trim() };
    void action
      .run(() =>
        call("save_rule", {
          id: null,
          rule,
          enabled: true,
          expectedRevision: null,
          aliases: aliases ?? null,
        }),
      )
      .then((done) => done && saved());
  }
  return (
    <Dialog title={t("consumer.edit.addName")} close={close} busy={action.busy}>
      <form className="new-word" onSubmit={save}>
        <label htmlFor={`${id}spelling`}>{t("consumer.edit.spelling")}</label>
        <input
          id={`${id}spelling`}
          className="field"
          autoFocus
          value={spelling}
          onChange={({ target }) => setSpelling(target.value)}
        />
        <label htmlFor={`${id}form`}>{t("consumer.edit.pronounce")}</label>
        <input
          id={`${id}form`}
          className="field"
          placeholder={t("v7.optionalPronunciation")}
          value={form}
          onChange={({ target }) => setForm(target.value)}
        />
        {error && <p role="alert">{t(error)}</p>}
        {action.failed && <p role="alert">{t("consumer.edit.saveFailed")}</p>}
        <div className="buttons">
          <button type="button" className="btn" disabled={action.busy} onClick={close}>
            {t("v7.cancel")}
          </button>
          <button
            type="submit"
            className="btn primary"
            disabled={action.busy || !spelling.trim() || error !== undefined}
          >
            {t("v7.save")}
          </button>
        </div>
      </form>
    </Dialog>
  );
}
