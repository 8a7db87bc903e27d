// The sheet of paper on which the user tries a first dictation.

import { FileText } from "lucide-react";
import { useEffect, useRef } from "react";

import { useText } from "../../texts";
import type { Practice } from "./practice";

export function PracticeNote({ practice }: { practice: Practice }) {
  const t = useText();
  const { live, busy, note, unavailable, failed } = practice;
  let status = t(note === "unheard" ? "v7.unheard" : `v7.note.${note}`);
  if (unavailable) status = t("consumer.onboarding.feedback.registration");
  else if (failed) status = t("consumer.onboarding.feedback.failed");
  else if (live) status = t(`consumer.capture.${live.phase}`);
  const stop = useRef<HTMLButtonElement>(null);
  const mayStop = live?.canFinish === true && !busy;
  // It takes the place of the button that began, so the same key ends what it started.
  useEffect(() => {
    if (mayStop) stop.current!.focus();
  }, [mayStop]);
  // On a small screen the button that begins would lie out of sight.
  const sheet = useRef<HTMLElement>(null);
  useEffect(() => sheet.current!.scrollIntoView({ block: "nearest" }), []);
  const button = { type: "button", disabled: live ? busy : !practice.mayStart } as const;
  return (
    <section ref={sheet} className="note" data-focused={practice.focused}>
      <h3>
        <FileText size={16} aria-hidden="true" />
        {t("v7.note.title")}
      </h3>
      {/* Screen readers find the field itself. */}
      <div ref={practice.place} className="note-field" aria-hidden="true" />
      <div className="note-foot">
        <span role="status" data-done={!live && note === "saved"}>
          {status}
        </span>
        {live?.canFinish && (
          <button
            {...button}
            ref={stop}
            className="btn primary"
            onClick={() => practice.end("stop_capture")}
          >
            {t("consumer.onboarding.trial.stop")}
          </button>
        )}
        {live && (
          <button {...button} className="btn" onClick={() => practice.end("cancel_capture")}>
            {t("consumer.onboarding.trial.cancel")}
          </button>
        )}
        {!live && unavailable && (
          <button type="button" className="btn" onClick={practice.retry}>
            {t("consumer.retry")}
          </button>
        )}
        {!live && !unavailable && note === "empty" && (
          <button {...button} className="btn ghost" onClick={practice.example}>
            {t("v7.note.example")}
          </button>
        )}
        {!live && !unavailable && (
          <button {...button} className="btn" onClick={practice.start}>
            {t("consumer.onboarding.trial.start")}
          </button>
        )}
      </div>
    </section>
  );
}
