// The key that throws a dictation away.
#pragma once

#include <thread>

#include "base/watch.h"
#include "dictation/job/dictation_control.h"
#include "dictation/shortcut/taken_keys.h"
#include "store/settings/settings_store.h"

namespace quillvox::shortcut {

// The key that the settings name for this binding, such as "cancel".
std::expected<keys::Hotkey, keys::KeysError> stored_chord(const settings::SettingsStore& settings,
                                                          const std::string& id);

// Taken from the applications only while there is something to cancel.
class CancelKey {
 public:
  // All of these must outlive it.
  CancelKey(TakenKeys& keys, const settings::SettingsStore& settings,
            job::DictationControl& control, const base::Watch<bool>& cancellable);

 private:
  void serve(const std::stop_token& stop);

  TakenKeys& keys_;
  const settings::SettingsStore& settings_;
  job::DictationControl& control_;
  const base::Watch<bool>& cancellable_;
  std::jthread thread_;  // last member: it uses the others
};

}  // namespace quillvox::shortcut
