// Sound and video files on their way to a text, for as long as the window's page lives.

import { useSyncExternalStore } from "react";

import type { TranscriptionJobStatus } from "../../bindings";
import { call, listen } from "../../core/bridge";

/** Where the user says whether texts are kept: without that, no file becomes one. */
export const KEEPS_TEXTS = "settings/data";

/** Not in the list yet: it is being read, or it couldn't be. */
export interface NewFile {
  path: string;
  /** Why, as the core says it. */
  problem?: string;
}

interface SoundFiles {
  arriving: NewFile[];
  /** What was heard last of each entry's text, by the entry's number. */
  jobs: Readonly<Record<number, TranscriptionJobStatus>>;
}

let files: SoundFiles = { arriving: [], jobs: {} };
const followers = new Set<() => void>();

function change(next: Partial<SoundFiles>) {
  files = { ...files, ...next };
  for (const follow of followers) follow();
}

listen("transcription-job", ({ entry_id, status }) =>
  change({ jobs: { ...files.jobs, [entry_id]: status } }),
);

export function useSoundFiles(): SoundFiles {
  return useSyncExternalStore(
    (follow) => {
      followers.add(follow);
      return () => followers.delete(follow);
    },
    () => files,
  );
}

export function forget(file: NewFile) {
  change({ arriving: files.arriving.filter((one) => one !== file) });
}

async function read(file: NewFile) {
  try {
    await call("transcribe_file", { path: file.path });
    forget(file);
  } catch (error) {
    const failed = { ...file, problem: String(error) };
    change({ arriving: files.arriving.map((one) => (one === file ? failed : one)) });
  }
}

let last = Promise.resolve();

/** One after the other, in this order. */
export function transcribe(paths: string[]) {
  const added = paths.map((path) => ({ path }));
  change({ arriving: [...files.arriving, ...added] });
  for (const file of added) last = last.then(() => read(file));
}
