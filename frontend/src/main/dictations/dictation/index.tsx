// One past dictation, over the list.

import { useRef, useState } from "react";

import { Dialog } from "../../../controls/dialog";
import { useAction, useLoaded } from "../../../controls/hooks";
import { call } from "../../../core/bridge";
import { useText } from "../../../texts";
import { useProduct } from "../../shared/product";
import type { Draft } from "../draft";
import { Correction, Replacement } from "./correction";
import "./dictation.css";
import { Reading } from "./reading";
import { closeDictation, readTexts, type Work } from "./work";

export function Dictation({ id, draft }: { id: string; draft: Draft }) {
  const t = useText();
  const { reload: refresh } = useProduct();
  const loaded = useLoaded(() => readTexts(id), [], id);
  const [mode, setMode] = useState<"reading" | "correcting" | "recognising">("reading");
  const [notice, setNotice] = useState("");
  const { busy, failed, run } = useAction();
  // A text that is being corrected stays on the screen, whatever happens to the stored one.
  const known = useRef(loaded.value);
  known.current = loaded.value ?? known.current;

  const texts = mode === "reading" ? loaded.value : known.current;
  if (!texts)
    return (
      <Dialog title={t("v7.dictation")} close={closeDictation} wide>
        {loaded.failed ? (
          <>
            <p role="alert">{t("consumer.texts.gone")}</p>
            <button type="button" className="btn" onClick={() => void loaded.reload()}>
              {t("consumer.retry")}
            </button>
          </>
        ) : (
          <p role="status">{t("consumer.loading")}</p>
        )}
      </Dialog>
    );

  const { revision, undo } = texts.result;
  const work: Work = {
    busy,
    failed,
    notice,
    run(work) {
      setNotice("");
      return run(async () => setNotice(await work()));
    },
  };
  const show = (next: typeof mode) => {
    setMode(next);
    void work.run(async () => ""); // what was said before is over
  };
  /** Whether it went well or not, the next change begins from what is stored by then. */
  const change = (make: () => Promise<unknown>, done: string) =>
    work.run(async () => {
      await make().finally(loaded.reload);
      void refresh();
      setMode("reading");
      return done;
    });
  const replace = (text: string, typedCorrection = false) =>
    void change(
      () => call("edit_history_text", { id, revision, text, typedCorrection }),
      "v7.saved",
    );
  const takeBack = ({ token }: { token: string }) =>
    void change(
      () =>
        call("undo_result_edit", { resultId: id, expectedRevision: revision, undoToken: token }),
      "v7.editUndone",
    );

  const common = { work, replace, back: () => show("reading") };
  if (mode === "correcting") return <Correction text={texts.ready} {...common} />;
  if (mode === "recognising") return <Replacement texts={texts} {...common} />;
  return (
    <Reading
      texts={texts}
      draft={draft}
      work={work}
      correct={() => show("correcting")}
      recognise={() => show("recognising")}
      undo={undo && (() => takeBack(undo))}
    />
  );
}
