/*
 * Brings together what a dictation needs of the user's desktop: the clipboard, the observer of
 * windows, a sender of keys and the GuardedPaste that uses all three. open fails as a whole if one
 * of them can't be had, so a UsersDesk has them all. Afterwards observe starts the watch that a
 * later paste, words_near or selection refers to, and finish comes last.
 */
#include "dictation/delivery/desk.h"

#include "base/log.h"
#include "dictation/delivery/caret_words.h"
#include "dictation/delivery/clipboard_keeper.h"
#include "system/desktop/compositor.h"

namespace quillvox::delivery {

std::expected<std::unique_ptr<UsersDesk>, std::string> UsersDesk::open(
    desktop::SessionWatch& session, const settings::SettingsStore& settings,
    const std::filesystem::path& data) {
  auto clipboard = desktop::Clipboard::open();
  if (!clipboard) return std::unexpected("the clipboard can't be used");
  auto observer = TargetObserver::start(session.state());
  if (!observer) return std::unexpected("windows can't be observed");
  auto hands = find_hands(session, data);
  if (!hands) return std::unexpected(hands.error());
  return std::unique_ptr<UsersDesk>(
      new UsersDesk(settings, std::move(*clipboard), std::move(*observer), std::move(*hands)));
}

std::expected<UsersDesk::Hands, std::string> UsersDesk::find_hands(
    desktop::SessionWatch& session, const std::filesystem::path& data) {
  if (desktop::is_wayland()) {
    auto permissions = std::make_unique<portal::PermissionFile>(data);
    auto typing = std::make_unique<portal::Typing>(
        permissions->get().typing, [file = permissions.get()](const std::string& permission) {
          // The callback keeps a plain pointer to the permission file. The file stays at its
          // address when its unique_ptr moves, and it is declared before `typing` in both structs,
          // so it is destroyed after it.
          file->update([&](portal::Permissions& now) { now.typing = permission; });
        });
    return Hands{.permissions = std::move(permissions), .typing = std::move(typing)};
  }
  // Without keys a dictation can still be started from the window or by a second start.
  auto listener = keys::Listener::start(session.state());
  if (listener) return Hands{.listener = std::move(*listener)};
  base::log_diagnostic(base::LogLevel::Error, "no keys can be heard: " + listener.error().text());
  auto sender = keys::plain_key_sender();
  if (!sender) return std::unexpected("no keys can be sent");
  return Hands{.sender = std::move(*sender)};
}

// The order of the members in the class matters here: paste_ comes last and refers to the
// clipboard, the observer, the sender and caret_. caret_ starts out empty and is filled within the
// initializer of paste_, only if there is a listener.
UsersDesk::UsersDesk(const settings::SettingsStore& settings,
                     std::unique_ptr<desktop::Clipboard> board,
                     std::unique_ptr<TargetObserver> watching, Hands hands)
    : clipboard(std::move(board)),
      observer(std::move(watching)),
      listener(std::move(hands.listener)),
      permissions(std::move(hands.permissions)),
      typing(std::move(hands.typing)),
      settings_(settings),
      sender_(std::move(hands.sender)),
      paste_(*clipboard, sender(), *observer, listener ? &caret_.emplace(*listener) : nullptr) {}

keys::KeySender& UsersDesk::sender() const {
  if (listener) return *listener;
  if (typing) return *typing;
  // find_hands gives exactly one of the three, so without the other two this one is set.
  return *sender_;
}

std::shared_ptr<TargetWatch> UsersDesk::observe(const TargetWindow& target, bool awaits_text) {
  auto watch = observer->observe(target, awaits_text ? Watching::Place : Watching::Text);
  // Also starts the early copy of the clipboard for this watch.
  paste_.expect(watch);
  return watch;
}

PasteResult UsersDesk::paste(PasteRequest request) {
  // Read anew for each paste, so changed settings count at once and options set by the caller are
  // replaced.
  request.options = PasteOptions::from(*settings_.get_settings());
  return paste_.paste(request);
}

std::vector<std::string> UsersDesk::words_near(const TargetWatch& place) {
  auto* fields = observer->accessibility();
  return fields ? read_words_near_caret(*fields, place) : std::vector<std::string>();
}

std::optional<std::string> UsersDesk::selection(const TargetWatch& place) {
  auto* fields = observer->accessibility();
  return fields ? read_selection(*fields, place) : std::nullopt;
}

void UsersDesk::finish() {
  // After this a paste is refused, so none can change the clipboard while it is handed over.
  paste_.finish();
  (void)hand_over_clipboard(*clipboard);
}

}  // namespace quillvox::delivery
