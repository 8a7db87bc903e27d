/*
 * Keeps the settings file and an immutable snapshot of it in step. Opening reads the file,
 * migrates it and shows the first snapshot made from it. Each change reads the file again, edits a
 * copy, writes that to a staged file, and shows the copy once the file is published. mutex_ covers
 * that whole path, while snapshot_mutex_ guards just the pointer, so readers don't wait for the
 * disk. Subscribers are told after mutex_ is released.
 */
#include "store/settings/settings_store.h"

#include <cassert>

#include "base/digest.h"
#include "base/encoding.h"
#include "base/log.h"
#include "store/profile/access_store.h"
#include "store/settings/load_settings.h"

namespace quillvox::settings {
namespace {

using base::FileError;
using records::Value;

constexpr char kFileName[] = "settings_store.json";
constexpr std::uint64_t kLargestFile = 64 << 20;

void warn(std::string_view text) {
  base::log_diagnostic(LogLevel::Warn, text);
}
void warn(std::string_view text, FileError error) {
  warn(std::string(text) + ": " + std::string(base::file_error_text(error)));
}

// Valid JSON that isn't an object, such as "[]", counts as damaged too.
std::optional<Value> parse_document(base::ByteView bytes) {
  auto document = records::parse(base::as_text(bytes));
  if (!document || document->kind != Value::Kind::Object) return {};
  records::sort_keys(*document);
  return std::move(*document);
}

Value empty_object() {
  Value object;
  object.kind = Value::Kind::Object;
  return object;
}

// The reverse of SettingsStore::load: the settings' own members go back among the foreign ones,
// and both go under "settings" in the rest of the file.
Value document_of(const StoredSettings& stored) {
  Value settings = stored.members;
  for (records::Member& member : records::to_value(stored.settings).members) {
    settings.set(member.key, std::move(member.value));
  }
  Value document = stored.file;
  document.set("settings", std::move(settings));
  return document;
}

std::expected<void, FileError> write_document(base::StagedFile& staged, const Value& document) {
  const std::string text = records::to_json(document, records::Layout::Sorted);
  if (auto written = base::write_all(staged.descriptor(), base::as_bytes(text)); !written) {
    return written;
  }
  return staged.finish();
}

// Another program may have put an older copy of the file in place, or edited it. Its history policy
// counts only under a higher revision: an old copy mustn't switch saving on again.
void keep_newer_policy(StoredSettings& read, const StoredSettings& known) {
  // With revision 7 known, a file that says 6 or 7 gets the known policy, and one that says 8
  // keeps its own.
  if (read.settings.history_policy_revision > known.settings.history_policy_revision) return;
  read.settings.history_policy_revision = known.settings.history_policy_revision;
  read.settings.history_enabled = known.settings.history_enabled;
  read.settings.history_retention_days = known.settings.history_retention_days;
  // Erased first, because the known state may lack this member, and then the result must lack it
  // too.
  read.members.erase("without_saving");
  if (const Value* value = known.members.find("without_saving")) {
    read.members.set("without_saving", *value);
  }
}

// Keeps the damaged bytes in a file of their own. One that is there already, from a repair that was
// cut short, must hold the same.
bool keep_backup(const std::filesystem::path& folder, const base::FileIdentity& identity,
                 const base::Bytes& bytes) {
  // The name follows from the old file's identity and content, so a repeated repair of the same
  // file arrives at the same name and finds the earlier backup instead of making another.
  base::Sha256 hash;
  hash.update(base::stored_identity(identity));
  hash.update(bytes);
  const std::string name = "settings_store.damaged-" + base::to_hex(hash.finish()) + ".json";

  auto open_folder = base::open_folder(folder);
  if (!open_folder) return false;
  auto backup = base::NewFile::create(open_folder->get(), name);
  if (!backup || !base::write_all(backup->descriptor(), bytes)) return false;
  if (auto published = backup->publish(); !published) {
    if (published.error() != FileError::Exists) return false;
    auto kept = base::read_file(folder / name, kLargestFile);
    if (kept != bytes) {
      warn("damaged settings backup differs");
      return false;
    }
  }
  return true;
}

}  // namespace

bool StoredSettings::without_saving() const {
  const Value* const value = members.find("without_saving");
  return value && value->kind == Value::Kind::Boolean && value->integer;
}

// The defaults stand in the snapshot from the start, so get_settings has an answer before open.
// watch_ calls it while being initialized, so it must stay declared after snapshot_mutex_ and
// snapshot_.
SettingsStore::SettingsStore(std::filesystem::path folder, Surroundings surroundings)
    : folder_(std::move(folder)),
      path_(folder_ / kFileName),
      surroundings_(std::move(surroundings)),
      snapshot_(std::make_shared<const StoredSettings>(
          StoredSettings{default_settings(surroundings_), empty_object(), empty_object()})),
      watch_({get_settings(), get_settings()}) {}

std::shared_ptr<const StoredSettings> SettingsStore::stored() const {
  std::lock_guard lock(snapshot_mutex_);
  return snapshot_;
}
std::shared_ptr<const AppSettings> SettingsStore::get_settings() const {
  const auto snapshot = stored();
  // Points at the settings inside the snapshot and shares its ownership, so the whole snapshot
  // lives as long as a reader holds this. The same snapshot gives the same address, which tell()
  // relies on.
  return {snapshot, &snapshot->settings};
}
void SettingsStore::show(std::shared_ptr<const StoredSettings> snapshot) {
  std::lock_guard lock(snapshot_mutex_);
  snapshot_.swap(snapshot);  // the old one dies outside the lock
}

// Two changes may arrive here in the other order; the second to come then has nothing to tell.
void SettingsStore::tell() {
  watch_.change([&](SettingsUpdate& told) {
    auto now = get_settings();
    // Compares addresses, not contents. When no new snapshot was shown, as after a change that
    // answered false, nobody is told.
    if (now == told.now) return false;
    told = {std::move(told.now), std::move(now)};
    return true;
  });
}

std::expected<void, SettingsError> SettingsStore::open(const std::function<bool()>& may_repair) {
  std::unique_lock lock(mutex_);
  const auto opened = open_locked(may_repair);
  lock.unlock();
  tell();
  return opened;
}

std::expected<void, SettingsError> SettingsStore::open_locked(
    const std::function<bool()>& may_repair) {
  if (is_open_) return {};
  auto file = read_file();
  if (!file && file.error() == SettingsError::Damaged) {
    if (!may_repair || !may_repair()) {
      warn("The settings file is damaged, and its repair isn't allowed yet");
      return std::unexpected(SettingsError::Damaged);
    }
    file = repair();
  }
  if (!file) return std::unexpected(file.error());

  bool changed = false;
  const Value document = file->value_or(empty_object());
  show(std::make_shared<const StoredSettings>(load(document, changed)));
  is_open_ = true;
  // The change edits nothing, because try_update loads the file again and so migrates it by
  // itself. A failure is only logged: the migrated settings already serve readers, and the next
  // change that is saved writes them.
  if (changed) {
    const auto written = try_update([](StoredSettings&) { return true; }, {});
    if (!written || *written != Attempt::Done) warn("Cannot persist settings migration");
  }
  return {};
}

std::expected<std::optional<Value>, SettingsError> SettingsStore::read_file() const {
  const auto bytes = base::read_file(path_, kLargestFile);
  if (!bytes) {
    // A missing file must stay distinct from an unreadable one: the first leads to defaults that
    // get written, while the second has to stop the opening, so that the user's settings aren't
    // replaced.
    if (bytes.error() == FileError::NotFound) return std::nullopt;
    warn("Cannot read settings", bytes.error());
    return std::unexpected(SettingsError::Unreadable);
  }
  auto document = parse_document(*bytes);
  if (!document) return std::unexpected(SettingsError::Damaged);
  return document;
}

// The staged file is made before the damaged one is read: if that changes in between, publishing
// fails and leaves it alone.
std::expected<std::optional<Value>, SettingsError> SettingsStore::repair() {
  auto staged = base::StagedFile::create(path_);
  const auto facts = base::facts_of_path(path_);
  const auto bytes = base::read_file(path_, kLargestFile);
  if (!staged || !facts || !bytes) return std::unexpected(SettingsError::Unreadable);
  if (auto document = parse_document(*bytes)) return document;  // it has been mended meanwhile

  // The copy has to exist before the defaults are published, since publishing replaces the damaged
  // bytes.
  if (!keep_backup(folder_, facts->identity, *bytes)) {
    warn("The damaged settings file can't be kept, so it isn't repaired");
    return std::unexpected(SettingsError::Damaged);
  }
  const Value document =
      document_of({default_settings(surroundings_), empty_object(), empty_object()});
  auto done = write_document(*staged, document);
  if (done) done = staged->publish();
  if (!done) {
    warn("Cannot repair the settings file", done.error());
    return std::unexpected(SettingsError::Damaged);
  }
  repaired_ = true;
  warn("The settings file was damaged: the defaults stand in its place, and a copy was kept");
  return document;
}

StoredSettings SettingsStore::load(Value file, bool& changed) const {
  StoredSettings stored{{}, empty_object(), std::move(file)};
  const Value* const settings = stored.file.find("settings");
  auto loaded = load_settings(settings, surroundings_);
  changed = loaded.changed;
  stored.settings = std::move(loaded.settings);
  // What remains after removing the fields of AppSettings is kept as foreign members, so that
  // document_of can write it back. If "settings" isn't an object, there is nothing to keep.
  if (settings && settings->kind == Value::Kind::Object) {
    stored.members = *settings;
    for (const records::Field& field : records::type_of<AppSettings>().fields) {
      stored.members.erase(field.key);
    }
  }
  // The older-record steps have run by now. Saved with the file, this stops the next load from
  // clearing the model or adding Russian again.
  stored.members.set(kSpokenLanguagesHold, records::to_value(true));
  // Only now, because `settings` points into this tree.
  stored.file.erase("settings");
  return stored;
}

std::expected<void, SettingsError> SettingsStore::update(
    const std::function<void(AppSettings&)>& change) {
  return update_stored([&](StoredSettings& stored) {
    AppSettings& settings = stored.settings;
    const AppSettings before = settings;
    change(settings);
    // These three are put back whatever the function did to them; changing them takes
    // update_stored.
    settings.history_policy_revision = before.history_policy_revision;
    settings.history_enabled = before.history_enabled;
    settings.history_retention_days = before.history_retention_days;
    return true;
  });
}

std::expected<void, SettingsError> SettingsStore::update_stored(const Change& change,
                                                                const Together& together) {
  // Changes of the history policy wait for the profile store in here, so the other order would end
  // in two threads that wait for each other.
  assert(!profile::AccessStore::is_held_here());
  std::unique_lock lock(mutex_);
  const auto updated = update_locked(change, together);
  lock.unlock();
  tell();
  return updated;
}

std::expected<void, SettingsError> SettingsStore::update_locked(const Change& change,
                                                                const Together& together) {
  // Opens without permission to repair, so a change never replaces a damaged file by itself; it
  // fails with Damaged until open has been allowed to mend it.
  if (auto opened = open_locked({}); !opened) return opened;
  // Each try starts from the file as it then is and runs the change again, so another program's
  // edit is taken in rather than overwritten. After five such collisions the change fails as
  // Unwritable.
  for (int tries = 0; tries < 5; ++tries) {
    const auto done = try_update(change, together);
    if (!done) return std::unexpected(done.error());
    if (*done == Attempt::Done) return {};
  }
  warn("Cannot persist settings: another program keeps changing them");
  return std::unexpected(SettingsError::Unwritable);
}

std::expected<SettingsStore::Attempt, SettingsError> SettingsStore::try_update(
    const Change& change, const Together& together) {
  auto unwritable = [](FileError error) {
    warn("Cannot persist settings", error);
    return std::unexpected(SettingsError::Unwritable);
  };
  if (auto made = base::make_private_folders(folder_); !made) return unwritable(made.error());
  // Made before the file is read, so that it notices every edit that this change doesn't know of.
  auto staged = base::StagedFile::create(path_);
  if (!staged) return unwritable(staged.error());

  const auto known = stored();
  auto file = read_file();
  if (!file) return std::unexpected(file.error());
  // The copy leaves the shown snapshot untouched, so a failure on the way needs nothing undone in
  // memory before publishing.
  auto next = std::make_shared<StoredSettings>(*known);  // also when somebody removed the file
  if (*file) {
    bool changed = false;
    *next = load(std::move(**file), changed);
    keep_newer_policy(*next, *known);
  }
  if (!change(*next)) return Attempt::Done;
  // Comes after the change, so that no caller can store a setting that the policy switches off.
  apply_platform_settings_policy(next->settings);
  if (auto written = write_document(*staged, document_of(*next)); !written) {
    return unwritable(written.error());
  }

  // Keeps the exact file error, which `publish` can't pass through `together`; below it decides
  // between another try and a failure.
  std::optional<FileError> failure;
  bool published = false;
  const Publish publish = [&]() -> std::expected<void, SettingsError> {
    if (auto done = staged->publish(); !done) {
      failure = done.error();
      return std::unexpected(SettingsError::Unwritable);
    }
    published = true;
    show(next);
    return {};
  };
  // The new content is already in the staged file, so `together` has only the publication left to
  // wait for, at the point where it calls `publish`.
  const auto done = together ? together(*next, publish) : publish();
  if (done) return Attempt::Done;
  // `together` failed after the new file was in place: readers get the former snapshot back, and
  // revert() below deals with the file.
  if (published) show(known);
  (void)staged->revert();  // also after a publication that ended half-way
  if (failure == FileError::Changed) return Attempt::Changed;
  if (failure) return unwritable(*failure);
  return std::unexpected(done.error());
}

}  // namespace quillvox::settings
