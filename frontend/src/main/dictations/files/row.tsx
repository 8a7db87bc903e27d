// One file in the list.

import { FileAudio, Trash2, X } from "lucide-react";
import { useState, type ReactNode } from "react";

import type { FileEntry, TranscriptionJobStatus } from "../../../bindings";
import { useAction } from "../../../controls/hooks";
import { IconButton } from "../../../controls/icon_button";
import { call } from "../../../core/bridge";
import { useText } from "../../../texts";
import { forget, type NewFile } from "../../shared/sound_files";
import { DeleteFile } from "./delete";

export const nameOf = ({ source_name, title }: FileEntry) => source_name ?? title;

function dateOf({ timestamp }: FileEntry): string {
  const format = { dateStyle: "medium", timeStyle: "short" } as const;
  return new Intl.DateTimeFormat(document.documentElement.lang, format).format(timestamp * 1000);
}

function Content({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <FileAudio className="entry-badge" size={34} aria-hidden="true" />
      <span>
        <span className="file-name">{name}</span>
        {children}
      </span>
    </>
  );
}

export function ArrivingFile({ file }: { file: NewFile }) {
  const t = useText();
  const { path, problem } = file;
  return (
    <li className="entry">
      <div className="entry-text">
        <Content name={path.slice(path.lastIndexOf("/") + 1)}>
          {problem === undefined ? (
            <small role="status">{t("settings.history.readingFile")}</small>
          ) : (
            <NotTranscribed why={problem} />
          )}
        </Content>
      </div>
      {problem !== undefined && (
        <IconButton icon={X} label={t("v7.close")} onClick={() => forget(file)} />
      )}
    </li>
  );
}

/** How the core begins to say why, and what the user reads. Everything else is told as it says it. */
const REASONS: [RegExp, string][] = [
  [/^No speech was heard/, "v7.noWordsTitle"],
  [/^There isn't enough room on the disk/, "v7.progress_no_space"],
  [
    /^(Not a supported audio|The file has no audio|The file's audio format|Failed to decode)/,
    "settings.history.unreadable",
  ],
];

function NotTranscribed({ why }: { why: string | undefined }) {
  const t = useText();
  const known = REASONS.find(([beginning]) => why && beginning.test(why));
  return (
    <small role="alert">
      <span>{t("settings.history.notTranscribed")}</span>
      {why && <span title={why}>{known ? t(known[1]) : why}</span>}
    </small>
  );
}

function Percent({ of: percent }: { of: number }) {
  const format = new Intl.NumberFormat(document.documentElement.lang, { style: "percent" });
  const text = format.format(percent / 100);
  return (
    <span className="file-percent">
      <progress max={100} value={percent} aria-label={text} />
      {text}
    </span>
  );
}

function Act({ title, work }: { title: string; work(): Promise<unknown> }) {
  const t = useText();
  const { busy, failed, run } = useAction();
  return (
    <>
      <button type="button" className="btn" disabled={busy} onClick={() => void run(work)}>
        {title}
      </button>
      {failed && <p role="alert">{t("v7.failed")}</p>}
    </>
  );
}

interface Properties {
  entry: FileEntry;
  job: TranscriptionJobStatus | undefined;
}

export function KnownFile({ entry, job }: Properties) {
  if (job?.state === "queued" || job?.state === "running")
    return <FileAtWork entry={entry} percent={job.state === "running" ? job.percent : undefined} />;
  if (entry.transcription_text) return <TranscribedFile entry={entry} />;
  return <FailedFile entry={entry} why={job?.state === "failed" ? job.error : undefined} />;
}

function FileAtWork({ entry, percent }: { entry: FileEntry; percent: number | undefined }) {
  const t = useText();
  const { id } = entry;
  return (
    <li className="entry">
      <div className="entry-text">
        <Content name={nameOf(entry)}>
          <small>
            <span>{dateOf(entry)}</span>
            {percent === undefined ? (
              <span>{t("settings.history.waiting")}</span>
            ) : (
              <Percent of={percent} />
            )}
          </small>
        </Content>
      </div>
      <Act title={t("v7.cancel")} work={() => call("cancel_history_entry_transcription", { id })} />
    </li>
  );
}

function TranscribedFile({ entry }: { entry: FileEntry }) {
  const name = nameOf(entry);
  return (
    <li className="entry">
      <button
        type="button"
        className="entry-text"
        aria-label={name}
        onClick={() => (location.hash = `texts/files/${entry.id}`)}
      >
        <Content name={name}>
          <span className="entry-preview" dir="auto">
            {entry.transcription_text.slice(0, 300)}
          </span>
          <small>{dateOf(entry)}</small>
        </Content>
      </button>
    </li>
  );
}

function FailedFile({ entry, why }: { entry: FileEntry; why: string | undefined }) {
  const t = useText();
  const [asked, setAsked] = useState(false);
  const { id } = entry;
  return (
    <li className="entry">
      <div className="entry-text">
        <Content name={nameOf(entry)}>
          <NotTranscribed why={why} />
          <small>{dateOf(entry)}</small>
        </Content>
      </div>
      <Act
        title={t("v7.recognize")}
        work={() => call("retry_history_entry_transcription", { id })}
      />
      <IconButton icon={Trash2} label={t("v7.delete")} onClick={() => setAsked(true)} />
      {asked && <DeleteFile entry={entry} close={() => setAsked(false)} />}
    </li>
  );
}
