#include "dictation/shortcut/taken_keys.h"

#include "base/thread.h"

namespace quillvox::shortcut {

using namespace std::chrono_literals;

TakenKeys::TakenKeys(keys::Listener& listener)
    : hotkeys_(listener),
      thread_(base::start_thread("hotkeys", [this](std::stop_token) { serve(); })) {}

std::expected<TakenKeys::Key, RegistrationState> TakenKeys::take(const keys::Hotkey& chord,
                                                                 std::function<void()> action) {
  const auto id = hotkeys_.register_hotkey(chord);
  if (!id) {
    return std::unexpected(id.error().kind == keys::KeysError::Kind::HotkeyAlreadyRegistered
                               ? RegistrationState::Conflict
                               : RegistrationState::Unavailable);
  }
  std::lock_guard lock(mutex_);
  actions_[*id] = std::move(action);
  return Key(*this, *id);
}

void TakenKeys::let_go(keys::HotkeyId id) {
  (void)hotkeys_.unregister_hotkey(id);
  std::lock_guard lock(mutex_);
  actions_.erase(id);
}

void TakenKeys::serve() {
  while (!hotkeys_.is_closed()) {
    const auto event = hotkeys_.receive(1h);
    if (!event || !event->pressed) continue;
    std::function<void()> action;
    {
      std::lock_guard lock(mutex_);
      if (const auto found = actions_.find(event->id); found != actions_.end()) {
        action = found->second;
      }
    }
    if (action) action();
  }
}

}  // namespace quillvox::shortcut
