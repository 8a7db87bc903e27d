// What the program keeps for its user.
#pragma once

#include "dictation/delivery/clipboard_backup.h"
#include "dictation/history/history.h"
#include "dictation/history/recordings.h"
#include "dictation/history/word_corrections.h"
#include "dictation/results/result_repository.h"
#include "store/profile/access_store.h"
#include "store/settings/history_policy.h"
#include "store/settings/settings_store.h"
#include "text/dictionary/dictionary.h"

namespace quillvox::program {

// Why a profile can't be opened, when only the user can mend that.
inline constexpr char kForeignProfile[] =
    "it belongs to another user or folder, or the user's key was lost";

// Whether the program can start without a loss of what the user has. The error is a text for them.
std::expected<void, std::string> check_data(const std::filesystem::path& data);

// The user's data: all of it opens, or none is used.
struct ProfileParts {
  static std::expected<std::unique_ptr<ProfileParts>, std::string> open(
      const std::filesystem::path& data, settings::SettingsStore& settings,
      std::function<void()> recordings_changed);

  // Removes what the history may keep no longer, until the thread is to stop. `changed`: something
  // went.
  void remove_expired(const std::stop_token& stop, const std::function<void()>& changed);
  // The end of the program.
  void finish();

  std::unique_ptr<profile::AccessStore> store;
  settings::HistoryPolicyOwner policy;
  results::ResultRepository results;
  history::History history;
  history::Recordings recordings;
  std::unique_ptr<dictionary::Dictionary> dictionary;  // null: it must stay closed
  std::optional<history::WordCorrections> word_corrections;
  std::shared_ptr<const delivery::ClipboardBackups> backups;

 private:
  ProfileParts(std::unique_ptr<profile::AccessStore> opened, settings::SettingsStore& settings,
               const std::filesystem::path& data, std::function<void()> recordings_changed,
               results::ResultTexts texts, delivery::ClipboardBackups clipboards);
};

}  // namespace quillvox::program
