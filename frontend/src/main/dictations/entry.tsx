// One past dictation: to read, hear, correct, copy and insert again.

import { BookPlus, Download, MicOff, NotebookPen, RotateCcw, Trash2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";

import type { ResultVariant } from "../../bindings";
import { Choice } from "../../controls/choice";
import { Confirm, Dialog } from "../../controls/dialog";
import { useAction, useLoaded } from "../../controls/hooks";
import { Item, Popup } from "../../controls/popup";
import { useProduct } from "../../controls/product";
import { call } from "../../core/bridge";
import { readResult } from "../../core/commands";
import { useText } from "../../texts";
import { compare } from "./changes";
import type { Draft } from "./draft";
import { Player, Recognition, useRecordings } from "./recordings";
import { insertAgain, readText, saveToFile } from "./texts";
import { WordForm } from "./word_form";

async function read(id: string) {
  const result = await readResult(id);
  const original = await readText(result, "original");
  return { result, original, ready: result.hasReady ? await readText(result, "ready") : original };
}

/** What is selected inside of the element. */
function useSelected(element: React.RefObject<HTMLElement>): string {
  const [selected, setSelected] = useState("");
  useEffect(() => {
    const changed = () => {
      const selection = getSelection();
      const inside = [selection?.anchorNode, selection?.focusNode].every(
        (node) => node && element.current?.contains(node),
      );
      setSelected(inside ? selection!.toString() : "");
    };
    document.addEventListener("selectionchange", changed);
    return () => document.removeEventListener("selectionchange", changed);
  }, [element]);
  return selected;
}

const close = () => {
  location.hash = "texts";
};

export function Entry({ id, draft }: { id: string; draft: Draft }) {
  const t = useText();
  const { value: product, reload: refresh } = useProduct();
  const loaded = useLoaded(() => read(id), [], id);
  // A text that is being corrected stays on the screen, whatever happens to the stored one.
  const known = useRef(loaded.value);
  known.current = loaded.value ?? known.current;
  const [edited, edit] = useState<string | null>(null);
  const [recognises, setRecognises] = useState(false);
  const [variant, setVariant] = useState<ResultVariant>("ready");
  const [marks, setMarks] = useState(false);
  const [notice, setNotice] = useState("");
  const [asked, ask] = useState<"audio" | "entry" | "edit" | null>(null);
  const [word, setWord] = useState<string | null>(null);
  const act = useAction();
  const answer = useAction();
  const sheet = useRef<HTMLDivElement>(null);
  const selected = useSelected(sheet);
  const recording = useRecordings([id]).recordings.get(id);

  const value = edited === null && !recognises ? loaded.value : known.current;
  if (!value)
    return (
      <Dialog title={t("v7.dictation")} close={close} wide>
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

  const { result } = value;
  const { revision, isArchived } = result;
  const shown = result.hasReady ? variant : "original";
  const text = value[variant];
  const differs = value.ready !== value.original;

  /** The work answers the key of what to say once it went well. */
  const run = (work: () => Promise<string>) => {
    setNotice("");
    return act.run(async () => setNotice(await work()));
  };
  /** The next try begins from what is stored by then. */
  const change = (work: () => Promise<unknown>, done: string) =>
    run(async () => {
      await work().finally(loaded.reload);
      void refresh();
      return done;
    });
  const replace = (text: string) =>
    change(() => call("edit_history_text", { id, revision, text }), "v7.saved").then((went) => {
      if (!went) return;
      edit(null);
      setRecognises(false);
      setVariant("ready");
    });
  const said = (
    <>
      {notice && <p role="status">{t(notice)}</p>}
      {act.failed && <p role="alert">{t("v7.failed")}</p>}
    </>
  );

  if (edited !== null)
    return (
      <Dialog
        title={t("v7.edit")}
        close={() => (edited === value.ready ? close() : ask("edit"))}
        busy={act.busy}
        wide
      >
        <textarea
          className="field correction"
          autoFocus
          rows={value.ready.length > 400 ? 14 : 6}
          dir="auto"
          aria-label={t("v7.readyText")}
          value={edited}
          onChange={({ target }) => edit(target.value)}
        />
        {said}
        <div className="buttons">
          <button type="button" className="btn" disabled={act.busy} onClick={() => edit(null)}>
            {t("v7.cancel")}
          </button>
          <button
            type="button"
            className="btn primary"
            disabled={act.busy || !edited.trim()}
            onClick={() => void replace(edited)}
          >
            {t("v7.save")}
          </button>
        </div>
        {asked === "edit" && (
          <Confirm
            title={t("v7.discardEdit")}
            text={t("v7.permanent")}
            yes={t("v7.discard")}
            action={answer}
            work={async () => edit(null)}
            close={() => ask(null)}
          />
        )}
      </Dialog>
    );

  if (recognises)
    return (
      <Dialog title={t("v7.recognize")} close={close} busy={act.busy} wide>
        <p>{t("v7.recognizeHint")}</p>
        <Recognition id={id} revision={revision} replace={{ with: replace, busy: act.busy }} />
        <h3 className="sheet-title">{t("v7.currentText")}</h3>
        <div className="dictated sheet" dir="auto">
          {value.ready}
        </div>
        {said}
        <div className="buttons">
          <button type="button" className="btn" disabled={act.busy} onClick={() => setRecognises(false)}>
            {t("v7.back")}
          </button>
        </div>
      </Dialog>
    );

  return (
    <Dialog title={t("v7.dictation")} close={close} busy={act.busy} wide>
      <div className="versions">
        {differs && (
          <>
            <Choice
              label={t("v7.version")}
              options={[
                { id: "ready", title: t("v7.readyText") },
                { id: "original", title: t("consumer.texts.audio.transcript") },
              ]}
              value={variant}
              onChange={(version) => {
                setVariant(version);
                setNotice("");
              }}
            />
            <button type="button" className="btn ghost" aria-pressed={marks} onClick={() => setMarks(!marks)}>
              {t(marks ? "v7.hideChanges" : "v7.changes")}
            </button>
          </>
        )}
        {result.undo && (
          <button
            type="button"
            className="btn ghost"
            disabled={act.busy}
            onClick={() =>
              void change(
                () =>
                  call("undo_result_edit", {
                    resultId: id, expectedRevision: revision, undoToken: result.undo!.token,
                  }),
                "v7.editUndone",
              )
            }
          >
            {t("v7.undoEdit")}
          </button>
        )}
      </div>
      <div ref={sheet} key={variant} className="dictated sheet" dir="auto">
        {marks && differs
          ? compare(text, value[variant === "ready" ? "original" : "ready"]).map(({ text, isOwn }, place) =>
              isOwn ? <mark key={place}>{text}</mark> : text,
            )
          : text}
      </div>
      {recording ? <Player recording={recording} /> : <p>{t("v7.noAudio")}</p>}
      {said}
      <div className="buttons">
        <Popup label={t("v7.more")}>
          <Item
            icon={NotebookPen}
            title={t("v7.toDraft")}
            onClick={() => {
              close();
              draft.open([text]);
            }}
          />
          <Item icon={BookPlus} title={t("v7.toDictionary")} onClick={() => setWord(selected.trim())} />
          <Item
            icon={Download}
            title={t("v7.exportFile")}
            onClick={() =>
              void run(() =>
                saveToFile((path) => call("export_result", { id, revision, variant: shown, path })),
              )
            }
          />
          {isArchived && recording && (
            <Item icon={RotateCcw} title={t("v7.recognize")} onClick={() => setRecognises(true)} />
          )}
          {(recording || isArchived) && <hr />}
          {recording && (
            <Item icon={MicOff} title={t("v7.deleteAudio")} danger onClick={() => ask("audio")} />
          )}
          {isArchived && (
            <Item icon={Trash2} title={t("v7.deleteEntry")} danger onClick={() => ask("entry")} />
          )}
        </Popup>
        {product.shortcuts.repeatLast === "available" && (
          <button
            type="button"
            className="btn"
            disabled={act.busy}
            onClick={() => void run(() => insertAgain(result, shown).then(() => "")).then((armed) => armed && close())}
          >
            {t("v7.replay")}
          </button>
        )}
        {isArchived && variant === "ready" && (
          <button type="button" className="btn" disabled={act.busy} onClick={() => edit(value.ready)}>
            {t("v7.edit")}
          </button>
        )}
        <button
          type="button"
          className="btn primary"
          disabled={act.busy}
          // The selection stays.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() =>
            void run(async () => {
              if (selected) await navigator.clipboard.writeText(selected);
              else await call("copy_result", { id, revision, variant: shown });
              return "v7.copied";
            })
          }
        >
          {t(selected ? "v7.copySelected" : "v7.copyAll")}
        </button>
      </div>
      {word !== null && (
        <WordForm
          text={word}
          close={() => setWord(null)}
          saved={() => {
            setWord(null);
            setNotice("v7.wordAdded");
          }}
        />
      )}
      {asked === "audio" && (
        <Confirm
          title={t("v7.deleteAudio")}
          text={t("v7.permanent")}
          yes={t("v7.delete")}
          action={answer}
          work={() => call("delete_history_audio", { id })}
          close={() => ask(null)}
        />
      )}
      {asked === "entry" && (
        <Confirm
          title={t("v7.deleteEntry")}
          text={t("v7.permanent")}
          yes={t("v7.delete")}
          action={answer}
          work={async () => {
            await call("delete_history_entry", { id });
            void refresh();
            close();
          }}
          close={() => ask(null)}
        />
      )}
    </Dialog>
  );
}
