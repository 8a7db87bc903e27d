// The listener on a real X server. Keys that the user types come from xdotool.
#include "system/keys/listener.h"

#include <gtest/gtest.h>

// Undone right after the header, so that the C++ headers below get their keyword back.
#define explicit explicit_  // a C header that uses the word as a name
#include <xcb/xkb.h>
#undef explicit

#include <cstdlib>

#include "system/keys/hotkey_manager.h"
#include "system/keys/keyboard_layout.h"
#include "system/keys/physical_registration.h"
#include "target_window.h"

namespace quillvox::keys {
namespace {

using namespace std::chrono_literals;
using desktop::SessionState;

// Returns when xdotool has exited, so its actions have been sent by then. A failed ASSERT leaves
// only this function; the calling test goes on.
void type(const std::string& actions) {
  ASSERT_EQ(std::system(("xdotool " + actions).c_str()), 0) << actions;
}

constexpr Hotkey kDictationKey{CtrlLeft, Key::None};
// X key codes are the kernel's codes plus 8: the left Ctrl key is 29 there and 37 here, Escape is
// 1 and 9.
constexpr std::uint8_t kCtrlCode = 37, kCCode = 54, kVCode = 55, kEscapeCode = 9;

class OnX : public testing::Test {
 protected:
  static std::string name(const PressEvent& event) {
    // Indexed by the value of PressKind, so the names must stand in the order of its enumerators.
    constexpr const char* kNames[] = {"Down",   "Up",     "MouseUp", "Hold", "Stale",
                                      "Purity", "Escape", "Reset",   "Wheel"};
    auto result = std::string(kNames[std::size_t(event.kind)]);
    return event.kind == PressKind::Purity ? result + (event.impure ? "1" : "0") : result;
  }

  // All events until the wanted one, taken as the gesture thread takes them.
  std::string take_until(PhysicalEvents& events, const std::string& last) {
    std::string names;
    // A wait of 20 s without an event ends the loop, and the text returned then says what came and
    // what did not.
    while (auto press = events.next_physical_event(20s)) {
      events.apply_physical_intent(press, PhysicalIntent::None);
      // Grows over all calls within a test, so taken.back() is the event that the last call ended
      // with.
      taken.push_back(press);
      names += (names.empty() ? "" : " ") + name(press->event);
      if (name(press->event) == last) return names;
    }
    return names + " and no " + last;
  }

  // The layout belongs to the X server and outlives the test, so a test that changes it has to put
  // "us" back.
  void set_layout(const std::string& layout) {
    ASSERT_EQ(std::system(("setxkbmap " + layout).c_str()), 0);
    listener->send({});  // which looks first at what has happened to the keyboard
  }

