// The settings file: read once, changed under one lock, and replaced whole.
//
// "settings_store.json" in the data folder is one JSON object, compact and with sorted keys. Under
// "settings" it holds the members of AppSettings, and beside them "product_settings" (see
// ProductSettingsOwner) and "without_saving" (see HistoryPolicyOwner). All other keys, of the file
// and of that object, stay as they are.
//
// A file that can't be parsed is replaced by one with the default settings, but only when
// `may_repair` allows it; "settings_store.damaged-<64 digits>.json" then keeps its exact bytes. The
// digits are the SHA-256 of the old file's identity (32 bytes) and its content.
#pragma once

#include <atomic>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>

#include "base/files.h"
#include "base/watch.h"
#include "store/settings/app_settings.h"

namespace quillvox::settings {

enum class SettingsError : std::uint8_t {
  Unreadable,  // the file can't be opened or read
  Damaged,     // the file can't be parsed, and nothing has allowed its repair
  Unwritable,  // the change isn't saved
};

// What the file holds. A snapshot never changes.
struct StoredSettings {
  AppSettings settings;
  records::Value members;  // what else stands beside the settings' own members
  records::Value file;     // what else stands in the file

  bool without_saving() const;
};

// What changed, as its subscribers hear of it.
struct SettingsUpdate {
  std::shared_ptr<const AppSettings> before, now;
};

// Start-up makes one and owns it. Any thread may call it; readers never wait for the disk. A
// change waits for other changes and for the disk, so the GTK thread makes none itself. No change
// may start inside an operation of the profile store.
class SettingsStore {
 public:
  explicit SettingsStore(std::filesystem::path folder, Surroundings surroundings = {});

  // Reads the file, unless that has succeeded before, and brings it up to date. Until it succeeds
  // the settings are the defaults, and every change tries again first and fails if it can't read.
  std::expected<void, SettingsError> open(const std::function<bool()>& may_repair = {});

  // Whether that has put the defaults in the place of a damaged file. The user should know.
  bool was_repaired() const { return repaired_; }

  std::shared_ptr<const AppSettings> get_settings() const;
  std::shared_ptr<const StoredSettings> stored() const;

  // The one way to change a setting. The function edits what is stored now, which may be newer than
  // what get_settings answered before; it may run more than once, and must not call the store.
  // After an error nothing has changed. The members of the history policy stay as they are.
  std::expected<void, SettingsError> update(const std::function<void(AppSettings&)>& change);

  // For the owners of the other members. When the change answers false, nothing happens.
  using Change = std::function<bool(StoredSettings&)>;
  // Puts the new file in place. What `together` does besides, such as a transaction, takes effect
  // with it: when `together` fails afterwards, the old file and snapshot come back.
  using Publish = std::function<std::expected<void, SettingsError>()>;
  using Together =
      std::function<std::expected<void, SettingsError>(const StoredSettings& next, const Publish&)>;
  std::expected<void, SettingsError> update_stored(const Change& change,
                                                   const Together& together = {});

  // Tells of each change once it is stored, whoever made it. Subscribers must not change settings.
  base::Watch<SettingsUpdate>& watch() { return watch_; }

 private:
  void show(std::shared_ptr<const StoredSettings> snapshot);
  void tell();

  enum class Attempt : std::uint8_t { Done, Changed };  // Changed: another program was faster

  std::expected<void, SettingsError> open_locked(const std::function<bool()>& may_repair);
  std::expected<std::optional<records::Value>, SettingsError> read_file() const;
  std::expected<std::optional<records::Value>, SettingsError> repair();
  StoredSettings load(records::Value file, bool& changed) const;
  std::expected<void, SettingsError> update_locked(const Change& change, const Together& together);
  std::expected<Attempt, SettingsError> try_update(const Change& change, const Together& together);

  const std::filesystem::path folder_;
  const std::filesystem::path path_;
  const Surroundings surroundings_;
  std::mutex mutex_;  // held for each change, from reading to publishing
  bool is_open_ = false;
  std::atomic<bool> repaired_ = false;

  // Only ever held to copy the pointer. (Not std::atomic: its load races with its store in g++ 12.)
  mutable std::mutex snapshot_mutex_;
  std::shared_ptr<const StoredSettings> snapshot_;
  base::Watch<SettingsUpdate> watch_;
};

}  // namespace quillvox::settings
