// The page's address names what the window shows, such as "#settings/text".

import { useLayoutEffect, useRef, useSyncExternalStore } from "react";

let shown = location.hash;
/** Asks whether to leave what is shown. */
let ask: (() => void) | undefined;
const followers = new Set<() => void>();

window.addEventListener("hashchange", () => {
  if (location.hash === shown) return;
  if (ask) {
    location.replace(shown);
    return ask();
  }
  shown = location.hash;
  for (const follow of followers) follow();
});

function subscribe(follow: () => void) {
  followers.add(follow);
  return () => void followers.delete(follow);
}

export const useAddress = () => useSyncExternalStore(subscribe, () => shown);

/** Leads from the address that is shown to another one, unless somebody has just gone elsewhere. */
export function leadTo(address: string) {
  if (location.hash === shown) location.replace(address);
}

/**
 * While something `isUnsaved`, the address stays, and the user is asked instead. Links don't reach
 * beyond a dialog, but the tray and the indicator do.
 */
export function useStay(isUnsaved: boolean, askToLeave: () => void) {
  const latest = useRef(askToLeave);
  latest.current = askToLeave;
  useLayoutEffect(() => {
    if (!isUnsaved) return;
    ask = () => latest.current();
    return () => (ask = undefined);
  }, [isUnsaved]);
}
