/*
 * Brings together what pasting into other windows needs: the clipboard, an observer of windows and
 * a way to send keys. Desk::open gets them in that order and gives a reason if one can't be had,
 * but a failed listener only makes it fall back to a plain key sender. The constructor then ties
 * the paste to the sender there is, and finish ends the paste before the clipboard is handed over.
 */
#include "program/desk.h"

#include "base/log.h"
#include "dictation/delivery/clipboard_keeper.h"

namespace quillvox::program {

std::expected<std::unique_ptr<Desk>, std::string> Desk::open(
    desktop::SessionWatch& session, const settings::SettingsStore& settings) {
  auto clipboard = desktop::Clipboard::open();
  if (!clipboard) return std::unexpected("the clipboard can't be used");
  auto observer = delivery::TargetObserver::start(session.state());
  if (!observer) return std::unexpected("windows can't be observed");
  // Without keys a dictation can still be started from the window or by a second start.
  auto listener = keys::Listener::start(session.state());
  if (listener) {
    return std::unique_ptr<Desk>(new Desk(settings, std::move(*clipboard), std::move(*observer),
                                          std::move(*listener), nullptr));
  }
  base::log_diagnostic(base::LogLevel::Error, "no keys can be heard: " + listener.error().text());
  auto sender = keys::plain_key_sender();
  if (!sender) return std::unexpected("no keys can be sent");
  return std::unique_ptr<Desk>(
      new Desk(settings, std::move(*clipboard), std::move(*observer), nullptr, std::move(*sender)));
}

// Needs a listener or a sender, since `*sender` is used as soon as the listener is null. `caret`
// must stay declared before `paste`: it is filled while `paste` is being built, and stays empty
// without a listener.
Desk::Desk(const settings::SettingsStore& the_settings, std::unique_ptr<desktop::Clipboard> board,
           std::unique_ptr<delivery::TargetObserver> watch, std::unique_ptr<keys::Listener> hearing,
           std::unique_ptr<keys::KeySender> sending)
    : settings(the_settings),
      clipboard(std::move(board)),
      observer(std::move(watch)),
      listener(std::move(hearing)),
      sender(std::move(sending)),
      paste(*clipboard, listener ? static_cast<keys::KeySender&>(*listener) : *sender, *observer,
            listener ? &caret.emplace(*listener) : nullptr) {}

void Desk::finish() {
  paste.finish();
  (void)delivery::hand_over_clipboard(*clipboard);
}

}  // namespace quillvox::program
