// The window's title bar, which the page draws itself.

import { Copy, Minus, Square, X, type LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

import type { WindowAction } from "../bindings";
import { act, DragBar } from "../controls/drag_bar";
import { useLoaded } from "../controls/hooks";
import { call } from "../core/bridge";
import { useText } from "../texts";

function Button({
  icon: Icon,
  label,
  action,
}: {
  icon: LucideIcon;
  label: string;
  action: WindowAction;
}) {
  return (
    <button
      type="button"
      className="windowbtn"
      data-action={action}
      title={label}
      aria-label={label}
      onClick={() => act(action)}
    >
      <Icon size={16} aria-hidden="true" />
    </button>
  );
}

export function TitleBar({ children }: { children: ReactNode }) {
  const t = useText();
  const { value: maximized } = useLoaded(
    () => call("is_window_maximized", {}),
    ["window-maximized"],
  );
  return (
    <DragBar>
      {children}
      <div className="caption-space" />
      <Button icon={Minus} label={t("v7.minimizeWindow")} action="minimize" />
      <Button
        icon={maximized ? Copy : Square}
        label={t(maximized ? "v7.restoreWindow" : "v7.maximizeWindow")}
        action="toggle_maximize"
      />
      <Button icon={X} label={t("v7.closeToTray")} action="close" />
    </DragBar>
  );
}
