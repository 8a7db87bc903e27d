// The state of the program, as the pages see it.
#pragma once

#include <expected>
#include <mutex>

#include "program/dictation_parts.h"
#include "program/profile_parts.h"
#include "service/account/account.h"
#include "store/profile/refused.h"
#include "windows/commands/product_state.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::program {

// Without a profile, a dictation or a service it says less.
std::expected<commands::Snapshot, profile::Refused> take_snapshot(
    const settings::SettingsStore& settings, settings::ProductSettingsOwner& product_settings,
    pack::SpeechPack& speech_pack, ProfileParts* profile, DictationParts* dictation,
    account::Account* account);

// Tells the snapshot's owner that something changed, for as long as there is one.
class SnapshotBell {
 public:
  void connect(commands::SnapshotOwner* owner) {
    std::lock_guard lock(mutex_);
    owner_ = owner;
  }
  void ring() {
    std::lock_guard lock(mutex_);
    if (owner_) owner_->wake();
  }

 private:
  std::mutex mutex_;
  commands::SnapshotOwner* owner_ = nullptr;
};

}  // namespace quillvox::program
