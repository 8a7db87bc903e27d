// What the pages are told of sound and video files and of their texts.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/records.h"

namespace quillvox::file_jobs {

// How the language of a text was chosen.
enum class LanguageSource : std::uint8_t { Selected, Model, Detected, Fallback };
TEXTS(LanguageSource, {Selected, "selected"}, {Model, "model"}, {Detected, "detected"},
      {Fallback, "fallback"})

// A row of the older history: a file, or a dictation of an earlier version.
struct FileEntry {
  std::int64_t id = 0;
  std::string file_name;       // of the copy of its sound
  std::int64_t timestamp = 0;  // seconds since 1970
  bool saved = false;          // it is never removed by itself
  std::string title;
  std::string transcription_text;  // empty: there is none yet
  std::optional<std::string> post_processed_text;
  std::optional<std::string> post_process_prompt;
  bool post_process_requested = false;
  std::optional<std::string> source_name;  // of the file; none: a dictation
  std::optional<std::string> language;
  std::optional<LanguageSource> language_source;
};
RECORD(FileEntry, FIELD(id), FIELD(file_name), FIELD(timestamp), FIELD(saved), FIELD(title),
       FIELD(transcription_text), FIELD(post_processed_text), FIELD(post_process_prompt),
       FIELD(post_process_requested), FIELD(source_name), FIELD(language), FIELD(language_source))

struct EntryAdded {
  FileEntry entry;
};
struct EntryUpdated {
  FileEntry entry;
};
struct EntryDeleted {
  std::int64_t id = 0;
};
struct EntryToggled {  // it is saved now, or no longer
  std::int64_t id = 0;
};
RECORD_AS(EntryAdded, "HistoryUpdatePayload::Added", {}, FIELD(entry))
RECORD_AS(EntryUpdated, "HistoryUpdatePayload::Updated", {}, FIELD(entry))
RECORD_AS(EntryDeleted, "HistoryUpdatePayload::Deleted", {}, FIELD(id))
RECORD_AS(EntryToggled, "HistoryUpdatePayload::Toggled", {}, FIELD(id))
using HistoryUpdatePayload = std::variant<EntryAdded, EntryUpdated, EntryDeleted, EntryToggled>;
UNION(HistoryUpdatePayload, "action", "added", "updated", "deleted", "toggled")
inline constexpr std::string_view kHistoryUpdate = "history-update-payload";

struct JobQueued {};  // or it gives way to a dictation
struct JobRunning {
  std::uint8_t percent = 0;
};
struct JobFinished {};  // the entry has its new text, or the job was cancelled
struct JobFailed {
  std::string error;
};
RECORD_AS(JobRunning, "TranscriptionJobStatus::Running", {}, FIELD(percent))
RECORD_AS(JobFailed, "TranscriptionJobStatus::Failed", {}, FIELD(error))
using TranscriptionJobStatus = std::variant<JobQueued, JobRunning, JobFinished, JobFailed>;
UNION(TranscriptionJobStatus, "state", "queued", "running", "finished", "failed")

// How far the text of an entry is.
struct TranscriptionJob {
  static constexpr std::string_view event_name = "transcription-job";
  std::int64_t entry_id = 0;
  TranscriptionJobStatus status;
};
RECORD(TranscriptionJob, FIELD(entry_id), FIELD(status))

}  // namespace quillvox::file_jobs
