// A dictation to practise: into a field of the window's own, with buttons in place of the key.

import { useEffect, useMemo, useState } from "react";

import type { PracticeFocus } from "../../bindings";
import { useAction } from "../../controls/hooks";
import { call, listen, tell } from "../../core/bridge";
import { useText, type Text } from "../../texts";
import { isAtRest, useProduct } from "../shared/product";
import type { useAppSettings } from "../shared/settings";
import { layField } from "./practice_field";

/** How the field's text came about. */
type Note = "empty" | "shown" | "edited" | "saved" | "lost" | "unheard";

const PHRASES = { en: "Let's meet tomorrow at ten", ru: "Встретимся завтра в десять" };

const hasPhrase = (language: string): language is keyof typeof PHRASES => language in PHRASES;

/** `language` is that of the dictations; if it is "auto", one of the others is spoken. */
function describeField(language: string, others: string[], t: Text) {
  const own = document.documentElement.lang === "ru" ? "ru" : "en"; // the interface's
  const shown = hasPhrase(language) ? language : null;
  const spoken = shown ?? (others.includes(own) ? own : (others.find(hasPhrase) ?? own));
  const phrase = PHRASES[spoken];
  return {
    english: spoken === "en",
    texts: {
      label: t("consumer.onboarding.trial.field"),
      description: t(`consumer.onboarding.trial.${shown ? "selectedSample" : "sample"}`, {
        phrase,
      }),
      placeholder: spoken === "en" ? phrase : "Давай встретимся завтра в десять",
    },
  };
}

export function usePractice(settings: ReturnType<typeof useAppSettings>) {
  const t = useText();
  const { value: product, reload } = useProduct();
  const [place, setPlace] = useState<HTMLElement | null>(null);
  const [attempt, setAttempt] = useState(0);
  const [token, setToken] = useState<string>();
  const [unavailable, setUnavailable] = useState(false);
  const [focus, setFocus] = useState<PracticeFocus>(); // as heard last, perhaps before the token
  const focused = focus?.focused === true && focus.contextToken === token;
  const [note, setNote] = useState<Note>("empty");
  const { busy, failed, run } = useAction();

  const language = settings.value && (settings.value.selected_language ?? "auto");
  const others = settings.value?.spoken_languages?.join() ?? "";
  const { lang } = document.documentElement;
  const field = useMemo(
    () => (language ? describeField(language, others.split(","), t) : null),
    [language, others, lang, t],
  );
  useEffect(() => {
    if (!place || !field) return;
    let closed = false;
    let end = () => {};
    const opened = call("open_trial_context", {});
    opened.then(
      (contextToken) => {
        if (closed) return;
        end = layField(contextToken, place, field.texts, (ok) => {
          setUnavailable(!ok);
          setToken(ok ? contextToken : undefined);
        });
      },
      () => closed || setUnavailable(true),
    );
    return () => {
      closed = true;
      end();
      setToken(undefined);
      setNote("empty");
      opened.then((contextToken) => tell("close_trial_context", { contextToken })).catch(() => {});
    };
  }, [place, field, attempt]);
  useEffect(() => {
    const ends = [
      listen("tamsel-trial-focus", setFocus),
      listen(
        "tamsel-trial-finished",
        (now) => now.contextToken === token && setNote(now.verified ? "saved" : "lost"),
      ),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [token]);

  const { capture } = product;
  const live = capture?.origin === "onboarding_trial" && !isAtRest(product) ? capture : undefined;
  const phase = live?.phase;
  useEffect(() => {
    if (phase === "opening" || phase === "quiet" || phase === "speech") setNote("empty");
    // Until the core says that the text has arrived.
    if (phase === "publishing") setNote((now) => (now === "saved" ? now : "lost"));
  }, [phase]);

  // What is dictated with the key comes as into any other window.
  const landed = capture?.indicatorFeedback === "done";
  useEffect(() => {
    if (landed && focused) setNote("saved");
  }, [landed]);
  useEffect(
    () =>
      listen(
        "transcription-complete-event",
        ({ outcome }) => (outcome === "empty" || outcome === "silent") && setNote("unheard"),
      ),
    [],
  );

  return {
    /** The element that the field lies over. */
    place: setPlace,
    /** There is no field, and no practice without one. */
    unavailable,
    focused,
    note,
    live,
    busy,
    failed,
    mayStart: token !== undefined && !busy && isAtRest(product),
    retry: () => setAttempt(attempt + 1),
    example: () =>
      void run(async () => {
        const args = { contextToken: token!, english: field!.english };
        setNote((await call("trial_host_example", args)) ? "shown" : "edited");
      }),
    start: () =>
      void run(() =>
        call("begin_trial_dictation", { style: "HandsFree", contextToken: token! }).finally(reload),
      ),
    end: (how: "stop_capture" | "cancel_capture") =>
      void run(() => call(how, { token: live!.token! }).finally(reload)),
    /** Before the page shows something else: what was said still reaches the field, which then goes. */
    async leave() {
      if (!token) return;
      await call("trial_host_join_completion", { contextToken: token });
      await call("close_trial_context", { contextToken: token });
    },
  };
}

export type Practice = ReturnType<typeof usePractice>;
