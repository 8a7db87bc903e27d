// What the program keeps for its user.
#pragma once

#include "delivery/clipboard_backup.h"
#include "dictionary/dictionary.h"
#include "history/history.h"
#include "history/word_corrections.h"
#include "profile/access_store.h"
#include "results/result_repository.h"
#include "settings/history_policy.h"
#include "settings/settings_store.h"

namespace quillvox::shell {

// Why a profile can't be opened, when only the user can mend that.
inline constexpr char kForeignProfile[] =
    "it belongs to another user or folder, or the user's key was lost";

// The user's data: all of it opens, or none is used.
struct Profile {
  static std::expected<std::unique_ptr<Profile>, std::string> open(
      const std::filesystem::path& data, settings::SettingsStore& settings);

  std::unique_ptr<profile::AccessStore> store;
  settings::HistoryPolicyOwner policy;
  results::ResultRepository results;
  history::History history;
  std::unique_ptr<dictionary::Dictionary> dictionary;  // null: it must stay closed
  std::optional<history::WordCorrections> word_corrections;
  std::shared_ptr<const delivery::ClipboardBackups> backups;

 private:
  Profile(std::unique_ptr<profile::AccessStore> opened, settings::SettingsStore& settings,
          results::ResultTexts texts, delivery::ClipboardBackups clipboards);
};

}  // namespace quillvox::shell
