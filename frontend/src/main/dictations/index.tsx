// What was dictated, and how to dictate.

import type { ResultView } from "../../bindings";
import { useProduct } from "../../controls/product";
import { useAction } from "../../controls/hooks";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { keyLabel } from "../../texts/keys";
import type { ViewProperties } from "../sections";
import "./dictations.css";
import { Entry } from "./entry";
import { History } from "./history";
import { Recoveries } from "./recoveries";

function LastDictation({ last }: { last: ResultView }) {
  const t = useText();
  const { id, revision, effectiveVariant: variant } = last;
  const copy = useAction();
  return (
    <section className="last">
      <h2>{t("v7.last")}</h2>
      <p className="dictated">{last.preview}</p>
      <button
        type="button"
        className="btn"
        onClick={() => void copy.run(() => call("copy_result", { id, revision, variant }))}
      >
        {t("v7.copy")}
      </button>
      {copy.failed && <p role="alert">{t("v7.failed")}</p>}
    </section>
  );
}

export function Dictations({ path }: ViewProperties) {
  const t = useText();
  const { value: snapshot, reload } = useProduct();
  const key = snapshot.shortcuts.record.bindingLabel;
  const last = snapshot.lastResult;
  const [id] = path;
  return (
    <div className="dictations">
      {key && (
        <section>
          <h2>
            {t("v7.press")} <kbd>{keyLabel(key, t)}</kbd> {t("v7.speak")}
          </h2>
          <p>{t("v7.cursor")}</p>
        </section>
      )}
      {last && !last.isArchived && <LastDictation key={last.id} last={last} />}
      <Recoveries entries={snapshot.recoveries} refresh={() => void reload()} />
      <History />
      {id && <Entry key={id} id={id.toLowerCase()} />}
    </div>
  );
}
