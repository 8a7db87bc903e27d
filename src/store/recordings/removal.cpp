// Removing recordings. A file is deleted only when the database or its own content proves that it
// belongs to the recording; a damaged or foreign folder is reported instead.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>

#include "store/recordings/authority.h"

namespace quillvox::recordings {
namespace {

// A file that the writer hadn't finished when the program ended.
bool is_unfinished_file(std::string_view name, const base::Uuid& operation_id) {
  std::string prefix = ".capture-" + operation_id.text() + "-";
  if (!name.starts_with(prefix) || name.size() == prefix.size()) return false;
  return std::all_of(name.begin() + prefix.size(), name.end(),
                     [](unsigned char letter) { return letter < 128 && std::isalnum(letter); });
}

// Whether the recording that `database` has a row for owns the file.
bool is_owned(base::Sqlite& database, const base::Uuid& operation_id, const std::string& name,
              int file) {
  if (is_unfinished_file(name, operation_id)) return true;
  if (auto file_id = base::Uuid::parse(name)) {
    auto row = database.prepare("SELECT op FROM checkpoint WHERE file_id=?");
    if (row.bind(file_id->bytes).step()) {
      return base::Uuid::from_bytes(row.bytes(0)) == operation_id;
    }
    // Renamed, but the program ended before its row was written.
  } else if (!name.starts_with(".tmp")) {
    return false;
  }
  auto content = base::read_all(file, kLargestCheckpointFile);
  if (!content && content.error() != base::FileError::TooLarge) base::fail(RecordingError::Io);
  return content && is_checkpoint(*content);
}

void remove_folder(int checkpoints, const base::Uuid& operation_id, base::Sqlite* database) {
  auto opened = base::open_folder_at(checkpoints, operation_id.text());
  if (!opened && opened.error() == base::FileError::NotFound) return;
  auto folder = need(std::move(opened));
  for (const std::string& name : need(base::names_in(folder.get()))) {
    base::require(database != nullptr, RecordingError::Corrupt);
    auto file = need(base::open_file_at(folder.get(), name));
    auto facts = need(base::facts_of(file.get()));
    base::require(is_owned(*database, operation_id, name, file.get()), RecordingError::Corrupt);
    need(base::remove_if_same(folder.get(), name, facts.identity));
  }
  base::require(unlinkat(checkpoints, operation_id.text().c_str(), AT_REMOVEDIR) == 0,
                RecordingError::Corrupt);
}

}  // namespace

std::expected<void, RecordingError> remove_recording(const std::filesystem::path& root,
                                                     const RecordingIdentity& job) {
  return answer_for(root, [&] {
    base::require(AuthorityGuard::is_valid(job), RecordingError::IdentityMismatch);
    const base::Uuid& operation_id = job.dictation.id;
    const auto identity = encode_capture_identity(job);
    restore_rows(root, operation_id, identity);
    auto pin = pin_capture(root, operation_id, base::FileLock::Kind::Exclusive);
    if (!database_exists(root)) {
      remove_folder(pin.checkpoints.get(), operation_id, nullptr);
      return;
    }
    auto database = open_database(root);
    database.execute("PRAGMA foreign_keys=ON; PRAGMA synchronous=FULL");

    // The job's own identity decides, so that practices and edits by voice are removed as well.
    auto row = database.prepare("SELECT substr(binding,1,length(?2))=?2 FROM capture WHERE op=?1");
    bool has_row = row.bind(operation_id.bytes, identity).step();
    base::require(!has_row || row.integer(0) != 0, RecordingError::IdentityMismatch);
    row.reset();

    remove_folder(pin.checkpoints.get(), operation_id, has_row ? &database : nullptr);
    database.run("DELETE FROM capture WHERE op=?", operation_id.bytes);
  });
}

void sweep_recordings(const std::filesystem::path& root) {
  (void)answer_for(root, [&] {
    auto checkpoints = base::open_folder(root / kCheckpointFolder);
    if (!checkpoints) return;
    for (const std::string& name : need(base::names_in(checkpoints->get()))) {
      if (!name.starts_with(".pin-")) continue;
      auto file = base::open_file_at(checkpoints->get(), name, true);
      if (!file) continue;
      // Nobody may hold it, nor take it before it is gone.
      auto lock = base::FileLock::take(std::move(*file), base::FileLock::Kind::Exclusive);
      if (!lock) continue;
      (void)base::remove_if_same(checkpoints->get(), name,
                                 need(base::facts_of(lock->descriptor())).identity);
    }
  });
}

}  // namespace quillvox::recordings
