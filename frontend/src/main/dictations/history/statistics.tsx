// How much was dictated today, and how long typing it would have taken.

import { usePopover } from "../../../controls/popover";
import { useText, type Text } from "../../../texts";

const TYPED_PER_MINUTE = 40; // words

interface Dictated {
  words: number;
  count: number;
  /** Missing when the length of one of them isn't known. */
  spoken: number | undefined;
}

/** Such as "1 h 2 min 5 s". */
export function duration(seconds: number, t: Text): string {
  const whole = Math.round(seconds);
  const parts: [number, string][] = [
    [Math.floor(whole / 3600), "v7.hour"],
    [Math.floor(whole / 60) % 60, "v7.minute"],
    [whole % 60, "v7.second"],
  ];
  const shown = parts.filter(([value, unit]) => value || (whole === 0 && unit === "v7.second"));
  return shown.map(([value, unit]) => `${value} ${t(unit)}`).join(" ");
}

function saved(seconds: number, t: Text): string {
  if (seconds <= 0) return t("v7.noSavings");
  return t("v7.savedTime", {
    time: seconds < 1 ? `< ${duration(1, t)}` : `≈ ${duration(seconds, t)}`,
  });
}

export function Statistics({ words, count, spoken }: Dictated) {
  const t = useText();
  const { button, box } = usePopover();
  const typed = (words * 60) / TYPED_PER_MINUTE;
  return (
    <div className="statistics">
      <span>{t("v7.word", { count: words, n: words })}</span>
      {spoken !== undefined && (
        <>
          <button type="button" data-saves={typed > spoken} {...button}>
            {saved(typed - spoken, t)}
          </button>
          <div {...box} className="pop statistics-pop">
            <h3>{t("v7.statTitle")}</h3>
            <dl>
              <dt>{t("v7.statCount")}</dt>
              <dd>{count}</dd>
              <dt>{t("v7.statSpeech")}</dt>
              <dd>{duration(spoken, t)}</dd>
              <dt>{t("v7.statType")}</dt>
              <dd>≈ {duration(typed, t)}</dd>
            </dl>
            <p>{t("v7.statHint")}</p>
          </div>
        </>
      )}
    </div>
  );
}