  // Stands before the listener, which is started with it and is destroyed first.
  base::Watch<SessionState> session;
  std::unique_ptr<Listener> listener = Listener::start(session).value();
  std::vector<PhysicalPressRef> taken;
};

TEST_F(OnX, HoldingTheKeyIsAPress) {
  test::TargetWindow target;
  auto key = register_physical_chord(*listener, kDictationKey, 300ms).value();
  // Half a second is longer than the 300 ms of the registration, so a Hold comes between Down and
  // Up.
  type("keydown Control_L sleep 0.5 keyup Control_L");
  EXPECT_EQ(take_until(*key.events(), "Up"), "Down Hold Up");
  // The Hold bears the time at which it was due, 300 ms after the Down, and not the time at which
  // it was noticed.
  EXPECT_EQ(taken[1]->event.time, taken[0]->event.time + 300);
  EXPECT_EQ(taken[1]->event.number, 1u);
  ASSERT_TRUE(taken[0]->foreground);
  EXPECT_TRUE(taken[0]->foreground->focus_known);
  EXPECT_EQ(taken[0]->foreground->window.active, target.id());

  // The hold is noticed within 10 ms, unless the machine is too busy: then another time.
  auto delay = [&] { return taken.back()->foreground->time - taken.back()->event.time; };
  // One try below 10 ms is enough. Only the twentieth slow one, with tries at 19, fails the test.
  for (int tries = 0; tries < 20; ++tries) {
    // The key stays down until the Hold has been taken, so a slow machine cannot release it too
    // early.
    type("keydown Control_L");
    take_until(*key.events(), "Hold");
    auto noticed_after = delay();
    type("keyup Control_L");
    take_until(*key.events(), "Up");
    if (noticed_after < 10) break;
    EXPECT_LT(tries, 19) << noticed_after << " ms";
  }

  // The application sees every key, as if nobody listened.
  target.received();
  type("key ctrl+c");
  // The C makes the press impure, and the Ctrl key goes up long before 300 ms, so there is no
  // Hold. The C is released after it, so what that causes comes after the Up.
  EXPECT_EQ(take_until(*key.events(), "Up"), "Down Purity1 Up");
  EXPECT_EQ(target.received(), "+37 +54 -37 -54");
}

TEST_F(OnX, OurOwnKeysAreNoPress) {
  test::TargetWindow target;
  auto key = register_physical_chord(*listener, kDictationKey, 300ms).value();
  std::vector<keys::KeyStroke> paste{
      {kCtrlCode, true}, {kVCode, true}, {kVCode, false}, {kCtrlCode, false}};
  for (int i = 0; i < 20; ++i) EXPECT_EQ(listener->send(paste), 4u);
  EXPECT_EQ(key.events()->next_physical_event(200ms), nullptr);
  // One chord takes 15 characters in this record, so this compares the first of the twenty.
  EXPECT_EQ(target.received().substr(0, 15), "+37 +55 -55 -37");

  // The same keys from another sender do count: what matters is who sent them, not which they are.
  type("key ctrl+v");
  EXPECT_EQ(take_until(*key.events(), "Up"), "Down Purity1 Up");
}

// Slow Keys makes the server ignore a key until it has been held for a while, here 200 ms. The
// masks limit the request to this one control, so the zeros for the others change nothing.
void set_slow_keys(const desktop::X11Connection& x, bool on) {
  // XKB wants each client to announce itself before its other requests.
  ASSERT_TRUE(x.reply(xcb_xkb_use_extension_reply, xcb_xkb_use_extension(x, 1, 0)));
  // One bit for each of the 256 key codes. The request has room for them, but they are not among
  // the controls to be changed.
  const std::uint8_t repeats[32] = {};
  ASSERT_TRUE(x.check(xcb_xkb_set_controls_checked(
      x, XCB_XKB_ID_USE_CORE_KBD, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, XCB_XKB_BOOL_CTRL_SLOW_KEYS,
      on ? XCB_XKB_BOOL_CTRL_SLOW_KEYS : 0, XCB_XKB_BOOL_CTRL_SLOW_KEYS, 0, 0, 200, 0, 0, 0, 0, 0,
      0, 0, 0, 0, 0, 0, repeats)));
}

TEST_F(OnX, OurOwnKeysCountWhereEachMustBeHeldForAWhile) {
  test::TargetWindow target;
  auto key = register_physical_chord(*listener, kDictationKey, 300ms).value();
  set_slow_keys(target.connection(), true);
  EXPECT_EQ(listener->send(strokes_of(Shortcut::CtrlV).value()), 4u);
  EXPECT_EQ(target.received(), "+37 +55 -55 -37");
  // The setting is the server's and not this connection's, so without this line the tests that
  // follow would lose their short key strokes.
  set_slow_keys(target.connection(), false);
  EXPECT_EQ(key.events()->next_physical_event(200ms), nullptr);
}

TEST_F(OnX, OurOwnKeysAreToldFromTheUsersExactly) {
  KeyListener keys(*listener);
  constexpr int kChords = 1000;
  std::thread user([&] {
    // This sender is not the listener's, so its strokes count as the user's.
    auto sender = keys::plain_key_sender().value();
    std::vector<keys::KeyStroke> letter{{kCCode, true}, {kCCode, false}};
    for (int i = 0; i < kChords; ++i) EXPECT_EQ(sender->send(letter), 2u);
  });
  std::vector<keys::KeyStroke> paste{
      {kCtrlCode, true}, {kVCode, true}, {kVCode, false}, {kCtrlCode, false}};
  for (int i = 0; i < kChords; ++i) EXPECT_EQ(listener->send(paste), 4u);
  user.join();
  // Exactly the user's 2000 events must have come, C down at even i and C up at odd i. A single
  // stroke of our own taken for the user's, or the reverse, would break the row. They are read
  // only after both senders have finished, so they also have to wait without loss.
  for (int i = 0; i < 2 * kChords; ++i) {
    auto event = keys.receive(20s);
    ASSERT_TRUE(event) << i;
    EXPECT_EQ(name_of(event->key), "C");
    EXPECT_EQ(event->pressed, i % 2 == 0);
  }
  EXPECT_FALSE(keys.receive(200ms));
}

// The keyboard stands still until the listener has answered for the key.
TEST_F(OnX, AHotkeyMayEndWhileItIsPressed) {
  test::TargetWindow target;
  HotkeyManager hotkeys(*listener);
  auto user = keys::plain_key_sender().value();
  const std::vector<keys::KeyStroke> escape{{kEscapeCode, true}, {kEscapeCode, false}};
  const std::vector<keys::KeyStroke> letter{{kCCode, true}, {kCCode, false}};
  for (int i = 0; i < 2000; ++i) {
    auto hotkey = hotkeys.register_hotkey({0, Key::Escape});
    ASSERT_TRUE(hotkey) << i;
    std::jthread presses([&] { user->send(escape); });
    // Moves the end of the hotkey through the key press in steps of 5 microseconds, from 0 to 495,
    // and then starts again.
    std::this_thread::sleep_for(std::chrono::microseconds(i % 100 * 5));
    ASSERT_TRUE(hotkeys.unregister_hotkey(*hotkey));
    // Both threads use the same sender, so the Escape has to be done before the letter is sent.
    presses.join();
    user->send(letter);
    std::string received;
    // Whether the window gets the Escape depends on the moment, so only the letter is waited for.
    // If the keyboard stood still, its release would not arrive. The text is added up because each
    // call returns only what is new.
    ASSERT_TRUE(test::within(5s, [&] { return (received += target.received()).ends_with("-54"); }))
        << i << ": " << received;
  }
}

TEST_F(OnX, AHotkeyIsKeptFromTheApplication) {
  test::TargetWindow target;
  HotkeyManager hotkeys(*listener);
  ASSERT_EQ(hotkeys.register_hotkey({0, Key::Escape}), 0u);
  EXPECT_EQ(hotkeys.register_hotkey({0, Key::Escape}).error().text(),
            "Hotkey already registered: Escape (id: HotkeyId(0))");

  type("key Escape key a");
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true}));
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, false}));
  // Neither the press nor the release of Escape gets through; 38 is the A key.
  EXPECT_EQ(target.received(), "+38 -38");
  type("key shift+Escape");
  // Shift+Escape is another chord than Escape alone, so the application gets all of it.
  EXPECT_EQ(target.received(), "+50 +9 -50 -9");
  EXPECT_EQ(hotkeys.receive(200ms), std::nullopt);

  // With Caps Lock on, and typing on before the hotkey is released.
  type("key Caps_Lock keydown Escape key a keyup Escape key Caps_Lock");
  // The A key goes down and up while Escape is held, and must not end or repeat the hotkey.
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true}));
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, false}));
  EXPECT_EQ(target.received().find("+9"), std::string::npos);

  EXPECT_TRUE(hotkeys.unregister_hotkey(0));
  EXPECT_EQ(hotkeys.unregister_hotkey(7).error().text(), "Hotkey with id HotkeyId(7) not found");
  type("key Escape");
  EXPECT_EQ(target.received(), "+9 -9");
}

