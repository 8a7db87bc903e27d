import { useText } from "../../texts";
import { InHeading } from "../shared/heading";
import { useHasMicrophone } from "../shared/microphone";
import { isAtRest, useProduct } from "../shared/product";

/** Whether everything is there for a dictation. While its model isn't, the page says so by itself. */
export function Status() {
  const t = useText();
  const { value: product } = useProduct();
  const hasMicrophone = useHasMicrophone();
  if (product.preparation?.phase !== "ready" || !isAtRest(product)) return null;
  const hasKey =
    product.shortcuts.record.state === "available" && product.desktopAccess?.typing !== "missing";
  return (
    <InHeading>
      <span role="status" className="state" data-ready={hasKey && hasMicrophone}>
        {t(!hasMicrophone ? "v7.caption_mic" : hasKey ? "v7.ready" : "v7.statusWarning")}
      </span>
    </InHeading>
  );
}
