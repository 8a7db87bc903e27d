// What the program has learned from a correction, for as long as it takes to undo it.

import { ArrowRight, BookOpen } from "lucide-react";
import { useEffect, useRef, useState } from "react";

import type { LearningAction, LearningNotice } from "../bindings";
import { tell } from "../core/bridge";
import { useText } from "../texts";
import "./learned.css";

const SHOWN = 5;

export function Learned({ notice }: { notice: LearningNotice }) {
  const t = useText();
  const [left, setLeft] = useState(SHOWN);
  const [paused, setPaused] = useState(false);
  const done = useRef(false);
  const act = (action: LearningAction) =>
    tell("dictation_learning_action", { id: notice.id, action });
  const finish = (action: "undo" | "expire") => {
    if (!done.current) act(action);
    done.current = true;
  };

  useEffect(() => act("ready"), []);
  useEffect(() => {
    if (paused) return;
    const timer = setTimeout(() => (left > 1 ? setLeft(left - 1) : finish("expire")), 1000);
    return () => clearTimeout(timer);
  });

  return (
    <div
      className="learn-notice"
      onMouseEnter={() => setPaused(true)}
      onMouseLeave={() => setPaused(false)}
    >
      <BookOpen className="learn-emblem" size={23} strokeWidth={1.85} aria-hidden="true" />
      <div role="status" className="learn-description">
        <small>{t("v7.wordAdded")}</small>
        <span>
          <span title={notice.source}>{notice.source}</span>
          <ArrowRight size={17} aria-hidden="true" />
          <b title={notice.target}>{notice.target}</b>
        </span>
      </div>
      <button type="button" className="learn-undo" onClick={() => finish("undo")}>
        <span aria-hidden="true">{left}</span>
        {t("v7.undoLearning")}
      </button>
    </div>
  );
}
