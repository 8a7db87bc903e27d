// The text of a file, to read and to copy.

import { useState } from "react";

import type { FileEntry } from "../../../bindings";
import { Dialog } from "../../../controls/dialog";
import { useAction } from "../../../controls/hooks";
import { call } from "../../../core/bridge";
import { useText } from "../../../texts";
import { DeleteFile } from "./delete";
import { nameOf } from "./row";

const close = () => {
  location.hash = "texts";
};

export function FileText({ entry }: { entry: FileEntry | undefined }) {
  const t = useText();
  const [copied, setCopied] = useState(false);
  const [asked, setAsked] = useState(false);
  const { busy, failed, run } = useAction();
  if (!entry)
    return (
      <Dialog title={t("settings.history.title")} close={close}>
        <p role="alert">{t("consumer.texts.gone")}</p>
      </Dialog>
    );

  const { id, transcription_text: text } = entry;
  const again = () => call("retry_history_entry_transcription", { id }).then(close);
  return (
    <Dialog title={nameOf(entry)} close={close} busy={busy} wide>
      <div className="dictated sheet file-text" dir="auto" tabIndex={0}>
        {text}
      </div>
      {failed && <p role="alert">{t("v7.failed")}</p>}
      <div className="buttons">
        {copied && <span role="status">{t("v7.copied")}</span>}
        <button type="button" className="btn" disabled={busy} onClick={() => setAsked(true)}>
          {t("v7.delete")}
        </button>
        <button type="button" className="btn" disabled={busy} onClick={() => void run(again)}>
          {t("v7.recognize")}
        </button>
        <button
          type="button"
          className="btn primary"
          disabled={busy}
          onClick={() => void run(() => navigator.clipboard.writeText(text)).then(setCopied)}
        >
          {t("v7.copy")}
        </button>
      </div>
      {asked && <DeleteFile entry={entry} deleted={close} close={() => setAsked(false)} />}
    </Dialog>
  );
}
