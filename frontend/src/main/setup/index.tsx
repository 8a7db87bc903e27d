// The way to a first dictation that works, in six short steps.

import { ArrowRight, X } from "lucide-react";
import { useLayoutEffect, useRef, useState, type KeyboardEvent } from "react";

import { BrandMark } from "../../controls/brand_mark";
import { DragBar } from "../../controls/drag_bar";
import { useAction } from "../../controls/hooks";
import { IconButton } from "../../controls/icon_button";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { act, PreparationCard, useModel } from "../shared/preparation";
import { isAtRest, useProduct } from "../shared/product";
import { useAppSettings } from "../shared/settings";
import { Artwork } from "./artwork";
import { usePractice } from "./practice";
import "./setup.css";
import { STEPS, useKey } from "./steps";

const LAST = STEPS.length;

export function Setup() {
  const t = useText();
  const { value: product, reload } = useProduct();
  const settings = useAppSettings();
  const practice = usePractice(settings);
  const key = useKey();
  const [step, setStep] = useState(1);
  const moving = useAction();
  const page = useRef<HTMLElement>(null);
  const { phase, action, isOffered } = useModel();
  const ready = phase === "ready";
  const tries = step === LAST && ready;
  useLayoutEffect(() => {
    page.current!.scrollTop = 0;
    page.current!.focus({ preventScroll: true });
  }, [step, tries]);

  // What is being said belongs to the step on which it began.
  const disabled = moving.busy || practice.busy || !isAtRest(product);
  async function go(next: number) {
    const done = await moving.run(async () => {
      if (tries) await practice.leave();
      // It comes while the user goes on. What fails is on its card.
      if (step === 1 && next === 2 && isOffered && action) act(action.wish).catch(() => {});
      if (next <= LAST) return setStep(next);
      if (!product.onboardingComplete) {
        await call("complete_onboarding", {});
        await reload();
      }
      location.replace("#texts");
    });
    if (!done && tries) practice.retry();
  }
  const finish = () => void go(LAST + 1);
  // Enter goes on, as in any series of steps, but not past the one on which there is something to try.
  function onKeyDown({ key, repeat, target, currentTarget }: KeyboardEvent) {
    if (key === "Enter" && !repeat && target === currentTarget && !disabled && step < LAST)
      void go(step + 1);
  }

  const { title, icon: Icon, view: View } = STEPS[step - 1]!;
  const waiting = ["checking", "preparing"].includes(phase) ? "checking" : "preparing";
  return (
    <div className="setup" aria-label={t("v7.setup")} role="region">
      <DragBar>
        <BrandMark size={22} />
        <strong>{t("v7.product")}</strong>
        <div className="caption-space" />
        <IconButton icon={X} label={t("v7.closeSetup")} disabled={disabled} onClick={finish} />
      </DragBar>
      <main ref={page} className="scroll" tabIndex={-1} onKeyDown={onKeyDown}>
        <div key={step} className="setup-step">
          <Artwork>{step === 2 && key ? <span>{key}</span> : <Icon size={39} />}</Artwork>
          {!ready && step < LAST && (step > 1 || !isOffered) && <PreparationCard kind="row" />}
          <h1>{t(step < LAST || ready ? title : `v7.setupDetails.${waiting}`)}</h1>
          <View settings={settings} practice={practice} />
          {moving.failed && <p role="alert">{t("v7.failed")}</p>}
        </div>
      </main>
      <footer>
        {step > 1 && (
          <button
            type="button"
            className="btn ghost"
            disabled={disabled}
            onClick={() => void go(step - 1)}
          >
            {t("v7.back")}
          </button>
        )}
        <ol aria-label={t("v7.steps", { step, last: LAST })}>
          {STEPS.map(({ title }, index) => (
            <li
              key={title}
              title={t(title)}
              data-done={index < step - 1}
              aria-current={index === step - 1 ? "step" : undefined}
            />
          ))}
        </ol>
        <div>
          {step <= 3 && (
            <button
              type="button"
              className="btn ghost"
              disabled={disabled}
              onClick={step === 1 ? finish : () => void go(step + 1)}
            >
              {t(step === 1 ? "v7.skipSetup" : "v7.skip")}
            </button>
          )}
          <button
            type="button"
            className="btn primary"
            disabled={disabled}
            onClick={() => void go(step + 1)}
          >
            {step < LAST ? t("v7.continue") : t(ready ? "v7.openApp" : "v7.skipTrial")}
            {tries && <ArrowRight size={16} aria-hidden="true" />}
          </button>
        </div>
      </footer>
    </div>
  );
}
