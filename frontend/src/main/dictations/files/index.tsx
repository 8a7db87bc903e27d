// Sound and video files, and the texts that they became.

import { FileAudio } from "lucide-react";
import { useState } from "react";

import type { FileEntry } from "../../../bindings";
import { useAction, useLast, useLoaded } from "../../../controls/hooks";
import { call } from "../../../core/bridge";
import { useText } from "../../../texts";
import { useProduct } from "../../shared/product";
import { KEEPS_TEXTS, transcribe, useSoundFiles } from "../../shared/sound_files";
import "./files.css";
import { ArrivingFile, KnownFile } from "./row";
import { FileText } from "./text";

const PAGE = 20; // each comes with its whole text

async function load(wanted: number) {
  const entries: FileEntry[] = [];
  while (true) {
    const cursor = entries.at(-1)?.id ?? null;
    const page = await call("get_history_entries", { cursor, limit: PAGE });
    entries.push(...page.entries);
    if (!page.has_more || entries.length >= wanted) return { entries, hasMore: page.has_more };
  }
}

export function TranscribeButton() {
  const t = useText();
  const { historyPolicy } = useProduct().value;
  const { busy, run } = useAction();
  const title = t("settings.history.transcribeFile");
  const choose = async () =>
    transcribe(await call("choose_media_files", { kind: t("settings.history.mediaFiles") }));
  return (
    <button
      type="button"
      className="btn transcribe-button"
      title={title}
      aria-label={title}
      disabled={busy}
      onClick={() => {
        if (historyPolicy?.enabled) void run(choose);
        else location.hash = KEEPS_TEXTS;
      }}
    >
      <FileAudio size={16} aria-hidden="true" />
      <span>{title}</span>
    </button>
  );
}

export function Files({ opened }: { opened: string | undefined }) {
  const t = useText();
  const [wanted, setWanted] = useState(PAGE);
  const { arriving, jobs } = useSoundFiles();
  const ended = Object.values(jobs).filter(({ state }) => state === "finished").length;
  const known = useLast(
    useLoaded(() => load(wanted), ["history-update-payload"], `${wanted} ${ended}`),
  );
  const entries = known?.entries ?? [];
  return (
    <>
      {arriving.length + entries.length > 0 && (
        <section className="history files">
          <header>
            <h2>{t("settings.history.title")}</h2>
          </header>
          <ul>
            {arriving.map((file, place) => (
              <ArrivingFile key={place} file={file} />
            ))}
            {entries.map((entry) => (
              <KnownFile key={entry.id} entry={entry} job={jobs[entry.id]} />
            ))}
          </ul>
          {known?.hasMore && (
            <button type="button" className="btn" onClick={() => setWanted(wanted + PAGE)}>
              {t("v7.moreRows")}
            </button>
          )}
        </section>
      )}
      {opened && known && (
        <FileText key={opened} entry={entries.find(({ id }) => String(id) === opened)} />
      )}
    </>
  );
}
