// One past dictation, to read, copy and delete.

import { useEffect, useRef, useState } from "react";

import type { ResultVariant, ResultView } from "../../bindings";
import { Confirm, Dialog } from "../../controls/dialog";
import { useAction, useLoaded } from "../../controls/hooks";
import { useProduct } from "../../controls/product";
import { call } from "../../core/bridge";
import { readResult } from "../../core/commands";
import { useText } from "../../texts";
import { DeleteRecording, Player, Recognition, useRecordings } from "./recordings";

const WINDOW = 4096;

async function readText({ id, revision }: ResultView, variant: ResultVariant): Promise<string> {
  let text = "";
  for (let offset: string | null | undefined = "0"; offset != null; ) {
    const page: Awaited<ReturnType<typeof call<"read_result">>> = await call("read_result", {
      id, revision, variant, offset, limit: WINDOW,
    });
    text += page.text;
    offset = page.nextOffset;
  }
  return text;
}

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
      const selection = document.getSelection();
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

export function Entry({ id }: { id: string }) {
  const t = useText();
  const { reload: refresh } = useProduct();
  const { value, failed, reload } = useLoaded(() => read(id), [], id);
  const [variant, setVariant] = useState<ResultVariant>("ready");
  const [asked, setAsked] = useState(false);
  const [copied, setCopied] = useState(false);
  const copy = useAction();
  const remove = useAction();
  const sheet = useRef<HTMLDivElement>(null);
  const selected = useSelected(sheet);
  const recording = useRecordings([id]).get(id);
  const close = () => (location.hash = "texts");

  if (!value)
    return (
      <Dialog title={t("v7.dictation")} close={close} wide>
        {failed ? (
          <>
            <p role="alert">{t("consumer.texts.gone")}</p>
            <button type="button" className="btn" onClick={() => void reload()}>
              {t("consumer.retry")}
            </button>
          </>
        ) : (
          <p role="status">{t("consumer.loading")}</p>
        )}
      </Dialog>
    );

  const { result } = value;
  const copyAll = () =>
    call("copy_result", {
      id, revision: result.revision, variant: result.hasReady ? variant : "original",
    });
  const versions = [
    ["ready", "v7.readyText"],
    ["original", "consumer.texts.audio.transcript"],
  ] as const;
  return (
    <Dialog title={t("v7.dictation")} close={close} busy={copy.busy} wide>
      <div className="versions" role="group" aria-label={t("v7.version")}>
        {versions.map(([version, title]) => (
          <button
            key={version}
            type="button"
            className="pill"
            aria-pressed={version === variant}
            onClick={() => {
              setVariant(version);
              setCopied(false);
            }}
          >
            {t(title)}
          </button>
        ))}
      </div>
      <div ref={sheet} key={variant} className="dictated sheet" dir="auto">
        {value[variant]}
      </div>
      {recording ? (
        <>
          <Player recording={recording} />
          {result.isArchived && <Recognition key={result.revision} id={id} revision={result.revision} />}
        </>
      ) : (
        <p>{t("v7.noAudio")}</p>
      )}
      {copied && <p role="status">{t("v7.copied")}</p>}
      {copy.failed && <p role="alert">{t("v7.failed")}</p>}
      <div className="buttons">
        {recording && <DeleteRecording id={id} />}
        {result.isArchived && (
          <button type="button" className="btn" onClick={() => setAsked(true)}>
            {t("v7.deleteEntry")}
          </button>
        )}
        <button
          type="button"
          className="btn primary"
          disabled={copy.busy}
          // The selection stays.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() =>
            void copy
              .run(() => (selected ? navigator.clipboard.writeText(selected) : copyAll()))
              .then(setCopied)
          }
        >
          {t(selected ? "v7.copySelected" : "v7.copyAll")}
        </button>
      </div>
      {asked && (
        <Confirm
          title={t("v7.deleteEntry")}
          text={t("v7.permanent")}
          yes={t("v7.delete")}
          action={remove}
          work={async () => {
            await call("delete_history_entry", { id });
            void refresh();
            close();
          }}
          close={() => setAsked(false)}
        />
      )}
    </Dialog>
  );
}
