// The desktop that the user works on.
#pragma once

#include "delivery/caret_watch.h"
#include "delivery/guarded_paste.h"
#include "delivery/target_observer.h"
#include "keys/listener.h"
#include "platform/clipboard.h"
#include "platform/key_sender.h"
#include "platform/session_watch.h"
#include "settings/settings_store.h"

namespace quillvox::shell {

// The desktop that texts are pasted into.
struct Desk {
  static std::expected<std::unique_ptr<Desk>, std::string> open(
      platform::SessionWatch& session, const settings::SettingsStore& settings);

  std::shared_ptr<delivery::OrdinaryObservation> observe(const delivery::TargetWindow& target) {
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

  std::unique_ptr<platform::Clipboard> clipboard;
  std::unique_ptr<delivery::TargetObserver> observer;
  std::unique_ptr<keys::Listener> listener;     // also sends keys; or, where none can be heard,
  std::unique_ptr<platform::KeySender> sender;  // this one does
  std::optional<delivery::CaretWatch> caret;
  delivery::GuardedPaste paste;

 private:
  Desk(const settings::SettingsStore& the_settings, std::unique_ptr<platform::Clipboard> board,
       std::unique_ptr<delivery::TargetObserver> watch, std::unique_ptr<keys::Listener> hearing,
       std::unique_ptr<platform::KeySender> sending);
};

}  // namespace quillvox::shell
