/*
 * Keeps the chosen button in the settings as an index into kNames and sets it on the gate of the
 * current dictation key. choose() stores a new one, and capture() waits for the user to press one.
 * The mutex guards the key and the list of waiting captures, but isn't held during the wait, so
 * that a cancel can get through.
 */
#include "dictation/shortcut/mouse_button.h"

#include <algorithm>

#include "system/desktop/active_window.h"

namespace quillvox::shortcut {
namespace {

// As the settings number them, and keys::MouseButton.
constexpr std::string_view kNames[] = {"middle", "back", "forward"};

}  // namespace

void MouseButton::stand_in_for(std::shared_ptr<keys::PhysicalGate> key) {
  std::lock_guard lock(mutex_);
  key_ = std::move(key);
  use();
}

// The callers hold mutex_. A number that kNames doesn't have sets no button, though name() still
// shows it: 7 becomes "x7".
void MouseButton::use() {
  if (!key_) return;
  const auto number = settings_.get_settings()->dictation_mouse;
  const bool is_known = number && *number < std::size(kNames);
  key_->mouse().set_button(is_known ? std::optional(keys::MouseButton(*number)) : std::nullopt);
}

MouseButton::Name MouseButton::name() const {
  const auto number = settings_.get_settings()->dictation_mouse;
  if (!number) return std::nullopt;
  if (*number < std::size(kNames)) return std::string(kNames[*number]);
  return "x" + std::to_string(*number);
}

std::expected<MouseButton::Name, std::string> MouseButton::choose(const Name& name) {
  // Refuses at once instead of waiting while another key is changed. This lock is taken before
  // mutex_.
  const std::unique_lock change(change_, std::try_to_lock);
  if (!change) return std::unexpected("mouse_busy");
  std::lock_guard lock(mutex_);
  if (!key_ || key_->is_closed()) return std::unexpected("mouse_unavailable");
  std::optional<std::uint16_t> number;
  if (name) {
    const auto* known = std::ranges::find(kNames, *name);
    if (known == std::end(kNames)) return std::unexpected("mouse_not_captured");
    // The position is the number that is stored: "back" gives 1.
    number = static_cast<std::uint16_t>(known - kNames);
  }
  if (!settings_.update([&](settings::AppSettings& now) { now.dictation_mouse = number; })) {
    return std::unexpected("mouse_storage");
  }
  // Only after the update, since use() reads the number back from the settings.
  use();
  return name;
}

std::expected<std::string, std::string> MouseButton::capture(std::uint32_t session) {
  const auto unavailable = std::unexpected("mouse_unavailable");
  auto x = desktop::X11Connection::open();
  if (!x) return unavailable;
  std::shared_ptr<keys::PhysicalGate> key;
  base::OperationBudget budget;
  {
    std::lock_guard lock(mutex_);
    if (session == cancelled_ || !key_ || !page_is_in_front_()) return unavailable;
    // A number that is already waiting is refused, so each entry belongs to one call.
    if (!captures_.emplace(session, budget).second) return unavailable;
    // Its own pointer keeps the gate alive if stand_in_for() replaces the key during the wait.
    key = key_;
  }
  const auto button = key->mouse().capture(desktop::active_window(*x).active, budget);
  std::lock_guard lock(mutex_);
  captures_.erase(session);
  if (!button) return unavailable;
  return std::string(kNames[static_cast<std::size_t>(*button)]);
}

void MouseButton::cancel_capture(std::uint32_t session) {
  std::lock_guard lock(mutex_);
  const auto running = captures_.find(session);
  if (running == captures_.end()) {
    // The cancel may overtake its capture; capture() then finds the number here and doesn't begin.
    cancelled_ = session;
  } else {
    running->second.stop();
  }
}

void MouseButton::cancel_captures() {
  std::lock_guard lock(mutex_);
  for (const auto& [session, budget] : captures_) budget.stop();
}

}  // namespace quillvox::shortcut
