/*
 * Reads raw key and button events over one X connection, holds passive grabs over another, and
 * passes what it hears to the sinks. In each round the thread looks at the session, reports the
 * raw events, answers the grabs and ticks the sinks, then sleeps in poll until a socket, the
 * eventfd or the nearest deadline wakes it. Raw events pass through the queue collected_, so that
 * whoever holds the mutex can empty XCB's queue without losing any. Other threads that talk to the
 * server wake the listener afterwards, since XCB may have read events that poll can't see.
 */
#include "system/keys/listener.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <xcb/xinput.h>
#include <xkbcommon/xkbcommon-x11.h>

#include <algorithm>
#include <chrono>
#include <string_view>
#include <tuple>

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::keys {
namespace {

KeysError platform_error(std::string_view what) {
  return {KeysError::Kind::Platform, "keyboard hook: " + std::string(what)};
}

// X stamps events with the lower half of the monotonic clock.
std::pair<std::uint64_t, bool> full_time(std::uint32_t time, std::uint64_t now) {
  // The unsigned difference stays right when the lower half wraps: with a clock of 4294967301,
  // whose lower half is 5, a stamp of 4294967291 gives an age of 10.
  auto age = static_cast<std::uint32_t>(now) - time;
  // A stamp ahead of the clock, or one from before the clock began, can't be placed, and the time
  // is marked as not valid.
  if (static_cast<std::int32_t>(age) < 0) return {now, false};
  if (age > now) return {0, false};
  return {now - age, true};
}

}  // namespace

std::uint64_t monotonic_ms() {
  using namespace std::chrono;
  return static_cast<std::uint64_t>(
      duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

std::expected<std::unique_ptr<Listener>, KeysError> Listener::start(
    base::Watch<desktop::SessionState>& session) {
  auto x = desktop::X11Connection::open();
  auto grabbing = desktop::X11Connection::open();
  if (!x || !grabbing) return std::unexpected(platform_error("no X server"));
  std::unique_ptr<Listener> listener(new Listener(std::move(*x), std::move(*grabbing), session));
  if (auto ready = listener->prepare(); !ready) return std::unexpected(ready.error());
  // The callback does no more than wake the thread, which then compares revisions itself. It holds
  // a bare pointer, so the destructor drops the subscription before anything else.
  listener->session_changes_ =
      session.subscribe([self = listener.get()](auto&, auto) { self->wake(); });
  // Started last: prepare() fills the members without the mutex, as no other thread knows of them
  // yet.
  listener->thread_ = base::start_thread(
      "keys", [self = listener.get()](const std::stop_token& stop) { self->run(stop); });
  return listener;
}

Listener::Listener(desktop::X11Connection x, desktop::X11Connection grabbing,
                   base::Watch<desktop::SessionState>& session)
    : x_(std::move(x)),
      grabbing_(std::move(grabbing)),
      wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      session_(session) {}

Listener::~Listener() {
  session_changes_ = {};
  // The stop must be requested before the wake. The other way round, the thread could use up the
  // wake, see no stop and sleep on in poll, and the join would wait with it.
  thread_.request_stop();
  wake();
  if (thread_.joinable()) thread_.join();
}

std::expected<void, KeysError> Listener::prepare() {
  // From version 2.2 on, raw events come even while another program has grabbed the key.
  auto version = x_.reply(xcb_input_xi_query_version_reply, xcb_input_xi_query_version(x_, 2, 2));
  if (!version || (*version)->major_version < 2 || (*version)->minor_version < 2) {
    return std::unexpected(platform_error("the X server has no XInput 2.2"));
  }

  auto devices = x_.reply(xcb_input_xi_query_device_reply,
                          xcb_input_xi_query_device(x_, XCB_INPUT_DEVICE_ALL));
  if (!devices) return std::unexpected(platform_error("no input devices"));
  for (auto device = xcb_input_xi_query_device_infos_iterator(devices->get()); device.rem > 0;
       xcb_input_xi_device_info_next(&device)) {
    std::string_view name(xcb_input_xi_device_info_name(device.data), device.data->name_len);
    if (name.starts_with("xwayland-")) {
      return std::unexpected(
          platform_error("on Wayland a program sees only what is typed into its own windows"));
    }
    // Strokes sent through the XTEST extension name such a device as their source, and collect()
    // knows them by it.
    if (name.ends_with("XTEST keyboard")) own_devices_.push_back(device.data->deviceid);
  }

  // The extension has to be set up on this connection before the keymap can be read over it.
  auto keymap = xkb_x11_setup_xkb_extension(
                    x_, XKB_X11_MIN_MAJOR_XKB_VERSION, XKB_X11_MIN_MINOR_XKB_VERSION,
                    XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr, nullptr, nullptr, nullptr)
                    ? Keymap::read(x_)
                    : std::nullopt;
  if (!keymap) return std::unexpected(platform_error("the X server doesn't tell its layout"));
  keymap_ = *keymap;

  // The request wants the mask right behind its header; the 1 is its length in words of 32 bits.
  // Masters are enough: with their slave devices selected too, a press would come more than once.
  struct {
    xcb_input_event_mask_t header{XCB_INPUT_DEVICE_ALL_MASTER, 1};
    std::uint32_t events =
        XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE |
        XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_RELEASE;
  } selection;
  // Comes before keys_down() below, so that a key that moves in between is still reported.
  if (!x_.check(xcb_input_xi_select_events_checked(x_, x_.root(), 1, &selection.header))) {
    return std::unexpected(platform_error("the X server doesn't report keys"));
  }

  auto session = session_.get();
  session_seen_ = session.revision;
  locked_ = session.value.locked;
  down_ = keys_down();
  // A modifier that was down before the start must show in the first events as well.
  for (Place place = 0; place < 256 - kFirstKeyCode; ++place) {
    if (down_[place]) modifiers_ |= keymap_.modifier(place);
  }
  return {};
}

// Any thread may call it, with or without the mutex. The write can fail when the counter is full,
// and then the thread is due to wake anyway.
void Listener::wake() {
  std::uint64_t one = 1;
  [[maybe_unused]] auto written = write(wake_.get(), &one, sizeof one);
}

void Listener::run(const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    std::optional<std::uint64_t> deadline;
    {
      // Held for the whole round but not during poll, so that other threads get their turn while
      // this one sleeps.
      std::lock_guard lock(mutex_);
      serve();
      if (x_.lost() || grabbing_.lost()) break;
      auto now = monotonic_ms();
      for (auto* sink : sinks_) {
        auto wanted = sink->tick(now);
        if (wanted && (!deadline || *wanted < *deadline)) deadline = wanted;
      }
      // Events may have come with an answer of the server; the socket wouldn't tell of them.
      collect();
      if (!collected_.empty()) deadline = now;
    }
    pollfd sources[] = {{x_.descriptor(), POLLIN, 0},
                        {grabbing_.descriptor(), POLLIN, 0},
                        {wake_.get(), POLLIN, 0}};
    auto now = monotonic_ms();
    // Without a deadline it sleeps until something arrives. A deadline in the past gives 0, as the
    // unsigned subtraction would wrap; 1050 at 1000 gives 50.
    int wait = !deadline ? -1 : *deadline <= now ? 0 : static_cast<int>(*deadline - now);
    poll(sources, std::size(sources), wait);
    // Several wakes add up to one read. The descriptor doesn't block, so the read returns at once
    // when poll ended for another reason.
    std::uint64_t count;
    [[maybe_unused]] auto read_bytes = read(wake_.get(), &count, sizeof count);
  }

  std::lock_guard lock(mutex_);
  // Set under the mutex, before the sinks are told: add() refuses from here on, as nobody would
  // call a new sink. The sinks hear of the end after an ordinary stop too.
  ended_ = true;
  if (!stop.stop_requested()) {
    base::log_diagnostic(base::LogLevel::Warn, "The keyboard listener has lost the X server");
  }
  for (auto* sink : sinks_) sink->on_end();
}

// Takes everything that has arrived. XCB may have read it together with an answer, also on another
// thread, so a look at the socket wouldn't do.
void Listener::serve() {
  // The session comes first, so that events from before a lock or unlock are thrown away and not
  // reported. The grabs come last, as their answers rest on what the sinks said to the raw events.
  look_at_session();
  collect();
  report_collected();
  serve_grabs();
}

void Listener::collect(const keys::SentStrokes& own) {
  // Our strokes are expected in the order they were sent. An event is one of them if key,
  // direction, request number and source device all fit the next stroke awaited; with none
  // awaited, every event counts as foreign.
  auto awaited = own.strokes.begin();
  // Other programs may send keys between ours.
  const auto is_ours = [&](const xcb_input_raw_key_press_event_t& raw) {
    return awaited != own.strokes.end() && raw.detail == awaited->key &&
           (raw.event_type == XCB_INPUT_RAW_KEY_PRESS) == awaited->down &&
           raw.full_sequence - own.first_request <= own.last_request - own.first_request &&
           std::ranges::count(own_devices_, raw.sourceid) > 0;
  };
  while (desktop::X11Owned<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
    // The server sends MappingNotify to every client, so it turns up here too. It is dropped, as
    // serve_grabs() deals with the one on the other connection.
    if (desktop::event_type(*event) != XCB_GE_GENERIC) continue;
    // Raw button events have the same fields at the same offsets, so the type for keys serves for
    // both.
    auto& raw = desktop::event_as<xcb_input_raw_key_press_event_t>(*event);
    if (is_ours(raw)) {
      ++awaited;
    } else {
      collected_.push_back({raw.event_type, raw.detail, raw.time});
    }
  }
}

void Listener::report_collected() {
  while (!collected_.empty()) {
    auto raw = collected_.front();
    collected_.pop_front();
    bool mouse = raw.type == XCB_INPUT_RAW_BUTTON_PRESS || raw.type == XCB_INPUT_RAW_BUTTON_RELEASE;
    KeyEvent event;
    event.pressed = raw.type == XCB_INPUT_RAW_KEY_PRESS || raw.type == XCB_INPUT_RAW_BUTTON_PRESS;
    std::tie(event.time, event.time_valid) = full_time(raw.time, monotonic_ms());
    if (mouse) {
      event.key = mouse_button(raw.detail);
      // Buttons lie behind the keys in the same sets, so that down_ and kept_ hold both. A key's
      // place is its code less 8: 38 becomes 30.
      event.place = static_cast<Place>(kMousePlaces + raw.detail);
      if (event.key == Key::None && !is_wheel(event.place)) continue;
    } else {
      event.place = static_cast<Place>(raw.detail - kFirstKeyCode);
      event.key = keymap_.key(event.place);
      event.modifier = keymap_.modifier(event.place);
    }
    // Some senders release a key twice.
    if (!event.pressed && !down_[event.place]) continue;
    down_[event.place] = event.pressed;
    // down_ is kept up to date even while the session is locked, but the sinks hear nothing.
    // Clearing kept_ makes serve_grabs() hand a grabbed key on, instead of using the answer to an
    // earlier press.
    if (!locked_) {
      report(event);
    } else if (event.pressed) {
      kept_[event.place] = false;
    }
  }
}

void Listener::report(KeyEvent event) {
  if (event.pressed) {
    modifiers_ |= event.modifier;
  } else {
    modifiers_ &= ~event.modifier;
  }
  // Taken after the update: the press of Ctrl already carries Ctrl, its release no longer does.
  event.modifiers = modifiers_;
  bool keep = false;
  // No short cut with ||, as each sink must hear the event even if an earlier one has already
  // asked to keep it.
  for (auto* sink : sinks_) keep |= sink->on_key(event);
  // A release leaves the answer alone, so that serve_grabs() treats it like the press before it.
  if (event.pressed) kept_[event.place] = keep;
}

// The keyboard stands still from the press of a grabbed key until the answer given here. Keys that
// follow while it is held come here as well, and go on to the application.
void Listener::serve_grabs() {
  while (desktop::X11Owned<xcb_generic_event_t> event{xcb_poll_for_event(grabbing_)}) {
    auto type = desktop::event_type(*event);
    if (type == XCB_MAPPING_NOTIFY) look_at_keymap();
    if (type < XCB_KEY_PRESS || type > XCB_BUTTON_RELEASE) continue;

    // The same press as a raw event is on its way at least, and tells whether to keep it.
    x_.synchronize();
    collect();
    report_collected();
    auto& key = desktop::event_as<xcb_key_press_event_t>(*event);
    bool button = type == XCB_BUTTON_PRESS || type == XCB_BUTTON_RELEASE;
    bool keep = kept_[button ? kMousePlaces + key.detail : key.detail - kFirstKeyCode];
    // The sync answer lets the keyboard run until its next key event, which comes here again and
    // needs its own answer. Replay ends the grab and gives the event to the application.
    auto answer = button ? (keep ? XCB_ALLOW_ASYNC_POINTER : XCB_ALLOW_REPLAY_POINTER)
                         : (keep ? XCB_ALLOW_SYNC_KEYBOARD : XCB_ALLOW_REPLAY_KEYBOARD);
    xcb_allow_events(grabbing_, static_cast<std::uint8_t>(answer), key.time);
    // Left in XCB's buffer, the answer would keep the keyboard frozen while the thread sleeps.
    xcb_flush(grabbing_);
  }
}

void Listener::look_at_session() {
  auto session = session_.get();
  if (session.revision == session_seen_) return;
  session_seen_ = session.revision;
  locked_ = session.value.locked;
  collect();
  collected_.clear();  // from before the change
  down_ = keys_down();
  // The sinks get the new state before the releases below, which go out even if the session has
  // just been locked.
  for (auto* sink : sinks_) sink->on_session_change(down_);

  // Modifiers that went up unseen.
  Modifiers held = 0;
  for (Place place = 0; place < 256 - kFirstKeyCode; ++place) {
    if (down_[place]) held |= keymap_.modifier(place);
  }
  for (auto modifier :
       {CmdLeft, CmdRight, ShiftLeft, ShiftRight, CtrlLeft, CtrlRight, OptLeft, OptRight}) {
    // If Ctrl and Shift were held before and just Shift is now, this reports Ctrl alone. Modifiers
    // that went down unseen are taken over afterwards without a report.
    if (modifiers_ & ~held & modifier) report({.modifier = modifier, .time = monotonic_ms()});
  }
  modifiers_ = held;
}

void Listener::look_at_keymap() {
  // The server also tells when only the device changed, as when a program sends a key.
  auto keymap = Keymap::read(x_);
  if (!keymap || *keymap == keymap_) return;
  keymap_ = *keymap;
  // The old grabs name key codes and states of the old layout. All of those for keys go, and
  // grabbed_ tells what to set again; a hotkey that is refused now stays in the list for the next
  // change.
  xcb_ungrab_key(grabbing_, XCB_GRAB_ANY, grabbing_.root(), XCB_MOD_MASK_ANY);
  for (auto& hotkey : grabbed_) {
    if (auto done = set_grabs(hotkey); !done) {
      base::log_diagnostic(base::LogLevel::Warn,
                           "With the new keyboard layout: " + done.error().text());
    }
  }
}

std::size_t Listener::send(std::span<const keys::KeyStroke> strokes) {
  std::lock_guard lock(mutex_);
  // While a grabbed key is held, what we send would come to us and not to the application, and a
  // keyboard that stands still would report our keys only after this.
  grabbing_.synchronize();
  serve_grabs();
  xcb_ungrab_keyboard(grabbing_, XCB_CURRENT_TIME);
  grabbing_.synchronize();

  auto sent = send_strokes(x_, strokes);
  // Once the server has answered, the raw events of our strokes are here. They must be sorted out
  // before the mutex is free, or the next collect() would take them for the user's keys.
  x_.synchronize();
  collect(sent);
  // Keys of the user that came in between now wait in collected_, where poll doesn't see them.
  wake();
  return sent.count;
}

void Listener::release_left_keys() {
  std::lock_guard lock(mutex_);
  for (const auto device : own_devices_) {
    keys::release_sent_keys(x_, static_cast<std::uint8_t>(device));
  }
  wake();
}

std::expected<void, KeysError> Listener::add(InputSink& sink) {
  std::lock_guard lock(mutex_);
  if (ended_) return std::unexpected(KeysError{KeysError::Kind::EventLoopNotRunning, {}});
  // Called before the sink joins the list and under the mutex, so no key can reach it earlier. The
  // wake then brings its first tick.
  sink.on_start(down_);
  sinks_.push_back(&sink);
  wake();
  return {};
}

void Listener::remove(InputSink& sink) {
  // The sinks are called with this mutex held, so having it means that no call is still running.
  std::lock_guard lock(mutex_);
  std::erase(sinks_, &sink);
}

std::expected<void, KeysError> Listener::grab(const Hotkey& hotkey) {
  std::lock_guard lock(mutex_);
  auto done = set_grabs(hotkey);
  // Listed only on success: if a refused hotkey were in grabbed_, drop_grabs() would take its
  // grabs for needed and leave them standing.
  if (done) {
    grabbed_.push_back(hotkey);
  } else {
    drop_grabs(hotkey);  // those that weren't refused
  }
  wake();
  return done;
}

std::expected<void, KeysError> Listener::set_grabs(const Hotkey& hotkey) {
  std::vector<xcb_void_cookie_t> requests;
  for (auto& grab : keymap_.grabs(hotkey)) {
    // Only the device that was grabbed stands still, the pointer for a button and the keyboard for
    // a key, until serve_grabs() answers.
    requests.push_back(
        grab.button
            ? xcb_grab_button_checked(grabbing_, false, grabbing_.root(),
                                      XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE,
                                      XCB_GRAB_MODE_SYNC, XCB_GRAB_MODE_ASYNC, XCB_NONE, XCB_NONE,
                                      grab.code, grab.modifiers)
            : xcb_grab_key_checked(grabbing_, false, grabbing_.root(), grab.modifiers, grab.code,
                                   XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_SYNC));
  }
  bool refused = false;
  // All requests are sent before the first is checked, which saves waiting for the server once per
  // grab. Each is checked, even after a refusal.
  for (auto request : requests) refused |= !grabbing_.check(request);
  if (!refused) return {};
  return std::unexpected(KeysError{KeysError::Kind::HotkeyAlreadyRegistered, display_text(hotkey)});
}

void Listener::release(const Hotkey& hotkey) {
  std::lock_guard lock(mutex_);
  // Removes one entry, and before drop_grabs() looks at the list. If the same hotkey was grabbed
  // twice, the other entry keeps the grabs alive.
  auto found = std::ranges::find(grabbed_, hotkey);
  if (found != grabbed_.end()) grabbed_.erase(found);
  drop_grabs(hotkey);
  wake();  // XCB may have read a key meanwhile, and the keyboard stands still until it is answered
}

void Listener::drop_grabs(const Hotkey& hotkey) {
  std::set<Grab> still_needed;
  // Different hotkeys can share a grab: left Ctrl and right Ctrl with the same key both need the
  // state 4.
  for (auto& other : grabbed_) still_needed.merge(keymap_.grabs(other));
  for (auto& grab : keymap_.grabs(hotkey)) {
    if (still_needed.contains(grab)) continue;
    if (grab.button) {
      xcb_ungrab_button(grabbing_, grab.code, grabbing_.root(), grab.modifiers);
    } else {
      xcb_ungrab_key(grabbing_, grab.code, grabbing_.root(), grab.modifiers);
    }
  }
  xcb_flush(grabbing_);
}

PlaceSet Listener::keys_down() {
  PlaceSet down;
  if (auto keys = x_.reply(xcb_query_keymap_reply, xcb_query_keymap(x_))) {
    for (int code = kFirstKeyCode; code < 256; ++code) {
      // The server sends one bit for each key code: 38 is bit 6 of byte 4, and goes to place 30.
      down[code - kFirstKeyCode] = (*keys)->keys[code / 8] >> code % 8 & 1;
    }
  }
  if (auto pointer = x_.reply(xcb_query_pointer_reply, xcb_query_pointer(x_, x_.root()))) {
    // The server's mask has no bits for the side buttons, so these count as up here.
    for (int button = 1; button <= 3; ++button) {
      down[kMousePlaces + button] = ((*pointer)->mask & XCB_BUTTON_MASK_1 << (button - 1)) != 0;
    }
  }
  return down;
}

ForegroundSnapshot Listener::foreground() {
  ForegroundSnapshot result;
  result.time = monotonic_ms();
  result.window = desktop::active_window(x_);
  // The window is asked for twice, as it takes several requests to find it. If both answers agree,
  // the focus is taken as settled; the time is from before the first.
  result.focus_known = result.window.focus_in_active && result.window.owner.process != 0 &&
                       result.window == desktop::active_window(x_);
  return result;
}

xcb_window_t Listener::active_window() {
  return desktop::active_window(x_).active;
}

}  // namespace quillvox::keys