TEST_F(OnX, SidesOfAModifierAreToldApart) {
  test::TargetWindow target;
  HotkeyManager hotkeys(*listener);
  ASSERT_TRUE(hotkeys.register_hotkey({CtrlRight, Key::Space}));
  // The hotkey wants the right Ctrl key, so with the left one the space goes on to the
  // application.
  type("keydown Control_L key space keyup Control_L");
  EXPECT_EQ(target.received(), "+37 +65 -65 -37");
  type("keydown 105 key space keyup 105");
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true}));
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, false}));
  // Only the space is kept back. The right Ctrl key, code 105, is seen by the application as
  // usual.
  EXPECT_EQ(target.received(), "+105 -105");

  ASSERT_TRUE(hotkeys.register_hotkey({OptRight, Key::A}));
  for (std::string layout :
       {"us", "de"}) {  // where the right Alt key is Alt, and where it is AltGr
    set_layout(layout);
    // Typed by key code, because the name of a key may lead to another place after a change of
    // layout. 108 is the right Alt key and 38 is A.
    type("keydown 108 key 38 keyup 108");
    EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{1, true})) << layout;
    EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{1, false}));
    EXPECT_EQ(target.received(), "+108 -108");
  }
  set_layout("us");
}

// The key that goes down second switches, and X takes the third one for Alt+V or Shift+V.
TEST_F(OnX, AHotkeyWorksWhereItsModifiersSwitchTheLayout) {
  test::TargetWindow target;
  set_layout("us,ru -option grp:alt_shift_toggle");
  HotkeyManager hotkeys(*listener);
  ASSERT_TRUE(hotkeys.register_hotkey({Opt | Shift, Key('V' - 'A')}));
  // 64 is the left Alt key and 50 the left Shift key. Either may be the second one, so both orders
  // are tried.
  for (std::string order : {"64 keydown 50", "50 keydown 64"}) {
    type("keydown " + order + " key 55 keyup 50 keyup 64");
    EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true})) << order;
    EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, false}));
    EXPECT_FALSE(target.received().contains("55"));
  }
  // Without Shift this is not the hotkey, so V must reach the application, and in its place
  // between the Alt strokes.
  type("keydown 64 key 55 keyup 64");
  EXPECT_EQ(target.received(), "+64 +55 -55 -64");
  EXPECT_FALSE(hotkeys.receive(100ms));
  // An -option without a value clears the options; otherwise setxkbmap adds to those already set,
  // and Alt+Shift would go on switching.
  set_layout("us -option");
}

