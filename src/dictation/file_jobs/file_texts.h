// The texts of sound and video files, and what is left to do for them. They stand in the database
// `history.db`, and a copy of each file's sound in the folder `recordings`.
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/files.h"
#include "base/sqlite.h"
#include "dictation/file_jobs/file_entry.h"

namespace quillvox::file_jobs {

// A text that is being made: what stands, and how many samples of the sound that was.
struct Progress {
  std::uint64_t position = 0;
  std::string text;
};

// Any thread may call it; it waits for the disk. The errors are for the user.
class FileTexts {
 public:
  template <class T = void>
  using Result = std::expected<T, std::string>;
  using Changed = std::function<void(const HistoryUpdatePayload&)>;

  // Makes what is missing, and removes what the end of an earlier run left half done. `data` has no
  // link in it.
  static Result<std::unique_ptr<FileTexts>> open(const std::filesystem::path& data,
                                                 Changed changed);

  // The file's name, and a copy of its sound, which `write` writes. Its text is begun.
  Result<FileEntry> add(const std::string& source_name,
                        const std::function<Result<>(int file)>& write);
  Result<std::optional<FileEntry>> find(std::int64_t id) const;
  // Newest first, older than the entry `before` if one is named. Without a limit all.
  Result<std::vector<FileEntry>> list(std::optional<std::int64_t> before,
                                      std::optional<std::uint64_t> limit) const;
  // With its sound. It stays if that can't be removed.
  Result<> remove(std::int64_t id);
  Result<> toggle_saved(std::int64_t id);
  // Dictations of earlier versions that are older, unless they were saved. Without days all stay.
  Result<> remove_expired(std::optional<std::uint32_t> days);
  // Only a name that leads out of the folder fails.
  Result<std::filesystem::path> recording_path(const std::string& file_name) const;

  // ---- The texts that are being made ----

  Result<std::vector<std::int64_t>> unfinished() const;
  Result<Progress> progress(std::int64_t id) const;
  // These do nothing for an entry that was removed meanwhile.
  Result<> begin(std::int64_t id);
  Result<> keep(std::int64_t id, const Progress& progress);
  Result<> finish(std::int64_t id, const std::string& text,
                  const std::optional<std::string>& language, LanguageSource source);
  Result<> give_up(std::int64_t id);  // the text that the entry had stays

 private:
  FileTexts(std::filesystem::path data, base::FileDescriptor folder, Changed changed);
  template <class Work>
  auto in_database(Work work, base::Sqlite::Mode mode = base::Sqlite::Mode::ReadWrite) const
      -> Result<std::invoke_result_t<Work, base::Sqlite&>>;

  const std::filesystem::path data_;
  const base::FileDescriptor folder_;  // of the sounds
  const Changed changed_;
};

}  // namespace quillvox::file_jobs
