// Without a compositor a window can't be transparent. It then is cut to what it shows: this tells
// the core where that is: a line with the colour of the ground, and one with "x y width height
// radius" for each piece, in CSS pixels.

declare global {
  interface Window {
    webkit?: { messageHandlers?: { outline?: { postMessage(text: string): void } } };
  }
}

const PIECES = [
  ".consumer-disc",
  ".voice-badge",
  ".said",
  ".learn-notice",
  "button",
  ".consumer-capture-message",
  ".consumer-overlay-status:not(:empty)",
  ":is(:hover, :focus-visible) > .action-hint",
].join();

/** The contour swings a little out of its disc. */
const SWING = 4;

const ground = () => getComputedStyle(document.body).backgroundColor;

function outline(): string {
  return [...document.querySelectorAll<HTMLElement>(PIECES)]
    .filter((piece) => getComputedStyle(piece).visibility === "visible" && piece.offsetWidth > 0)
    .map((piece) => {
      // Its place at rest: most pieces grow in and shrink away around their centre.
      const box = piece.getBoundingClientRect();
      const disc = piece.matches(".consumer-disc");
      const [width, height] = [piece.offsetWidth, piece.offsetHeight].map((size) =>
        disc ? size + 2 * SWING : size,
      ) as [number, number];
      const x = Math.ceil(box.x + (box.width - width) / 2 - 0.75);
      const y = Math.ceil(box.y + (box.height - height) / 2 - 0.75);
      const radius = disc ? width : parseFloat(getComputedStyle(piece).borderTopLeftRadius);
      return [x, y, width, height, Math.min(radius, width / 2, height / 2)]
        .map(Math.round)
        .join(" ");
    })
    .join(" ");
}

export function tellOutline(): void {
  const core = window.webkit?.messageHandlers?.outline;
  const root = document.documentElement;
  if (!core) return;
  // Together with the drawing: an empty patch would stand there until then.
  let frame = 0;
  const tell = () => {
    if (root.dataset.surface !== "panel") return;
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => core.postMessage(`${ground()}\n${outline()}`));
  };
  new MutationObserver(tell).observe(root, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ["class", "lang", "data-surface", "data-visual", "data-voice"],
  });
  for (const event of ["animationend", "mouseover", "mouseout", "resize"])
    window.addEventListener(event, tell);
}