TEST_F(OnX, AHotkeyMayBeAModifierOrAClick) {
  test::TargetWindow target;
  HotkeyManager hotkeys(*listener);
  ASSERT_EQ(hotkeys.register_hotkey({CtrlLeft, Key::None}), 0u);
  type("keydown Control_L keyup Control_L");
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true}));
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, false}));
  EXPECT_EQ(target.received(), "");
  type("key ctrl+c");  // still is Ctrl+C
  // The press of Ctrl is kept back as the hotkey's, so the record starts with the C.
  EXPECT_EQ(target.received(), "+54 -37 -54");
  ASSERT_TRUE(hotkeys.unregister_hotkey(0));

  ASSERT_EQ(hotkeys.register_hotkey({Shift, Key::MouseLeft}), 1u);
  // Takes what Ctrl+C has left for hotkey 0, so that the next event received belongs to hotkey 1.
  while (hotkeys.receive()) {
  }
  // Clicks go to the window under the pointer, and the plain click at the end has to arrive there.
  type("mousemove --window " + std::to_string(target.id()) + " 20 20");
  for (int i = 0; i < 2; ++i) {  // the button goes up last
    // Shift is gone before the button goes up, and the release must still be reported. The second
    // round shows that the first left nothing held.
    type("keydown Shift_L mousedown 1 keyup Shift_L mouseup 1");
    EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{1, true}));
    EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{1, false}));
  }
  EXPECT_EQ(target.received(), "+50 -50 +50 -50");
  type("click 1");
  EXPECT_EQ(target.received(), "+b1 -b1");
  EXPECT_FALSE(hotkeys.receive(100ms));
}

TEST_F(OnX, AHotkeyOfAnotherProgramIsRefused) {
  auto other = desktop::X11Connection::open().value();
  // X grabs a key for one exact set of modifiers. This one covers Escape with Caps Lock on only,
  // and that must be enough to refuse the whole hotkey.
  ASSERT_TRUE(
      other.check(xcb_grab_key_checked(other, false, other.root(), XCB_MOD_MASK_LOCK, kEscapeCode,
                                       XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC)));
  HotkeyManager hotkeys(*listener);
  auto refused = hotkeys.register_hotkey({0, Key::Escape});
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().kind, KeysError::Kind::HotkeyAlreadyRegistered);
  // Nothing of it stays behind.
  EXPECT_TRUE(test::within(20s, [&] {
    // The other program can have plain Escape only when the listener holds no grab on it, so this
    // fails until the refused hotkey has been undone.
    return other
        .check(xcb_grab_key_checked(other, false, other.root(), 0, kEscapeCode, XCB_GRAB_MODE_ASYNC,
                                    XCB_GRAB_MODE_ASYNC))
        .has_value();
  }));
}

TEST_F(OnX, AChordReachesTheApplicationWhileAHotkeyIsHeld) {
  test::TargetWindow target;
  HotkeyManager hotkeys(*listener);
  ASSERT_TRUE(hotkeys.register_hotkey({0, Key::Escape}));
  // The key stays down after xdotool has exited. In X, a grabbed key that is held directs the
  // whole keyboard to the grabbing program, so the chord below would miss the window if the
  // listener did nothing about it.
  type("keydown Escape");
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true}));
  listener->send(std::vector<keys::KeyStroke>{
      {kCtrlCode, true}, {kVCode, true}, {kVCode, false}, {kCtrlCode, false}});
  EXPECT_EQ(target.received(), "+37 +55 -55 -37");
  type("keyup Escape");
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, false}));
}

