// Another final text for a dictation: written by the user, or recognised anew.

import { useState } from "react";

import { Confirm, Dialog } from "../../../controls/dialog";
import { useAction } from "../../../controls/hooks";
import { useText } from "../../../texts";
import { useStay } from "../../shared/address";
import { useTyped } from "../../shared/typed";
import { RecogniseAgain } from "../recordings";
import { closeDictation, Outcome, type Texts, type Work } from "./work";

interface Properties {
  work: Work;
  /** `isTyped`: the user has changed it letter by letter. */
  replace(text: string, isTyped?: boolean): void;
  back(): void;
}

export function Correction({ text, work, replace, back }: Properties & { text: string }) {
  const t = useText();
  const [edited, edit] = useState(text);
  const [asked, setAsked] = useState(false);
  const discard = useAction();
  const { isTyped, watch } = useTyped();
  useStay(edited !== text, () => work.busy || setAsked(true));
  return (
    <Dialog
      title={t("v7.edit")}
      close={() => (edited === text ? closeDictation() : setAsked(true))}
      busy={work.busy}
      wide
    >
      <textarea
        className="field correction"
        rows={text.length > 400 ? 14 : 6}
        dir="auto"
        aria-label={t("v7.readyText")}
        value={edited}
        onChange={({ target }) => edit(target.value)}
        {...watch}
      />
      <Outcome of={work} />
      <div className="buttons">
        <button type="button" className="btn" disabled={work.busy} onClick={back}>
          {t("v7.cancel")}
        </button>
        <button
          type="button"
          className="btn primary"
          disabled={work.busy || !edited.trim()}
          onClick={() => replace(edited, isTyped)}
        >
          {t("v7.save")}
        </button>
      </div>
      {asked && (
        <Confirm
          title={t("v7.discardEdit")}
          text={t("v7.permanent")}
          yes={t("v7.discard")}
          action={discard}
          work={async () => back()}
          close={() => setAsked(false)}
        />
      )}
    </Dialog>
  );
}

export function Replacement({ texts, work, replace, back }: Properties & { texts: Texts }) {
  const t = useText();
  const { id, revision } = texts.result;
  const [heard, hear] = useState<string | null>(null);
  return (
    <Dialog title={t("v7.recognize")} close={closeDictation} busy={work.busy} wide>
      <p>{t("v7.recognizeHint")}</p>
      <h3 className="sheet-title">{t("v7.currentText")}</h3>
      <div className="dictated sheet" dir="auto">
        {texts.ready}
      </div>
      <h3 className="sheet-title">{t("v7.newText")}</h3>
      <RecogniseAgain id={id} revision={revision} text={heard} hear={hear} />
      <Outcome of={work} />
      <div className="buttons">
        <button type="button" className="btn" disabled={work.busy} onClick={back}>
          {t("v7.back")}
        </button>
        {heard?.trim() && (
          <button
            type="button"
            className="btn primary"
            disabled={work.busy}
            onClick={() => replace(heard)}
          >
            {t("v7.applyText")}
          </button>
        )}
      </div>
    </Dialog>
  );
}
