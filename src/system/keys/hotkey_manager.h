// Hotkeys of the whole desktop, other than the dictation key.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "base/channel.h"
#include "system/keys/listener.h"

namespace quillvox::keys {

struct HotkeyEvent {
  HotkeyId id;
  bool pressed;

  bool operator==(const HotkeyEvent&) const = default;
};

// Keeps the registered hotkeys from the applications and reports them. Any thread may call it; the
// listener must outlive it.
class HotkeyManager final : private InputSink {
 public:
  explicit HotkeyManager(Listener& listener);
  ~HotkeyManager() override;

  // Refused when it is registered already, here or by another program.
  std::expected<HotkeyId, KeysError> register_hotkey(const Hotkey& hotkey);
  std::expected<void, KeysError> unregister_hotkey(HotkeyId id);

  // Nothing when none came within that time.
  std::optional<HotkeyEvent> receive(std::chrono::nanoseconds timeout = {}) {
    return events_.receive(timeout);
  }
  // No more events come: the listener has ended, or somebody wanted their reader to.
  bool is_closed() const { return events_.is_closed(); }
  void close() { events_.close(); }

 private:
  bool on_key(const KeyEvent& event) override;
  void on_session_change(const PlaceSet& down) override;
  void on_end() override { events_.close(); }

  Listener& listener_;
  base::Channel<HotkeyEvent> events_;
  std::mutex mutex_;  // taken inside the listener's; never held while calling the listener
  std::map<HotkeyId, Hotkey> hotkeys_;
  std::set<HotkeyId> pressed_;
  HotkeyId next_id_ = 0;
};

// Everything that is pressed, for showing and recording hotkeys. Takes nothing from the
// applications. The listener must outlive it.
class KeyListener final : private InputSink {
 public:
  explicit KeyListener(Listener& listener) : listener_(listener) {
    if (!listener_.add(*this)) on_end();
  }
  ~KeyListener() override { listener_.remove(*this); }

  std::optional<KeyEvent> receive(std::chrono::nanoseconds timeout = {}) {
    return events_.receive(timeout);
  }

 private:
  bool on_key(const KeyEvent& event) override;
  void on_session_change(const PlaceSet&) override {}
  void on_end() override { events_.close(); }

  Listener& listener_;
  base::Channel<KeyEvent> events_;
};

}  // namespace quillvox::keys