TEST_F(OnX, AnUnreadRegistrationEndsAndCanBeRenewed) {
  auto key = register_physical_chord(*listener, kDictationKey, 300ms).value();
  type("keydown Control_L sleep 0.4");
  std::optional<PhysicalReservation> reservation;
  // The events are read up to the Hold, whose Start gives the reservation. From then on nobody
  // reads.
  while (!reservation) {
    auto press = key.events()->next_physical_event(20s);
    ASSERT_TRUE(press);
    auto intent =
        press->event.kind == PressKind::Hold ? PhysicalIntent::Start : PhysicalIntent::None;
    reservation = key.events()->apply_physical_intent(press, intent).reservation;
  }
  EXPECT_TRUE(reservation->is_live());
  type("keyup Control_L");
  // 33 times a press and a release leave 66 events unread, which is more than the registration
  // puts up with. It closes its gate, and the reservation dies with it.
  for (int i = 0; i < 33; ++i) type("key a");  // two events each
  EXPECT_TRUE(test::within(20s, [&] { return key.gate()->is_closed(); }));
  EXPECT_FALSE(reservation->is_live());
  EXPECT_FALSE(reservation->admit());

  // The new registration is made before the assignment drops the old one, so a closed one must not
  // stand in its way.
  key = register_physical_chord(*listener, kDictationKey, 300ms).value();
  type("key Control_L");
  EXPECT_EQ(take_until(*key.events(), "Up"), "Down Up");
}

TEST_F(OnX, ALockedSessionIsDeaf) {
  test::TargetWindow target;
  auto key = register_physical_chord(*listener, kDictationKey, 300ms).value();
  HotkeyManager hotkeys(*listener);
  // F1 is key 40, so 48 is F9.
  ASSERT_TRUE(hotkeys.register_hotkey({0, Key(48)}));
  type("keydown F9 keydown Control_L");
  // F9 is already down when Ctrl is pressed, so the change of purity comes before the Down.
  EXPECT_EQ(take_until(*key.events(), "Down"), "Purity1 Down");
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true}));
  session.set({.locked = true});
  EXPECT_EQ(take_until(*key.events(), "Reset"), "Reset");
  // Locking lets go of the held hotkey at once, without waiting for the F9 key to come up.
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, false}));
  // Releases both keys under the lock, so that nothing is held when the session opens again.
  type("keyup Control_L keyup F9 key F9 keydown Control_L sleep 0.4 keyup Control_L");
  EXPECT_EQ(key.events()->next_physical_event(100ms), nullptr);
  EXPECT_TRUE(target.received().contains("+75 -75")) << "and keeps no hotkey for itself";
  session.set({});
  // Unlocking gives a Reset as well, and it has to be taken before the events of new keys.
  EXPECT_EQ(take_until(*key.events(), "Reset"), "Reset");
  type("key F9 key Control_L");
  EXPECT_EQ(take_until(*key.events(), "Up"), "Purity1 Purity0 Down Up");
  EXPECT_EQ(hotkeys.receive(20s), (HotkeyEvent{0, true}));
}

TEST_F(OnX, AMouseButtonStandsInForTheKey) {
  test::TargetWindow target;
  type("mousemove 600 400");
  auto key = register_physical_chord(*listener, kDictationKey, 300ms).value();
  auto& mouse = key.gate()->mouse();

  std::optional<MouseButton> captured;
  // capture() blocks until there is a click, so it needs a thread of its own. The result is read
  // only after the join.
  std::thread settings([&] { captured = mouse.capture(target.id(), base::OperationBudget()); });
  // A click before the capture has begun would be missed, and the thread would go on waiting.
  EXPECT_TRUE(test::within(20s, [&] { return mouse.is_capturing(); }));
  type("click 9");
  settings.join();
  EXPECT_EQ(captured, MouseButton::Forward);

  mouse.set_button(captured);
  type("mousedown 9 mouseup 9");
  // The list starts with this Down, so the captured click has left no event behind. The button
  // goes up as MouseUp and not as Up.
  EXPECT_EQ(take_until(*key.events(), "MouseUp"), "Down MouseUp");
  type("click 8");  // not ours
  // Button 8 is input like any other key: it makes the state impure while it is down and pure
  // again after.
  EXPECT_EQ(take_until(*key.events(), "Purity0"), "Purity1 Purity0");
}

TEST_F(OnX, FollowsTheKeyboardLayout) {
  KeyListener keys(*listener);
  auto last_key = [&](const std::string& actions) {
    type(actions);
    auto event = keys.receive(20s);
    // The release is dropped, so that the next call starts with a press again.
    keys.receive(20s);
    return event ? event->key : Key::None;
  };
  EXPECT_EQ(last_key("key --clearmodifiers 24"), Key(16));  // the key code of Q
  set_layout("ru,fr");
  // The Russian layout has no Latin letter for this key, so the French one behind it gives the
  // name. From the place alone it would be Q.
  EXPECT_EQ(last_key("key --clearmodifiers 24"), Key::A);
  set_layout("us");
  EXPECT_EQ(last_key("key --clearmodifiers 24"), Key(16));
}

}  // namespace
}  // namespace quillvox::keys
