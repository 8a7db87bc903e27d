// Where the user works: the windows that texts go into, and what stands in them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "dictation/delivery/caret_watch.h"
#include "dictation/delivery/guarded_paste.h"
#include "dictation/delivery/target_observer.h"
#include "store/settings/settings_store.h"
#include "system/desktop/clipboard.h"
#include "system/desktop/session_watch.h"
#include "system/keys/key_sender.h"
#include "system/keys/listener.h"
#include "system/portal/permissions.h"
#include "system/portal/typing.h"

namespace quillvox::delivery {

// Any thread but the main one may call it. UsersDesk is the one implementation, apart from tests.
class Desk {
 public:
  virtual ~Desk() = default;

  // The window in front now.
  virtual std::expected<TargetWindow, PasteFailure> window_in_front() = 0;
  // A text is meant for this window: whatever happens there from now on is noticed. `awaits_text`:
  // an earlier one will still go in, so the field may change.
  virtual std::shared_ptr<TargetWatch> observe(const TargetWindow& target, bool awaits_text) = 0;
  // Puts the text there, in the way that the settings ask for.
  virtual PasteResult paste(PasteRequest request) = 0;
  // What the user writes about there. Waits for the window's program, for two seconds at most.
  virtual std::vector<std::string> words_near(const TargetWatch& place) = 0;
  // What is selected there, as long as all is as it was. Waits as long.
  virtual std::optional<std::string> selection(const TargetWatch& place) = 0;
};

class UsersDesk final : public Desk {
 public:
  // The session and the settings must outlive it. The error is a text for the log.
  static std::expected<std::unique_ptr<UsersDesk>, std::string> open(
      desktop::SessionWatch& session, const settings::SettingsStore& settings,
      const std::filesystem::path& data);

  std::expected<TargetWindow, PasteFailure> window_in_front() override {
    return observer->window_in_front();
  }
  std::shared_ptr<TargetWatch> observe(const TargetWindow& target, bool awaits_text) override;
  PasteResult paste(PasteRequest request) override;
  std::vector<std::string> words_near(const TargetWatch& place) override;
  std::optional<std::string> selection(const TargetWatch& place) override;

  // The user wants back what they had copied, in place of a text that was not seen to arrive.
  std::optional<BackupReturn> return_clipboard() { return paste_.return_clipboard(); }

  // The end of the program: the clipboard passes on.
  void finish();

  const std::unique_ptr<desktop::Clipboard> clipboard;
  const std::unique_ptr<TargetObserver> observer;
  const std::unique_ptr<keys::Listener> listener;  // null: no keys can be heard
  // On Wayland, where there is no listener.
  const std::unique_ptr<portal::PermissionFile> permissions;
  const std::unique_ptr<portal::Typing> typing;

 private:
  // What sends keys: one of the three.
  struct Hands {
    std::unique_ptr<keys::Listener> listener = {};
    std::unique_ptr<keys::KeySender> sender = {};  // where no keys can be heard
    std::unique_ptr<portal::PermissionFile> permissions = {};
    std::unique_ptr<portal::Typing> typing = {};
  };
  static std::expected<Hands, std::string> find_hands(desktop::SessionWatch& session,
                                                      const std::filesystem::path& data);
  UsersDesk(const settings::SettingsStore& settings, std::unique_ptr<desktop::Clipboard> board,
            std::unique_ptr<TargetObserver> watching, Hands hands);
  keys::KeySender& sender() const;

  const settings::SettingsStore& settings_;
  const std::unique_ptr<keys::KeySender> sender_;
  std::optional<CaretWatch> caret_;
  GuardedPaste paste_;
};

}  // namespace quillvox::delivery
