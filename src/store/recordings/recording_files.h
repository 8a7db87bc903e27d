// How recordings lie on the disk while their dictations are on their way: in a folder and
// a database.
//
//   recording-spool.sqlite3                   one row for each recording and each of its files
//   capture-checkpoints/.pin-<operation id>   empty; writers and readers of the recording lock it
//                                             together, whoever removes it locks it alone
//   capture-checkpoints/<operation id>/<id>   about a second of audio each (checkpoint.h)
//
// A file is flushed and renamed before its row is written. The database's own triggers accept rows
// only in order and without a hole, and none after the recording was closed ("sealed" there).
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

#include "base/failure.h"
#include "base/files.h"
#include "base/sqlite.h"
#include "store/recordings/checkpoint.h"
#include "store/recordings/recording.h"

namespace quillvox::recordings {

RecordingError recording_error_from(base::FileError error);

// The value of a file operation, or of an operation of the caller.
template <class T, class Error>
T need(std::expected<T, Error> result) {
  if (!result) {
    if constexpr (std::is_same_v<Error, RecordingError>) {
      base::fail(result.error());
    } else {
      base::fail(recording_error_from(result.error()));
    }
  }
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// Runs the body of a public function.
template <class Body>
auto answer_for(const std::filesystem::path& root, Body body) {
  std::string what = "Recording spool in " + root.string();
  auto result = base::answer<RecordingError>(what, std::move(body));
  if (!result && result.error() == RecordingError::Foreign) {
    base::log_diagnostic(base::LogLevel::Error,
                         what + ": " + std::string(recording_error_text(RecordingError::Foreign)));
  }
  return result;
}

inline constexpr char kDatabaseName[] = "recording-spool.sqlite3";
inline constexpr char kCheckpointFolder[] = "capture-checkpoints";

// Keeps a recording from being removed, or its other users out. The folders are made when needed.
struct Pin {
  base::FileDescriptor checkpoints;  // the folder of all recordings
  base::FileLock lock;
};
Pin pin_capture(const std::filesystem::path& root, const base::Uuid& operation_id,
                base::FileLock::Kind kind);

// Opens the database and makes sure that it is ours. The first puts a damaged one aside, as
// "recording-spool.damaged-<16 digits>.sqlite3", and begins anew: nobody could dictate otherwise.
base::Sqlite create_database(const std::filesystem::path& root);
base::Sqlite open_database(const std::filesystem::path& root);
// False when there is none.
bool database_exists(const std::filesystem::path& root);

// What a damaged database knew of a recording stands in the recording's files, too: makes its rows
// anew. Does nothing while there is a row, or where no database was ever put aside.
void restore_rows(const std::filesystem::path& root, const base::Uuid& operation_id,
                  base::ByteView binding);

// What the `binding` column holds: the identity, then the rest of the record. Neither is ever the
// beginning of another record's binding.
base::Bytes encode_capture_identity(const RecordingIdentity& job);
base::Bytes encode_capture_binding(const JobRecord& authority);

// In the transaction that makes the recording's row.
void insert_selection(base::Sqlite& database, const JobRecord& authority,
                      const SelectedText* selected);

struct RecordingRow {
  std::uint64_t committed = 0;
  std::optional<RecordingEnd> end_reason;
  std::vector<Gap> gaps;
};

// The recording of one job, open for writing or for reading. Used by one thread at a time. Its
// functions throw (failure.h).
class RecordingFiles {
 public:
  static RecordingFiles create(const std::filesystem::path& root, const JobRecord& authority,
                               Pin pin, const SelectedText* selected = nullptr);
  // Everything read through it belongs to one state of the database.
  static RecordingFiles open_read_only(const std::filesystem::path& root,
                                       const base::Uuid& operation_id);

  void write_checkpoint(const CheckpointBuffer& checkpoint);
  void close(RecordingEnd reason, const std::vector<Gap>& gaps);

  // `binding` may be the identity alone.
  RecordingRow read_row(base::ByteView binding);
  RecordingCheck verify(base::ByteView binding);
  // The selected text is there, whole and this job's; or there is none, and no row of one.
  void verify_selection(const JobRecord& authority, const texts::TextSealer* sealer);

  // Hands over the records of [from, to), file by file and each with its position. Stops at the
  // first file that is damaged, missing or out of line, and answers how far it came.
  using Visitor = std::function<void(std::uint64_t position, base::ByteView records)>;
  std::uint64_t scan_checkpoints(std::uint64_t from, std::uint64_t to, std::uint64_t committed,
                                 const Visitor& visit);

 private:
  RecordingFiles(std::filesystem::path root, const base::Uuid& operation_id, Pin pin,
                 base::FileDescriptor folder, base::Sqlite database);

  std::filesystem::path root_;
  base::Uuid operation_id_;
  Pin pin_;
  base::FileDescriptor folder_;  // none: no file was ever written
  base::Sqlite database_;
};

// Where trustworthy audio ends at the latest, given these gaps. Corrupt when a gap makes no sense.
std::uint64_t limit_by_gaps(const std::vector<Gap>& gaps, std::uint64_t end);

}  // namespace quillvox::recordings
