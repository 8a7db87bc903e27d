import { useText } from "../../texts";
import { InHeading } from "../shared/heading";
import { useProduct } from "../shared/product";

/** Whether everything is there for a dictation. While its model isn't, the page says so by itself. */
export function Status() {
  const t = useText();
  const { preparation, shortcuts } = useProduct().value;
  if (preparation?.phase !== "ready") return null;
  const ready = shortcuts.record.state === "available";
  return (
    <InHeading>
      <span role="status" className="state" data-ready={ready}>
        {t(ready ? "v7.ready" : "v7.statusWarning")}
      </span>
    </InHeading>
  );
}
