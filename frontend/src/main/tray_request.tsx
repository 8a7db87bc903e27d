// The tray opens the last dictation here, even while this page still loads.

import { useEffect } from "react";

import { tell } from "../core/bridge";
import { usePossibleProduct } from "./shared/product";

export function TrayRequest() {
  const { trayOpenLast: request, lastResult: last } = usePossibleProduct().value ?? {};
  const requestId = request?.requestId;
  useEffect(() => {
    if (!requestId) return;
    const isLast = request.resultId === last?.id && request.revision === last?.revision;
    location.hash = isLast ? `texts/${request.resultId}` : "texts";
    tell("ack_tray_open_last", { requestId });
  }, [requestId]);
  return null;
}
