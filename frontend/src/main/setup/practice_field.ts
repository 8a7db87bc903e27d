// The field to practise in. It is the window's own, and lies over an element of the page: the core
// hears where that is whenever it may have moved.

import { focusable } from "../../controls/focus";
import { call, listen, tell } from "../../core/bridge";

export interface FieldTexts {
  label: string;
  description: string;
  placeholder: string;
}

const { DOCUMENT_POSITION_PRECEDING: BEFORE, DOCUMENT_POSITION_FOLLOWING: AFTER } = Node;

const lies = (element: Element, where: number, other: Element) =>
  (other.compareDocumentPosition(element) & where) !== 0;

/** What Tab leads to next to the field, in the page. */
function neighbours(place: Element) {
  const all = focusable();
  return {
    before: all.findLast((one) => lies(one, BEFORE, place)),
    after: all.find((one) => lies(one, AFTER, place)),
  };
}

interface Edges {
  left: number;
  top: number;
  right: number;
  bottom: number;
}
const rectangle = ({ left, top, right, bottom }: Edges) => ({
  x: left,
  y: top,
  width: Math.max(0, right - left),
  height: Math.max(0, bottom - top),
});

/** What can be seen through all that scrolls or cuts off. */
function visiblePart(place: Element) {
  const seen = { left: 0, top: 0, right: innerWidth, bottom: innerHeight };
  for (let around = place.parentElement; around; around = around.parentElement) {
    if (getComputedStyle(around).overflow === "visible") continue;
    const { left, top, right, bottom } = around.getBoundingClientRect();
    seen.left = Math.max(seen.left, left);
    seen.top = Math.max(seen.top, top);
    seen.right = Math.min(seen.right, right);
    seen.bottom = Math.min(seen.bottom, bottom);
  }
  return rectangle(seen);
}

const DARK = matchMedia("(prefers-color-scheme: dark)");

function theme(place: Element): "dark" | "light" {
  const scheme = getComputedStyle(place).colorScheme;
  return scheme === "dark" || (scheme !== "light" && DARK.matches) ? "dark" : "light";
}

/** Follows the element until the returned function is called. `placed` hears whether the field lies there. */
export function layField(
  contextToken: string,
  place: HTMLElement,
  texts: FieldTexts,
  placed: (ok: boolean) => void,
): () => void {
  let sequence = 0;
  let ended = false;
  let moved = false;
  let reporting = false;

  async function report() {
    const placementEpoch = await call("trial_host_epoch", { contextToken });
    const layout = {
      sequence: String(++sequence),
      placementEpoch,
      rectCss: rectangle(place.getBoundingClientRect()),
      clipCss: visiblePart(place),
      hidden: document.hidden || !place.checkVisibility(),
      theme: theme(place),
      ...texts,
    };
    if (!ended) await call("trial_host_layout", { contextToken, layout });
  }
  async function follow() {
    moved = true;
    if (reporting) return;
    reporting = true;
    while (moved && !ended) {
      moved = false;
      const fault = await report().then(
        () => null,
        (error: { code?: string }) => error,
      );
      // "superseded": it is out of sight, or has moved meanwhile, of which another report tells.
      if (!ended && fault?.code !== "superseded") placed(!fault);
    }
    reporting = false;
  }

  function pressed(event: KeyboardEvent) {
    const { code, shiftKey, ctrlKey, altKey, metaKey } = event;
    if (code !== "Tab" || ctrlKey || altKey || metaKey) return;
    const { before, after } = neighbours(place);
    const focused = document.activeElement ?? document.body;
    const isNext = shiftKey
      ? focused === after
      : !lies(focused, AFTER, place) && !(before && lies(before, AFTER, focused));
    if (!isNext) return;
    event.preventDefault();
    event.stopPropagation();
    tell("trial_host_traverse", { contextToken, backwards: shiftKey });
  }

  const sizes = new ResizeObserver(follow);
  for (let around: Element | null = place; around; around = around.parentElement)
    sizes.observe(around);
  const look = new MutationObserver(follow);
  look.observe(document.documentElement, { attributeFilter: ["data-theme", "class", "dir"] });
  const stop = new AbortController();
  const { signal } = stop;
  for (const event of ["resize", "scroll", "focus", "animationend"])
    window.addEventListener(event, follow, { capture: true, signal });
  document.addEventListener("visibilitychange", follow, { signal });
  DARK.addEventListener("change", follow, { signal });
  window.addEventListener("keydown", pressed, { capture: true, signal });
  const ends = [
    listen("tamsel-trial-layout", follow),
    listen("tamsel-trial-tab", (left) => {
      const { before, after } = neighbours(place);
      if (left.contextToken === contextToken) (left.backwards ? before : after)?.focus();
    }),
  ];
  void follow();
  return () => {
    ended = true;
    sizes.disconnect();
    look.disconnect();
    stop.abort();
    for (const end of ends) end();
  };
}
