// What was dictated, and how to dictate.

import type { ResultView } from "../../bindings";
import { useProduct } from "../../controls/product";
import { useAction } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import type { ViewProperties } from "../sections";
import "./dictations.css";
import { Entry } from "./entry";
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
        <button
          type="button"
          className="btn"
          disabled={copy.busy}
          onClick={() => void copy.run(() => call("copy_result", { id, revision, variant }))}
        >
          {t("v7.copy")}
        </button>
      </div>
      {copy.failed && <p role="alert">{t("v7.failed")}</p>}
    </section>
  );
}

export function Dictations({ path: [id] }: ViewProperties) {
  const { value: snapshot, reload } = useProduct();
  const last = snapshot.lastResult;
  return (
    <div className="dictations">
      <Status />
      <Home />
      <Recoveries entries={snapshot.recoveries} refresh={() => void reload()} />
      {last && !last.isArchived && <LastDictation key={last.id} last={last} />}
      <History covered={!!id} />
      {id && <Entry key={id} id={id.toLowerCase()} />}
    </div>
  );
}
