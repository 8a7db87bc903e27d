// What opens beside its button, in the browser's own top layer: it closes by Escape, by a click
// elsewhere, and when another one opens. The style sheet places it.

import { useCallback, useEffect, useId, useRef, useState } from "react";

declare module "react" {
  interface HTMLAttributes<T> {
    popover?: "auto";
  }
  interface ButtonHTMLAttributes<T> {
    popovertarget?: string;
  }
}

export function usePopover() {
  const id = useId();
  const ref = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);
  useEffect(() => {
    const box = ref.current!;
    const toggled = (event: Event) => setOpen((event as ToggleEvent).newState === "open");
    box.addEventListener("beforetoggle", toggled);
    return () => box.removeEventListener("beforetoggle", toggled);
  }, []);
  const close = useCallback(() => ref.current?.hidePopover(), []);
  return {
    open,
    close,
    button: { popovertarget: id, "aria-expanded": open, "aria-controls": id },
    box: { id, ref, popover: "auto" } as const,
  };
}
