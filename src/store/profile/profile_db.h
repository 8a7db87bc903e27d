// The profile's database file. All but this folder go through access_store.h.
#pragma once

#include <filesystem>
#include <string>

#include "base/files.h"
#include "base/sqlite.h"
#include "base/uuid.h"

namespace quillvox::profile {

// The profile database: one file that holds everything durable except settings, audio and texts.
// Its owner, the AccessStore, lets one thread at a time use it. Failures are thrown.
class ProfileDb {
 public:
  static constexpr char kFileName[] = "product-profile.sqlite3";

  // Creates the folder and the file when they are missing, and brings an older file up to date in
  // one transaction.
  explicit ProfileDb(const std::filesystem::path& folder, std::string name = kFileName);
  ~ProfileDb();

  // Nothing on Linux keeps another program from replacing an open file. Called at the start of each
  // transaction: what is written to a replaced file is lost.
  void check_physical_file() const;

  const std::filesystem::path& folder() const { return folder_; }  // without links
  const base::Uuid& profile_id() const { return profile_id_; }
  base::Sqlite& connection() { return connection_; }

  // An operation met it. The next start looks into the whole file; see mending.h.
  void note_damage() { damaged_ = true; }

 private:
  std::filesystem::path folder_;
  std::string name_;
  // Looks at the file only, and keeps its inode number from being used again. SQLite's locks on the
  // file would go with the closing of any other descriptor.
  base::FileDescriptor file_;
  base::FileIdentity identity_;
  base::Sqlite connection_;
  base::Uuid profile_id_;
  bool damaged_ = false;
};

}  // namespace quillvox::profile
