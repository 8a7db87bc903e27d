// The window's title bar, which the page draws itself.

import { Copy, Minus, Square, X, type LucideIcon } from "lucide-react";
import { useRef, type PointerEvent, type ReactNode } from "react";

import type { WindowAction } from "../bindings";
import { useLoaded } from "../controls/hooks";
import { call, tell } from "../core/bridge";
import { useText } from "../texts";

const act = (action: WindowAction) => tell("window_action", { action });

function Button({ icon: Icon, label, action }: { icon: LucideIcon; label: string; action: WindowAction }) {
  return (
    <button
      type="button"
      className="windowbtn"
      data-action={action}
      title={label}
      aria-label={label}
      onClick={() => act(action)}
    >
      <Icon size={16} strokeWidth={1.5} aria-hidden="true" />
    </button>
  );
}

/** How far the pointer goes before a press becomes a drag. Begun at once, it would swallow a double click. */
const DRAG = 3;

export function TitleBar({ children }: { children: ReactNode }) {
  const t = useText();
  const { value: maximized } = useLoaded(() => call("is_window_maximized", {}), ["window-maximized"]);
  const pressed = useRef<{ x: number; y: number } | null>(null);

  const onBar = ({ target }: { target: EventTarget }) => !(target as Element).closest("button");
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
      <div className="caption-space" />
      <Button icon={Minus} label={t("v7.minimizeWindow")} action="minimize" />
      <Button
        icon={maximized ? Copy : Square}
        label={t(maximized ? "v7.restoreWindow" : "v7.maximizeWindow")}
        action="toggle_maximize"
      />
      <Button icon={X} label={t("v7.closeToTray")} action="close" />
    </div>
  );
}
