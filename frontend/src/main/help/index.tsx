// How to dictate, answers to what people ask, and which version this is.

import { ArrowRight, ChevronDown } from "lucide-react";

import type { RegistrationState } from "../../bindings";
import { BrandMark } from "../../controls/brand_mark";
import { useAction, useLoaded } from "../../controls/hooks";
import { Group, Row } from "../../controls/rows";
import { call, system } from "../../core/bridge";
import { useText } from "../../texts";
import { keyLabel } from "../../texts/keys";
import { useProduct } from "../shared/product";
import { isWorking, UpdateStatus, useUpdates } from "../shared/updates";
import "./help.css";

interface Question {
  question: string;
  answer: string;
  /** Where the answer leads: addresses and what their links say. */
  links?: Record<string, string>;
}

const WORDS = { "#words": "v7.openDictionary", "#settings/text": "v7.helpTextSettings" };

/** Each comes with what it speaks of. */
const QUESTIONS: Question[] = [
  { question: "v7.helpWhere", answer: "v7.helpWhereAnswer" },
  {
    question: "v7.helpPaste",
    answer: "v7.helpPasteAnswer",
    links: { "#texts": "v7.helpDictations" },
  },
  {
    question: "v7.helpLanguage",
    answer: "v7.helpLanguageAnswer",
    links: { "#texts": "v7.helpHistory" },
  },
  {
    question: "v7.helpMicrophone",
    answer: "v7.helpMicrophoneAnswer",
    links: { "#settings/mic": "v7.settings_mic" },
  },
  { question: "v7.helpDictionary", answer: "v7.helpDictionaryAnswer", links: WORDS },
  { question: "v7.helpLearning", answer: "v7.helpLearningAnswer", links: WORDS },
  {
    question: "v7.helpStorage",
    answer: "v7.helpStorageAnswer",
    links: { "#settings/data": "v7.settings_data" },
  },
  {
    question: "v7.helpMode",
    answer: "v7.helpModeAnswer",
    links: { "#settings": "v7.settings_general" },
  },
];

function Start() {
  const t = useText();
  return (
    <section className="start">
      <h2>{t("v7.helpStart")}</h2>
      <p>{t("v7.helpIntro")}</p>
      <a className="btn primary" href="#setup">
        {t("v7.helpTour")}
        <ArrowRight size={16} aria-hidden="true" />
      </a>
    </section>
  );
}

/** Where the desktop keeps the keys. */
const ON_WAYLAND: Question = {
  question: "v7.desktop.help",
  answer: "v7.desktop.helpAnswer",
  links: { "#settings": "v7.settings_general" },
};

function Answers() {
  const t = useText();
  const questions = useProduct().value.desktopAccess ? [...QUESTIONS, ON_WAYLAND] : QUESTIONS;
  return (
    <Group title={t("v7.helpQuestions")}>
      {questions.map(({ question, answer, links = {} }, index) => (
        <details key={question} name="questions" open={index === 0}>
          <summary>
            {t(question)}
            <ChevronDown size={17} aria-hidden="true" />
          </summary>
          <p>{t(answer)}</p>
          {Object.entries(links).map(([address, title]) => (
            <a key={address} href={address}>
              {t(title)}
              <ArrowRight size={15} aria-hidden="true" />
            </a>
          ))}
        </details>
      ))}
    </Group>
  );
}

/** Nobody can choose another one, so a key that another program holds stays in the list and says so. */
function LastTextKey({
  state,
  title,
  name,
}: {
  state: RegistrationState;
  title: string;
  name: string;
}) {
  const t = useText();
  if (state === "unavailable") return null;
  return (
    <Row title={title} note={state === "conflict" ? t("v7.helpKeyInUse") : ""}>
      <kbd>{name}</kbd>
    </Row>
  );
}

function Controls() {
  const t = useText();
  const { shortcuts, desktopAccess } = useProduct().value;
  const key = shortcuts.record.bindingLabel;
  const { value: mouse } = useLoaded(() => call("get_dictation_mouse", {}), ["settings-changed"]);
  let hint = mouse ? "v7.helpHandsFreeMouse" : "v7.helpHandsFree";
  if (desktopAccess && desktopAccess.keeper !== "desktop") hint = "v7.desktop.pressTwice";
  else if (!key) hint = desktopAccess ? "v7.desktop.noKey" : "v7.noKey";
  return (
    <Group title={t("v7.helpControls")}>
      <Row title={t("v7.key")} note={t(hint)}>
        {key && <kbd>{keyLabel(key, t)}</kbd>}
      </Row>
      {mouse && (
        <Row title={t("v7.mouse")} note={key ? "" : t("v7.mouseInfo")}>
          <kbd>
            {mouse.startsWith("x")
              ? t("v7.extraButton", { n: mouse.slice(1) })
              : t(`v7.mouse_${mouse}`)}
          </kbd>
        </Row>
      )}
      {!desktopAccess && (
        <Row title={t("v7.cancel")}>
          <kbd>Esc</kbd>
        </Row>
      )}
      <LastTextKey
        state={shortcuts.copyLast}
        title={t("v7.helpCopyLast")}
        name={keyLabel(desktopAccess?.copyLast ?? "Alt+Shift+C", t)}
      />
      <LastTextKey
        state={shortcuts.repeatLast}
        title={t("v7.replay")}
        name={keyLabel(desktopAccess?.repeatLast ?? "Alt+Shift+V", t)}
      />
    </Group>
  );
}

/** Where somebody publishes newer versions. */
function Versions() {
  const t = useText();
  const { view, asked, act, show } = useUpdates();
  if (!view) return null;
  const { phase, version, unread } = view;
  return (
    <>
      {view.installedNotes.length > 0 && (
        <button
          type="button"
          className="btn"
          onClick={() => {
            show("installed");
            if (unread) act("read");
          }}
        >
          {t("v7.updNotes")}
          {unread && <i className="mark" />}
        </button>
      )}
      <button
        type="button"
        className="btn"
        disabled={isWorking(view)}
        onClick={() => (version ? show("release") : act("check"))}
      >
        {version ? `${t("v7.updNav")} · ${version}` : t("v7.updCheck")}
      </button>
      {(asked || phase !== "idle") && <UpdateStatus view={view} />}
    </>
  );
}

/** A newer speech model, where there is one. */
function SpeechModels() {
  const t = useText();
  const { models, reload } = useUpdates();
  const { busy, failed, run } = useAction();
  if (!models) return null;
  if (models.phase === "downloading") return <small role="status">{t("v7.modelsLoading")}</small>;
  const size = models.bytes > 0 && t("v7.modelMB", { n: Math.ceil(models.bytes / 1e6) });
  return (
    <>
      {models.phase === "deferred" && <small role="status">{t("v7.modelsDeferred")}</small>}
      <button
        type="button"
        className="btn"
        disabled={busy}
        onClick={() => void run(() => call("desktop_update", { action: "models" }).then(reload))}
      >
        {[t("v7.modelsUpdate"), size].filter(Boolean).join(" · ")}
      </button>
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </>
  );
}

export function Help() {
  const t = useText();
  return (
    <div className="help">
      <div>
        <Start />
        <Answers />
      </div>
      <div>
        <Controls />
        <a className="btn" href="#settings">
          {t("v7.helpConfigure")}
        </a>
        <footer className="about">
          <BrandMark size={34} />
          <div>
            <strong>{t("v7.product")}</strong>
            <small>
              {t("v7.helpVersion")} {system.version}
            </small>
            <Versions />
            <SpeechModels />
          </div>
        </footer>
      </div>
    </div>
  );
}
