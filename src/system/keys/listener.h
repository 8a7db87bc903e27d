// The one place where the program hears the keyboard and the mouse.
#pragma once

#include <cstdint>
#include <deque>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "base/files.h"
#include "system/desktop/session_watch.h"
#include "system/keys/gate.h"
#include "system/keys/hotkey.h"
#include "system/keys/key_event.h"
#include "system/keys/key_sender.h"
#include "system/keys/keymap.h"

namespace quillvox::keys {

// Somebody who hears all keys. Called by the listener alone, one call at a time, and must answer
// quickly: a grabbed key waits for it, and with it the user's whole keyboard. It must not call the
// members of the listener that are for other threads.
class InputSink {
 public:
  virtual ~InputSink() = default;

  // Comes first, on the thread that adds the sink. `down` are the keys that are held already.
  virtual void on_start(const PlaceSet& /*down*/) {}

  // Whether to keep it from the application in front. That works for grabbed keys and buttons only.
  virtual bool on_key(const KeyEvent& event) = 0;

  // The machine slept, or the session was locked, unlocked or switched: keys may have gone up and
  // down unseen.
  virtual void on_session_change(const PlaceSet& down) = 0;

  // Called after all that has happened until `now`. Answers when it must be called again, in
  // monotonic milliseconds, even if nothing happens.
  virtual std::optional<std::uint64_t> tick(std::uint64_t /*now*/) { return {}; }

  virtual void on_end() {}  // the X server is gone; nothing will follow
};

// Listens on a thread of its own, without taking any key away from the applications, except for
// those that are grabbed. Keys that the program itself sends must go through it: it leaves them out
// of what it reports. While the session is locked it reports nothing.
//
// One for the whole program, which outlives its sinks.
class Listener final : public keys::KeySender {
 public:
  // `session` must outlive the listener.
  static std::expected<std::unique_ptr<Listener>, KeysError> start(
      base::Watch<desktop::SessionState>& session);
  ~Listener() override;

  // For all threads but the listener's own.
  std::size_t send(std::span<const keys::KeyStroke> strokes) override;
  // An earlier start was killed while it sent keys: those that it left down would stay so for all.
  void release_left_keys();
  std::expected<void, KeysError> add(InputSink& sink);
  void remove(InputSink& sink);  // afterwards it is neither running nor called again
  // Lets on_key decide whether the applications see this hotkey.
  std::expected<void, KeysError> grab(const Hotkey& hotkey);
  void release(const Hotkey& hotkey);  // one that was grabbed

  // For sinks, from within their calls.
  PlaceSet keys_down();
  ForegroundSnapshot foreground();
  xcb_window_t active_window();

 private:
  struct RawEvent {  // as the X server numbers them
    std::uint16_t type;
    std::uint32_t detail, time;
  };

  Listener(desktop::X11Connection x, desktop::X11Connection grabbing,
           base::Watch<desktop::SessionState>& session);
  std::expected<void, KeysError> prepare();
  void run(const std::stop_token& stop);
  void wake();

  void collect(const keys::SentStrokes& own = {});  // `own` are left out
  void serve();
  void serve_grabs();
  void report_collected();
  void report(KeyEvent event);
  void look_at_session();
  void look_at_keymap();
  std::expected<void, KeysError> set_grabs(const Hotkey& hotkey);
  void drop_grabs(const Hotkey& hotkey);  // except those that other hotkeys need

  std::mutex mutex_;  // guards all that follows; XCB's own locks are inside it
  desktop::X11Connection x_;
  // Who holds a grab gets no raw events of that key: so there are two connections.
  desktop::X11Connection grabbing_;
  base::FileDescriptor wake_;
  base::Watch<desktop::SessionState>& session_;
  std::uint64_t session_seen_ = 0;
  bool locked_ = false;
  bool ended_ = false;

  Keymap keymap_;
  std::vector<Hotkey> grabbed_;
  std::vector<InputSink*> sinks_;
  std::vector<std::uint16_t> own_devices_;  // those that keys sent by programs come from

  std::deque<RawEvent> collected_;
  PlaceSet down_;
  PlaceSet kept_;  // keys whose last press the applications must not see
  Modifiers modifiers_ = 0;

  base::Subscription session_changes_;
  std::jthread thread_;
};

// Milliseconds on the clock that X servers stamp their events with.
std::uint64_t monotonic_ms();

}  // namespace quillvox::keys
