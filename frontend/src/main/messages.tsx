// The problems that the core reports, as they come up.

import { CircleAlert, TriangleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";

import type { Notice } from "../bindings";
import { IconButton } from "../controls/icon_button";
import { call, listen, system, tell } from "../core/bridge";
import { useText } from "../texts";
import { explanationOf, noticeTexts } from "../texts/notices";
import "./messages.css";

const TIME_SHOWN = 8000;

/** A dictation mostly fails while the user looks at another window: their time begins later. */
function useFocused(): boolean {
  const [focused, setFocused] = useState(() => document.hasFocus());
  useEffect(() => {
    const changed = () => setFocused(document.hasFocus());
    window.addEventListener("focus", changed);
    window.addEventListener("blur", changed);
    changed(); // since the page was first drawn
    return () => {
      window.removeEventListener("focus", changed);
      window.removeEventListener("blur", changed);
    };
  }, []);
  return focused;
}

export function Messages() {
  const t = useText();
  const [shown, setShown] = useState<Notice[]>([]);
  const [pointedAt, setPointedAt] = useState(false);
  const focused = useFocused();

  // There is one notice for each source; a newer one takes its place.
  useEffect(
    () =>
      listen("notices-changed", ({ notices, raised }) =>
        setShown((before) =>
          notices.filter(({ source }) =>
            [raised, ...before].some((notice) => notice?.source === source),
          ),
        ),
      ),
    [],
  );
  // What came up before this page could hear of it.
  useEffect(() => {
    call("get_active_notices", {}).then(
      (active) => setShown((now) => (now.length > 0 ? now : active)),
      () => {},
    );
  }, []);
  // The stack itself isn't told that the pointer left when the toast below it vanished.
  useEffect(() => {
    const over = ({ target }: PointerEvent) =>
      setPointedAt((target as Element).closest(".toasts") !== null);
    document.addEventListener("pointerover", over);
    return () => document.removeEventListener("pointerover", over);
  }, []);
  useEffect(() => {
    if (shown.length === 0 || pointedAt || !focused) return;
    const timer = setTimeout(() => setShown([]), TIME_SHOWN);
    return () => clearTimeout(timer);
  }, [shown, pointedAt, focused]);

  return (
    <div className="toasts" role="status" onPointerLeave={() => setPointedAt(false)}>
      {shown.map((notice) => {
        const { title } = noticeTexts[notice.code];
        const explanation = explanationOf(notice);
        // Some name the detail themselves.
        const text = explanation && t(explanation, { ...notice, ...system });
        const Icon = notice.level === "error" ? CircleAlert : TriangleAlert;
        return (
          <article key={notice.source} className="floating" data-level={notice.level}>
            <Icon size={20} aria-hidden="true" />
            <div>
              <strong>{t(title)}</strong>
              {text && <p>{text}</p>}
              {notice.detail && !text?.includes(notice.detail) && (
                <p className="toast-detail">{notice.detail}</p>
              )}
            </div>
            <IconButton
              icon={X}
              size={16}
              label={t("v7.close")}
              onClick={() => tell("dismiss_notice", { source: notice.source, code: notice.code })}
            />
          </article>
        );
      })}
    </div>
  );
}
