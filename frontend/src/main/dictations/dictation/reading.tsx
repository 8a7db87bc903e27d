// A dictation to read, hear, copy and insert again.

import { BookPlus, Download, Flag, MicOff, NotebookPen, RotateCcw, Trash2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";

import type { ResultVariant } from "../../../bindings";
import { Confirm, Dialog } from "../../../controls/dialog";
import { useAction } from "../../../controls/hooks";
import { Item, Popup } from "../../../controls/popup";
import { call } from "../../../core/bridge";
import { useText } from "../../../texts";
import { useProduct } from "../../shared/product";
import type { Draft } from "../draft";
import { Player, useRecordings } from "../recordings";
import { useReport } from "../report";
import { insertAgain, saveToFile } from "../stored_texts";
import { VariantChoice } from "../variant_choice";
import { compare } from "./changes";
import { WordForm } from "./word_form";
import { closeDictation, Outcome, type Texts, type Work } from "./work";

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

function Compared(props: { text: string; other: string; showsGone: boolean }) {
  return compare(props.text, props.other, props.showsGone).map(({ text, kind }, place) => {
    if (kind === "common") return text;
    return kind === "own" ? <mark key={place}>{text}</mark> : <del key={place}>{text}</del>;
  });
}

interface Properties {
  texts: Texts;
  draft: Draft;
  work: Work;
  correct(): void;
  recognise(): void;
  /** Missing when there is nothing to take back. */
  undo: (() => void) | null;
}

export function Reading({ texts, draft, work, correct, recognise, undo }: Properties) {
  const t = useText();
  const { value: product, reload: refresh } = useProduct();
  const [variant, setVariant] = useState<ResultVariant>("ready");
  const [marks, setMarks] = useState(false);
  const [asked, ask] = useState<"audio" | "entry" | null>(null);
  const [word, setWord] = useState<string | null>(null);
  const remove = useAction();
  const sheet = useRef<HTMLDivElement>(null);
  const selected = useSelected(sheet);
  const { id, revision, isArchived, hasReady } = texts.result;
  const kept = useRecordings([id]);
  const recording = kept?.recordings.get(id);
  const report = useReport({ id, revision }, () => {});

  const { busy } = work;
  const shown = hasReady ? variant : "original";
  const text = texts[variant];
  const isReady = variant === "ready";
  const differs = texts.ready !== texts.original;
  return (
    <Dialog title={t("v7.dictation")} close={closeDictation} busy={busy} wide>
      {(differs || undo) && (
        <div className="versions">
          {differs && (
            <>
              <VariantChoice value={variant} onChange={setVariant} />
              <button
                type="button"
                className="btn ghost"
                aria-pressed={marks}
                onClick={() => setMarks(!marks)}
              >
                {t(marks ? "v7.hideChanges" : "v7.changes")}
              </button>
            </>
          )}
          {undo && (
            <button type="button" className="btn ghost" disabled={busy} onClick={undo}>
              {t("v7.undoEdit")}
            </button>
          )}
        </div>
      )}
      <div ref={sheet} key={variant} className="dictated sheet" dir="auto">
        {marks && differs ? (
          <Compared text={text} other={texts[isReady ? "original" : "ready"]} showsGone={isReady} />
        ) : (
          text
        )}
      </div>
      {recording ? (
        <Player recording={recording} />
      ) : kept ? (
        <p>{t("v7.noAudio")}</p>
      ) : (
        <div className="player" />
      )}
      <Outcome of={work} />
      <div className="buttons">
        <Popup label={t("v7.more")}>
          <Item
            icon={NotebookPen}
            title={t("v7.toDraft")}
            onClick={() => {
              closeDictation();
              draft.open([text]);
            }}
          />
          <Item
            icon={BookPlus}
            title={t("v7.toDictionary")}
            onClick={() => setWord(selected.trim())}
          />
          <Item
            icon={Download}
            title={t("v7.exportFile")}
            onClick={() =>
              void work.run(() =>
                saveToFile((path) => call("export_result", { id, revision, variant: shown, path })),
              )
            }
          />
          {isArchived && recording && (
            <Item icon={RotateCcw} title={t("v7.recognize")} onClick={recognise} />
          )}
          {isArchived && report && (
            <Item icon={Flag} title={t("v7.recognitionError")} onClick={report.open} />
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
            disabled={busy}
            onClick={() =>
              void work.run(async () => {
                await insertAgain(texts.result, shown);
                closeDictation();
                return "";
              })
            }
          >
            {t("v7.replay")}
          </button>
        )}
        {isArchived && isReady && (
          <button type="button" className="btn" disabled={busy} onClick={correct}>
            {t("v7.edit")}
          </button>
        )}
        <button
          type="button"
          className="btn primary"
          disabled={busy}
          // The selection stays.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() =>
            void work.run(async () => {
              if (selected) await navigator.clipboard.writeText(selected);
              else await call("copy_result", { id, revision, variant: shown });
              return "v7.copied";
            })
          }
        >
          {t(selected ? "v7.copySelected" : "v7.copyAll")}
        </button>
      </div>
      {report?.dialog}
      {word !== null && (
        <WordForm
          text={word}
          close={() => setWord(null)}
          saved={() => {
            setWord(null);
            void work.run(async () => "v7.wordAdded");
          }}
        />
      )}
      {asked === "audio" && (
        <Confirm
          title={t("v7.deleteAudio")}
          text={t("v7.permanent")}
          yes={t("v7.delete")}
          action={remove}
          work={() => call("delete_history_audio", { id })}
          close={() => ask(null)}
        />
      )}
      {asked === "entry" && (
        <Confirm
          title={t("v7.deleteEntry")}
          text={t("v7.permanent")}
          yes={t("v7.delete")}
          action={remove}
          work={async () => {
            await call("delete_history_entry", { id });
            void refresh();
            closeDictation();
          }}
          close={() => ask(null)}
        />
      )}
    </Dialog>
  );
}
