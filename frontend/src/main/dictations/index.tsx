// What was dictated, and how to dictate.

import type { ResultView } from "../../bindings";
import { useAction } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { InHeading } from "../shared/heading";
import { useProduct } from "../shared/product";
import "./dictations.css";
import { Dictation } from "./dictation";
import { DraftButton, DraftDialog, useDraft } from "./draft";
import { Files, TranscribeButton } from "./files";
import { History } from "./history";
import { Home } from "./home";
import { Recoveries } from "./recoveries";
import { Status } from "./status";

function LastDictation({ last }: { last: ResultView }) {
  const t = useText();
  const { id, revision, effectiveVariant: variant } = last;
  const copy = useAction();
  return (
    <section className="last">
      <h2>{t("v7.last")}</h2>
      <div>
        <p className="dictated">{last.preview}</p>
        <div className="last-buttons">
          <a className="btn" href={`#texts/${id}`} draggable={false}>
            {t("v7.open")}
          </a>
          <button
            type="button"
            className="btn"
            disabled={copy.busy}
            onClick={() => void copy.run(() => call("copy_result", { id, revision, variant }))}
          >
            {t("v7.copy")}
          </button>
        </div>
      </div>
      {copy.failed && <p role="alert">{t("v7.failed")}</p>}
    </section>
  );
}

export function Dictations({ path }: { path: string[] }) {
  const { value: snapshot } = useProduct();
  const last = snapshot.lastResult;
  const draft = useDraft();
  const [id, file] = path[0] === "files" ? [undefined, path[1]] : path;
  return (
    <div className="dictations">
      <Status />
      <InHeading>
        <TranscribeButton />
        <DraftButton draft={draft} />
      </InHeading>
      <Home />
      <Recoveries />
      <Files opened={file} />
      <History covered={!!id} draft={draft}>
        {last && !last.isArchived && <LastDictation key={last.id} last={last} />}
      </History>
      {id && <Dictation key={id} id={id.toLowerCase()} draft={draft} />}
      {draft.isOpen && <DraftDialog draft={draft} />}
    </div>
  );
}
