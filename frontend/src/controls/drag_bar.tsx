// A bar that moves the window, as a title bar does. The page draws the window's own.

import { useRef, type PointerEvent, type ReactNode } from "react";

import type { WindowAction } from "../bindings";
import { tell } from "../core/bridge";

export const act = (action: WindowAction) => tell("window_action", { action });

/** How far the pointer goes before a press becomes a drag. Begun at once, it would swallow a double click. */
const DRAG = 3;

const onBar = ({ target }: { target: EventTarget }) => !(target as Element).closest("button");

export function DragBar({ children }: { children: ReactNode }) {
  const pressed = useRef<{ x: number; y: number } | null>(null);
  function moved({ buttons, clientX, clientY }: PointerEvent) {
    const from = pressed.current;
    if (!from || !(buttons & 1)) pressed.current = null;
    else if (Math.hypot(clientX - from.x, clientY - from.y) >= DRAG) {
      pressed.current = null; // the window manager has the pointer from now on
      act("start_dragging");
    }
  }
  return (
    <div
      className="caption"
      onPointerDown={(event) => {
        const { button, clientX: x, clientY: y } = event;
        pressed.current = button === 0 && onBar(event) ? { x, y } : null;
      }}
      onPointerMove={moved}
      onDoubleClick={(event) => onBar(event) && act("toggle_maximize")}
    >
      {children}
    </div>
  );
}
