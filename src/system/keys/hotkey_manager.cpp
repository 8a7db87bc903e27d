#include "system/keys/hotkey_manager.h"

#include <string>

namespace quillvox::keys {
namespace {

std::string text(HotkeyId id) {
  return "HotkeyId(" + std::to_string(id) + ")";
}

// Plain left and right clicks belong to the applications, and so do keys without a name.
bool may_be_hotkey(const KeyEvent& event) {
  if (event.key == Key::MouseLeft || event.key == Key::MouseRight) return event.modifiers != 0;
  return event.key != Key::None || event.modifier != 0;
}

}  // namespace

HotkeyManager::HotkeyManager(Listener& listener) : listener_(listener) {
  if (!listener_.add(*this)) on_end();
}

HotkeyManager::~HotkeyManager() {
  listener_.remove(*this);
  for (auto& [id, hotkey] : hotkeys_) listener_.release(hotkey);
}

std::expected<HotkeyId, KeysError> HotkeyManager::register_hotkey(const Hotkey& hotkey) {
  HotkeyId id;
  {
    std::lock_guard lock(mutex_);
    for (auto& [holder, registered] : hotkeys_) {
      if (registered == hotkey) {
        return std::unexpected(KeysError{KeysError::Kind::HotkeyAlreadyRegistered,
                                         display_text(hotkey) + " (id: " + text(holder) + ")"});
      }
    }
    id = next_id_++;
    hotkeys_.emplace(id, hotkey);
  }
  if (auto grabbed = listener_.grab(hotkey); !grabbed) {
    std::lock_guard lock(mutex_);
    hotkeys_.erase(id);
    return std::unexpected(grabbed.error());
  }
  return id;
}

std::expected<void, KeysError> HotkeyManager::unregister_hotkey(HotkeyId id) {
  Hotkey hotkey;
  {
    std::lock_guard lock(mutex_);
    auto found = hotkeys_.find(id);
    if (found == hotkeys_.end()) {
      return std::unexpected(KeysError{KeysError::Kind::HotkeyNotFound, text(id)});
    }
    hotkey = found->second;
    hotkeys_.erase(found);
    pressed_.erase(id);
  }
  listener_.release(hotkey);
  return {};
}

bool HotkeyManager::on_key(const KeyEvent& event) {
  if (event.pressed && !may_be_hotkey(event)) return false;
  std::lock_guard lock(mutex_);
  bool keep = false;
  for (auto& [id, hotkey] : hotkeys_) {
    bool modifiers_match = matches(hotkey.modifiers, event.modifiers);
    if (event.pressed) {
      if (hotkey.key != event.key || !modifiers_match) continue;
      keep = true;
      if (pressed_.insert(id).second) events_.try_send({id, true});
    } else {
      bool ends = hotkey.key == Key::None ? !modifiers_match : hotkey.key == event.key;
      if (ends && pressed_.erase(id) > 0) events_.try_send({id, false});
    }
  }
  return keep;
}

// Their releases may never be seen, and without one the next press would not count.
void HotkeyManager::on_session_change(const PlaceSet&) {
  std::lock_guard lock(mutex_);
  for (auto id : pressed_) events_.try_send({id, false});
  pressed_.clear();
}

bool KeyListener::on_key(const KeyEvent& event) {
  if (may_be_hotkey(event)) events_.try_send(event);
  return false;
}

}  // namespace quillvox::keys
