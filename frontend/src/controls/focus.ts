// The focus is never lost, for whoever uses the keyboard alone or hears the page. A control that is
// disabled while it works gets it back. Where the one that had it has gone, as a deleted row has, or
// stays disabled, the next one takes it.

const usable = (element: HTMLElement) =>
  element.tabIndex >= 0 && !element.matches(":disabled") && element.checkVisibility();

/** In the order of Tab. */
export const focusable = (within: ParentNode = document) =>
  [
    ...within.querySelectorAll<HTMLElement>(
      "a[href], button, input, select, textarea, summary, [tabindex]",
    ),
  ].filter(usable);

interface Mark {
  element: HTMLElement;
  /** Stays where the element was. */
  place: Range;
}
/** What had the focus last: on the page, in the dialog over it, and so on. */
const marks: (Mark | undefined)[] = [];
let actions = 0;

const dialogs = () => [...document.querySelectorAll("dialog:modal")];
const isLost = () => (document.activeElement ?? document.body) === document.body;

function bringBack() {
  if (actions > 0 || !isLost()) return;
  const open = dialogs();
  const mark = marks[open.length];
  if (!mark) return;
  if (usable(mark.element)) return mark.element.focus({ preventScroll: true });
  const all = focusable(open.at(-1));
  (all.find((one) => mark.place.comparePoint(one, 0) > 0) ?? all.at(-1))?.focus();
}

/** Until the answer is called, a disabled control keeps its claim. */
export function actionBegins(): () => void {
  actions++;
  return () => {
    actions--;
    queueMicrotask(bringBack); // once the page is drawn anew
  };
}

/** From the last control to the first. In the window around the page there is nothing for it. */
function goRound(event: KeyboardEvent) {
  if (event.code !== "Tab" || event.ctrlKey || event.altKey || event.metaKey) return;
  const all = focusable(dialogs().at(-1));
  if (document.activeElement !== all.at(event.shiftKey ? 0 : -1)) return;
  event.preventDefault();
  all.at(event.shiftKey ? -1 : 0)!.focus();
}

export function keepFocus() {
  document.addEventListener("keydown", goRound);
  document.addEventListener("focusin", ({ target }) => {
    const element = target as HTMLElement;
    const place = document.createRange();
    place.selectNode(element);
    marks.splice(dialogs().length, Infinity, { element, place });
  });
  // The user clicked on nothing.
  document.addEventListener("focusout", ({ target }) => {
    if (isLost() && usable(target as HTMLElement)) marks[dialogs().length] = undefined;
  });
  new MutationObserver(bringBack).observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ["disabled"],
  });
}
