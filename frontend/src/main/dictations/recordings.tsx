// The recordings that are kept of past dictations: to hear, to recognise once more, and to delete.

import { Pause, Play } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";

import type { HistoryAudioRecording } from "../../bindings";
import { Confirm, Dialog } from "../../controls/dialog";
import { useAction, useLast, useLoaded } from "../../controls/hooks";
import { IconButton } from "../../controls/icon_button";
import { DictationLanguage } from "../../controls/languages";
import { call } from "../../core/bridge";
import { useText } from "../../texts";
import { clock } from "../../texts/clock";
import { useAppSettings, useKnownLanguages } from "../shared/settings";

const ASKED_AT_ONCE = 150;
const PIECE = 30_000; // milliseconds in one answer
const BARS = 68;

interface Kept {
  recordings: Map<string, HistoryAudioRecording>;
  /** For so long; 0 when none are. */
  days: number;
}

/** Those that are kept of these dictations; missing until the first answer. */
export function useRecordings(ids: string[]): Kept | undefined {
  const loaded = useLoaded(
    async () => {
      const kept: Kept = { recordings: new Map(), days: 0 };
      let start = 0;
      do {
        const part = ids.slice(start, (start += ASKED_AT_ONCE));
        const { recordings, days } = await call("history_audio_status", { ids: part });
        for (const recording of recordings) kept.recordings.set(recording.id, recording);
        kept.days = days;
      } while (start < ids.length);
      return kept;
    },
    ["history-audio-changed"],
    ids.join(),
  );
  const kept = useLast(loaded);
  return loaded.failed ? { recordings: new Map(), days: 0 } : kept;
}

export function Player({
  recording,
  autoPlay,
}: {
  recording: HistoryAudioRecording;
  autoPlay?: boolean;
}) {
  const t = useText();
  const { id, durationMs } = recording;
  const [position, setPosition] = useState(0);
  const [state, setState] = useState<"still" | "loading" | "playing">("still");
  const [failed, setFailed] = useState(false);
  // Ends what plays, or is about to.
  const stop = useRef(() => {});

  const play = useCallback(
    (from: number) => {
      stop.current();
      let wanted = true;
      let source = "";
      const sound = new Audio();
      stop.current = () => {
        wanted = false;
        sound.pause();
        URL.revokeObjectURL(source);
      };
      const fail = () => {
        if (!wanted) return;
        stop.current();
        setState("still");
        setFailed(true);
      };
      setFailed(false);
      setState("loading");
      setPosition(from);
      sound.ontimeupdate = () => {
        if (wanted) setPosition(Math.min(durationMs, from + Math.floor(sound.currentTime * 1000)));
      };
      sound.onended = () => {
        if (!wanted) return;
        if (from + PIECE < durationMs) return play(from + PIECE);
        stop.current();
        setState("still");
        setPosition(0);
      };
      sound.onerror = fail;
      call("read_history_audio", { id, offsetMs: from })
        .then(async (piece) => {
          if (!wanted) return;
          source = URL.createObjectURL(piece);
          sound.src = source;
          await sound.play();
          if (wanted) setState("playing");
        })
        .catch(fail);
    },
    [id, durationMs],
  );
  useEffect(() => {
    if (autoPlay) play(0);
    return () => stop.current();
  }, [autoPlay, play]);

  const pause = () => {
    stop.current();
    setState("still");
  };
  return (
    <div className="player">
      <IconButton
        icon={state === "playing" ? Pause : Play}
        label={t(state === "playing" ? "v7.pause" : "v7.play")}
        disabled={state === "loading"}
        onClick={() =>
          state === "playing" ? pause() : play(position >= durationMs ? 0 : position)
        }
      />
      <div className="player-bars">
        {Array.from({ length: BARS }, (_, bar) => (
          <span
            key={bar}
            data-played={bar * durationMs < position * BARS}
            style={{
              height: `${10 + 80 * Math.abs(Math.cos(0.12 * bar) * Math.sin(5 * bar * bar + 0.4))}%`,
            }}
          />
        ))}
        <input
          type="range"
          min={0}
          max={durationMs}
          value={position}
          aria-label={t("v7.seek")}
          aria-valuetext={clock(position / 1000)}
          onChange={({ target }) => {
            const to = target.valueAsNumber;
            const goesOn = state !== "still" && to < durationMs;
            pause();
            setPosition(to);
            if (goesOn) play(to);
          }}
        />
      </div>
      <span>
        {clock(position / 1000)} / {clock(durationMs / 1000)}
      </span>
      {failed && <p role="alert">{t("v7.playError")}</p>}
    </div>
  );
}

function DeleteRecording({ id, done }: { id: string; done(): void }) {
  const t = useText();
  const [asked, setAsked] = useState(false);
  const remove = useAction();
  return (
    <>
      <button type="button" className="btn" onClick={() => setAsked(true)}>
        {t("v7.deleteAudio")}
      </button>
      {asked && (
        <Confirm
          title={t("v7.deleteAudio")}
          text={t("v7.permanent")}
          yes={t("v7.delete")}
          action={remove}
          work={() => call("delete_history_audio", { id }).then(done)}
          close={() => setAsked(false)}
        />
      )}
    </>
  );
}

interface RecogniseAgainProperties {
  id: string;
  revision: string;
  /** Missing until the recording was recognised. */
  text: string | null;
  hear(text: string | null): void;
}

/** Recognises a recording anew. Nothing of it is stored by that. */
export function RecogniseAgain({ id, revision, text, hear }: RecogniseAgainProperties) {
  const t = useText();
  const [language, setLanguage] = useState("auto");
  const settings = useAppSettings();
  const recognise = useAction();
  return (
    <div className="recognition">
      <DictationLanguage
        known={useKnownLanguages()}
        spoken={settings.value?.spoken_languages ?? []}
        value={language}
        disabled={recognise.busy}
        onChange={(chosen) => {
          setLanguage(chosen);
          hear(null);
        }}
      />
      <button
        type="button"
        className="btn"
        disabled={recognise.busy}
        onClick={() =>
          void recognise.run(async () =>
            hear((await call("transcribe_history_audio", { id, revision, language })).text),
          )
        }
      >
        {t(recognise.busy ? "v7.recognizing" : "v7.recognize")}
      </button>
      {recognise.failed && <p role="alert">{t("v7.failed")}</p>}
      {text !== null && (
        <p className="dictated sheet" dir="auto">
          {text || t("v7.badge_silent")}
        </p>
      )}
    </div>
  );
}

/** Of a dictation whose text wasn't kept. */
export function RecordingDialog({ id, close }: { id: string; close(): void }) {
  const t = useText();
  const kept = useRecordings([id]);
  const recording = kept?.recordings.get(id);
  const [text, hear] = useState<string | null>(null);
  return (
    <Dialog title={t("v7.audioOnly")} close={close} wide>
      {recording ? (
        <>
          <Player recording={recording} />
          <RecogniseAgain id={id} revision="0" text={text} hear={hear} />
          <p>{t("v7.audioOnlyHint")}</p>
          <div className="buttons">
            <DeleteRecording id={id} done={close} />
          </div>
        </>
      ) : (
        kept && <p>{t("v7.noAudio")}</p>
      )}
    </Dialog>
  );
}
