// What is newer than what runs here.

import { useLast, useLoaded } from "../../controls/hooks";
import { call } from "../../core/bridge";

export function useUpdates() {
  const loaded = useLoaded(
    () => call("desktop_update", { action: "status" }),
    ["desktop-update-state"],
  );
  const view = useLast(loaded);
  return { models: view?.models, reload: loaded.reload };
}
