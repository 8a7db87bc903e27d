// The desktop that the user works on.
#pragma once

#include "dictation/delivery/caret_watch.h"
#include "dictation/delivery/guarded_paste.h"
#include "dictation/delivery/target_observer.h"
#include "store/settings/settings_store.h"
#include "system/desktop/clipboard.h"
#include "system/desktop/session_watch.h"
#include "system/keys/key_sender.h"
#include "system/keys/listener.h"

namespace quillvox::program {

// The desktop that texts are pasted into.
struct Desk {
  static std::expected<std::unique_ptr<Desk>, std::string> open(
      desktop::SessionWatch& session, const settings::SettingsStore& settings);

  std::shared_ptr<delivery::TargetWatch> observe(const delivery::TargetWindow& target) {
    auto observation = observer->observe(target);
    paste.expect(observation);
    return observation;
  }
  delivery::PasteResult put_in(delivery::PasteRequest request) {
    request.options = delivery::PasteOptions::from(*settings.get_settings());
    return paste.paste(request);
  }
  // The end of the program: the clipboard passes on.
  void finish();

  const settings::SettingsStore& settings;

  std::unique_ptr<desktop::Clipboard> clipboard;
  std::unique_ptr<delivery::TargetObserver> observer;
  std::unique_ptr<keys::Listener> listener;  // also sends keys; or, where none can be heard,
  std::unique_ptr<keys::KeySender> sender;   // this one does
  std::optional<delivery::CaretWatch> caret;
  delivery::GuardedPaste paste;

 private:
  Desk(const settings::SettingsStore& the_settings, std::unique_ptr<desktop::Clipboard> board,
       std::unique_ptr<delivery::TargetObserver> watch, std::unique_ptr<keys::Listener> hearing,
       std::unique_ptr<keys::KeySender> sending);
};

}  // namespace quillvox::program
