// What the program keeps for its user.
#pragma once

#include "dictation/delivery/clipboard_backup.h"
#include "dictation/history/history.h"
#include "dictation/history/kept_recordings.h"
#include "dictation/history/word_corrections.h"
#include "dictation/results/result_repository.h"
#include "store/profile/access_store.h"
#include "store/settings/history_policy.h"
#include "store/settings/settings_store.h"
#include "text/dictionary/dictionary.h"

namespace quillvox::program {

// Why the user's data can't be opened. The log has more of it.
enum class ProfileTrouble : std::uint8_t {
  Key,
  Database,
  Foreign,  // only the user can mend that
  Session,
  Settings,
  Texts,
  Clipboards,
};
TEXTS(ProfileTrouble, {Key, "the user's key can't be read"},
      {Database, "the database can't be opened"},
      {Foreign, "it belongs to another user or folder, or the user's key was lost"},
      {Session, "nobody can be signed in"}, {Settings, "the settings can't be read"},
      {Texts, "the folder of the texts can't be used"},
      {Clipboards, "the folder of the clipboard's backups can't be used"})

// Whether the program can start without a loss of what the user has. The error is a text for them.
std::expected<void, std::string> check_data(const std::filesystem::path& data);

// The user's data: all of it opens, or none is used.
struct ProfileParts {
  static std::expected<std::unique_ptr<ProfileParts>, ProfileTrouble> open(
      const std::filesystem::path& data, settings::SettingsStore& settings);

  // Removes what the history may keep no longer, and keeps a copy of the profile, until the thread
  // is to stop. `changed`: something went.
  void look_after(const std::stop_token& stop, const std::function<void()>& changed);
  // The end of the program.
  void finish();

  std::unique_ptr<profile::AccessStore> store;
  settings::HistoryPolicyOwner policy;
  results::ResultRepository results;
  history::History history;
  history::KeptRecordings recordings;
  std::unique_ptr<dictionary::Dictionary> dictionary;
  std::optional<history::WordCorrections> word_corrections;
  std::shared_ptr<const delivery::ClipboardBackups> backups;
  bool was_mended = false;  // it was damaged, and its copy has taken its place

 private:
  ProfileParts(std::unique_ptr<profile::AccessStore> opened, settings::SettingsStore& settings,
               const std::filesystem::path& data, results::ResultTexts texts,
               delivery::ClipboardBackups clipboards);
  void take_back_texts();
};

}  // namespace quillvox::program
