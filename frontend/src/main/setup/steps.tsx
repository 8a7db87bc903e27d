// What each step of the setup says and asks.

import {
  AudioLines,
  Globe,
  Keyboard,
  MessageSquareText,
  Mic,
  ShieldCheck,
  type LucideIcon,
} from "lucide-react";
import { useEffect, useState, type ComponentType } from "react";

import { Group, Row } from "../../controls/rows";
import { useText } from "../../texts";
import { keyLabel } from "../../texts/keys";
import { Consents } from "../shared/consents";
import { DesktopRows } from "../shared/desktop_access";
import { DictationKey } from "../shared/dictation_key";
import { Microphone } from "../shared/microphone";
import { useMicrophoneTest } from "../shared/microphone_test";
import { PreparationCard, useModel } from "../shared/preparation";
import { useProduct } from "../shared/product";
import { Recognition } from "../shared/recognition";
import { KeepRecordings, KeepTexts, useAllRecordings } from "../shared/retention";
import {
  LanguageChoice,
  SaveFailed,
  useDictationLanguage,
  type useAppSettings,
} from "../shared/settings";
import { SpokenLanguages } from "../shared/spoken_languages";
import type { Practice } from "./practice";
import { PracticeNote } from "./practice_note";

interface Properties {
  settings: ReturnType<typeof useAppSettings>;
  practice: Practice;
}

/** <0>…</0> and the like stand around the names of keys. */
function WithKeys({ children }: { children: string }) {
  const parts = children.split(/<\d>(.*?)<\/\d>/);
  return parts.map((part, index) => (index % 2 ? <kbd key={index}>{part}</kbd> : part));
}

/** The name of the dictation key; null: there is none. */
export function useKey() {
  const t = useText();
  const { bindingLabel } = useProduct().value.shortcuts.record;
  return bindingLabel ? keyLabel(bindingLabel, t) : null;
}

/** Names the dictation key, or asks for one. */
function KeyHint({ text }: { text: string }) {
  const t = useText();
  const binding = useKey();
  const access = useProduct().value.desktopAccess;
  if (access && access.keeper !== "desktop") return <p>{t("v7.desktop.pressTwice")}</p>;
  if (!binding) return <p>{t(access ? "v7.desktop.noKey" : "v7.noKey")}</p>;
  return <p>{<WithKeys>{t(text, { binding })}</WithKeys>}</p>;
}

function RecognitionStep() {
  const t = useText();
  const { isOffered, size } = useModel();
  return (
    <>
      <p>{t("v7.setupDetails.welcome")}</p>
      <section className="group">
        <Recognition local={t("v7.setupLocalMode")} online={t("v7.setupRemoteMode")} />
      </section>
      {isOffered && <small>{t("v7.downloadHint", { size: ` (${size})` })}</small>}
    </>
  );
}

function KeyStep({ settings }: Properties) {
  const t = useText();
  const access = useProduct().value.desktopAccess;
  if (access) {
    return (
      <>
        <p>{t("v7.desktop.setup")}</p>
        <Group>
          <DesktopRows access={access} />
        </Group>
      </>
    );
  }
  return (
    <>
      <p>{t("v7.setupDetails.keyHint")}</p>
      <DictationKey settings={settings} />
      <small>{t(useKey() ? "v7.stopHint" : "v7.noKey")}</small>
    </>
  );
}

function MicrophoneStep() {
  const t = useText();
  const test = useMicrophoneTest();
  const [unheard, setUnheard] = useState(false);
  useEffect(() => {
    if (!test.isSilent) return setUnheard(false);
    const timer = setTimeout(() => setUnheard(true), 3000);
    return () => clearTimeout(timer);
  }, [test.isSilent]);
  let hint = "v7.setupDetails.micHint";
  if (unheard) hint = "v7.unheard";
  else if (test.isFine) hint = "v7.micFine";
  else if (test.runs) hint = "v7.setupDetails.meterHint";
  else if (test.phase === "error") hint = "v7.micError";
  return (
    <>
      <p role="status">{t(hint)}</p>
      <Microphone test={test} guided />
    </>
  );
}

function StorageStep() {
  const t = useText();
  const recordings = useAllRecordings();
  return (
    <>
      <p>{t("v7.setupDetails.storageHint")}</p>
      <Group>
        <KeepTexts />
        <KeepRecordings recordings={recordings} />
        <Consents recordings={recordings} isSetup />
      </Group>
    </>
  );
}

function LanguageStep({ settings }: Properties) {
  const t = useText();
  const language = useDictationLanguage(settings);
  const isReady = useModel().phase === "ready";
  const onWayland = useProduct().value.desktopAccess !== null; // where Escape isn't heard
  const readyHint = onWayland ? "v7.desktop.readyHint" : "v7.setupDetails.readyHint";
  return (
    <>
      <KeyHint text={isReady ? readyHint : "v7.setupDetails.preparingHint"} />
      <Group>
        <Row title={t("v7.speech")}>
          <LanguageChoice settings={settings} language={language} />
        </Row>
        <SpokenLanguages settings={settings} />
      </Group>
      <small>{t("v7.languageHint")}</small>
      <SaveFailed when={language.failed} />
    </>
  );
}

const WAITING: Record<string, string> = {
  checking: "checkingHint",
  preparing: "checkingHint",
  downloading: "loadingHint",
  paused: "pausedHint",
  offline: "offlineHint",
};

function PracticeStep({ practice }: Properties) {
  const t = useText();
  const { recoveries } = useProduct().value;
  const { phase, status } = useModel();
  if (phase !== "ready")
    return (
      <>
        <p>{t(`v7.setupDetails.${WAITING[status] ?? "waitHint"}`)}</p>
        <PreparationCard kind="row" />
      </>
    );
  return (
    <>
      <KeyHint text="v7.setupDetails.trialHint" />
      <PracticeNote practice={practice} />
      {!practice.live && recoveries.some(({ operationKind }) => operationKind === "trial") && (
        <a href="#texts">{t("consumer.onboarding.trial.openRecording")}</a>
      )}
    </>
  );
}

interface Step {
  title: string;
  icon: LucideIcon;
  view: ComponentType<Properties>;
}

export const STEPS: Step[] = [
  { title: "v7.recognition", icon: AudioLines, view: RecognitionStep },
  { title: "v7.key", icon: Keyboard, view: KeyStep },
  { title: "v7.setupDetails.microphone", icon: Mic, view: MicrophoneStep },
  { title: "v7.setupDetails.storage", icon: ShieldCheck, view: StorageStep },
  { title: "v7.step5", icon: Globe, view: LanguageStep },
  { title: "v7.step6", icon: MessageSquareText, view: PracticeStep },
];
