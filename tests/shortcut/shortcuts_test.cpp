// The keys on a real X server, with xdotool as the user and a scripted coordinator.
#include "dictation/shortcut/shortcuts.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "dictation/shortcut/active_dictation.h"
#include "scripted_coordinator.h"
#include "support/temporary_folder.h"

namespace quillvox::shortcut {
namespace {

using namespace std::chrono_literals;
using settings::KeyboardImplementation;

// Returns when xdotool has finished. A failed ASSERT leaves only this function, so the calling
// test goes on with the failure recorded.
void type(const std::string& actions) {
  ASSERT_EQ(std::system(("xdotool " + actions).c_str()), 0) << actions;
}
// The trailing space lets further actions be appended.
const std::string kTap = "keydown Control_L sleep 0.05 keyup Control_L ";

class ShortcutsTest : public testing::Test {
 protected:
  // The X server outlives the test, so a key left down would still be down in the next one. The
  // members still exist while this runs.
  ~ShortcutsTest() override { type("keyup Control_L"); }

  // Changes only the stored settings. The dictation key follows with apply(), the cancel key when
  // it is next taken.
  void set(const std::string& id, const std::string& text) {
    ASSERT_TRUE(settings.update([&](auto& now) { now.bindings[id].current_binding = text; }));
  }
  void set(KeyboardImplementation implementation) {
    ASSERT_TRUE(settings.update([&](auto& now) { now.keyboard_implementation = implementation; }));
  }
  // Success is the empty string, so a test compares success and errors in the same way.
  std::string apply() {
    auto applied = shortcuts->reapply_transcribe_binding();
    return applied ? "" : applied.error();
  }
  std::string state() {
    auto status = shortcuts->status().value().record;
    return std::string(records::name_of(status.state)) + " " + status.binding_label.value_or("-");
  }

  test::TemporaryFolder folder;
  settings::SettingsStore settings{folder.path()};
  test::ScriptedCoordinator coordinator;
  base::Watch<bool> cancellable;
  base::Watch<desktop::SessionState> session;
  std::atomic<bool> in_front = true;
  base::Channel<std::string> recorded;
  base::Channel<std::string> asked;  // of the last text
  std::unique_ptr<keys::Listener> listener = keys::Listener::start(session).value();
  // Declared last because it refers to the members above; it is therefore destroyed first, while
  // they still exist.
  std::unique_ptr<Shortcuts> shortcuts = std::make_unique<Shortcuts>(
      *listener, settings, coordinator, cancellable,
      RecordingPage{[this] { return in_front.load(); },
                    [this](const RecordedKey& key) { recorded.try_send(key.hotkey_string); }},
      LastText{[this] { asked.try_send("copy"); }, [this] { asked.try_send("insert"); }});
};

TEST_F(ShortcutsTest, TheKeyDictates) {
  test::TargetWindow target;
  EXPECT_EQ(state(), "unavailable -");
  ASSERT_EQ(apply(), "");
  EXPECT_EQ(state(), "available ctrl_left");

  type("keydown Control_L");
  coordinator.expect("hold");
  ASSERT_TRUE(coordinator.last_start.target);
  // The target is the window that was active when the key went down.
  EXPECT_EQ(coordinator.last_start.target->active, target.id());
  type("keyup Control_L");
  coordinator.expect("end");

  type(kTap);
  // A second press within 300 ms after a tap would make the two a double tap. This pause is
  // longer, so the first tap stays alone and means nothing.
  std::this_thread::sleep_for(400ms);
  type(kTap + "sleep 0.05 " + kTap);
  coordinator.expect("hands-free");
  // Other keys don't end a hands-free dictation; the single tap after them does.
  type("key a key b");
  type(kTap);
  coordinator.expect("end");

  // Ctrl+A was meant.
  type("keydown Control_L");
  coordinator.expect("hold");
  // Another key during a hold makes the press a key combination, so the dictation is retired and
  // not finished.
  type("key a");
  coordinator.expect("retire");
  type("keyup Control_L");

  // A dictation that ended without the key leaves nothing behind.
  type(kTap + "sleep 0.05 " + kTap);
  coordinator.expect("hands-free");
  cancel_active_dictation(coordinator);
  coordinator.expect("retire");
  // Waits until somebody has asked for the live dictation and found none. Without this, the next
  // press could come while the shortcuts still count the old dictation as running.
  EXPECT_TRUE(test::within(20s, [&] { return coordinator.end_was_seen.load(); }));
  type("keydown Control_L");
  coordinator.expect("hold");
}

// It ends with whatever takes its key away, and what was said is kept.
TEST_F(ShortcutsTest, NoDictationOutlivesItsKey) {
  // The key stays down while end() runs, so the "end" comes from losing the key and not from its
  // release. An "end" rather than a "retire" means that the words are kept. The release afterwards
  // lets the next round begin with the key up.
  const auto dictate_until = [&](const std::function<void()>& end) {
    ASSERT_EQ(apply(), "");
    type("keydown Control_L");
    coordinator.expect("hold");
    end();
    coordinator.expect("end");
    type("keyup Control_L");
  };
  dictate_until([&] {  // the screen is locked
    session.change([](auto& state) { return state.locked = true; });
  });
  // Both callbacks return true: an assignment yields the new value, so the one that unlocks has to
  // negate it.
  session.change([](auto& state) { return !(state.locked = false); });
  dictate_until([&] {  // another key is chosen
    set("transcribe", "ctrl_right");
    ASSERT_EQ(apply(), "");
  });
  set("transcribe", "ctrl_left");
  dictate_until([&] {
    set(KeyboardImplementation::Nothing);
    ASSERT_EQ(apply(), "");
    EXPECT_EQ(state(), "unavailable -");
  });
  // Held for 0.4 s this is no mere tap, so the silence shows that the key isn't listened to.
  type("keydown Control_L sleep 0.4 keyup Control_L");
  coordinator.expect("");
  set(KeyboardImplementation::TamselKeys);
  // Comes last, since the fixture has no shortcuts afterwards.
  dictate_until([&] { shortcuts.reset(); });
}

TEST_F(ShortcutsTest, AnUnwantedDictationIsThrownAwayAsSoonAsTheDiskLetsIt) {
  ASSERT_EQ(apply(), "");
  type("keydown Control_L");
  coordinator.expect("hold");
  // Set while the dictation is live and before the key that spoils it, so that the first three
  // attempts to retire it are refused with a storage error.
  coordinator.refusals = 3;
  type("key a");
  coordinator.expect("retire");
  // Three refused attempts and the one that worked. The three gaps between them last at least 250
  // ms each, so the "retire" comes 750 ms or more after the first attempt.
  ASSERT_EQ(coordinator.attempts.size(), 4u);
  for (int i = 1; i < 4; ++i) {
    EXPECT_GE(coordinator.attempts[i] - coordinator.attempts[i - 1], 250ms);
  }
}

TEST_F(ShortcutsTest, TheCancelKeyIsTakenOnlyWhileItHasAUse) {
  test::TargetWindow target;
  type("key Escape");
  // Key code 9 went down and up in the window, so nobody took Escape from it.
  EXPECT_EQ(target.received(), "+9 -9");

  // The dictation and the notice exist together: the first Escape taken dismisses the notice, and
  // only the next one retires the dictation.
  toggle_active_dictation(coordinator);
  coordinator.notice = true;
  cancellable.set(true);
  // A press that the window doesn't receive was taken. It is tried repeatedly because the change
  // of cancellable need not have taken effect when set() returns.
  auto escape_is_taken = [&] {
    type("key Escape");
    return target.received().empty();
  };
  EXPECT_TRUE(test::within(20s, escape_is_taken));
  // One "dismiss" and no "retire": the retries stop at the first press that is taken.
  coordinator.expect("hands-free dismiss");
  // The key that it was is released, even if the settings name another by now.
  set("cancel", "F9");
  // The settings already say F9, but Escape is still the key that was taken, so it retires the
  // dictation.
  type("key Escape");
  coordinator.expect("retire");
  cancellable.set(false);
  EXPECT_TRUE(test::within(20s, [&] { return !escape_is_taken(); }));

  toggle_active_dictation(coordinator);
  cancellable.set(true);
  // Taken anew, the cancel key is now F9, and Escape reaches the window again.
  EXPECT_TRUE(test::within(20s, [&] {
    type("key F9");
    return target.received().empty();
  }));
  coordinator.expect("hands-free retire");
  EXPECT_FALSE(escape_is_taken());
}

TEST_F(ShortcutsTest, AKeyThatIsInUseIsRefusedWithAnotherOne) {
  set("cancel", "ctrl_right");
  set("transcribe", "ctrl");
  // The cancel key already uses the right Ctrl, so F13 is offered. Further down, where the cancel
  // key is Escape, the offer is ctrl_right.
  EXPECT_EQ(apply(), "shortcut_conflict replacement=F13");
  EXPECT_EQ(state(), "conflict -");

  set("cancel", "escape");
  set("transcribe", "ctrl+F9");
  // The X server drops a client's grabs when its connection closes, so this one has to stay open
  // until the end of the test.
  auto other = desktop::X11Connection::open().value();
  constexpr std::uint8_t kF9 = 75;
  ASSERT_TRUE(other.check(xcb_grab_key_checked(other, false, other.root(), XCB_MOD_MASK_CONTROL,
                                               kF9, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC)));
  EXPECT_EQ(apply(), "shortcut_conflict replacement=ctrl_right");

  set("transcribe", "ctrl+nonsense");
  // A text that can't be read as a key is no conflict, and no replacement is offered.
  EXPECT_EQ(apply(), "Unknown key: nonsense");
}

TEST_F(ShortcutsTest, AnotherKeyIsStoredOnceItWorks) {
  ASSERT_EQ(apply(), "");
  // Puts three results into one string: an error of the call itself, a change that worked, and a
  // call that went through but refused the key.
  const auto change = [&](const std::string& id, const std::string& text) {
    const auto changed = shortcuts->change_binding(id, text);
    return !changed ? changed.error() : changed->success ? "changed" : changed->error.value();
  };
  const auto stored = [&](const std::string& id) {
    return settings.get_settings()->bindings.at(id).current_binding;
  };
  // The key that dictates keeps what was said.
  type("keydown Control_L");
  coordinator.expect("hold");
  // The change comes while the old key is held, which ends the dictation with its words kept.
  EXPECT_EQ(change("transcribe", "f9"), "changed");
  coordinator.expect("end");
  type("keyup Control_L");
  EXPECT_EQ(state(), "available f9");
  EXPECT_EQ(stored("transcribe"), "f9");
  type("keydown F9");
  coordinator.expect("hold");
  type("keyup F9");
  coordinator.expect("end");
  // The old key is held longer than a tap and still starts nothing.
  type("keydown Control_L sleep 0.4 keyup Control_L");
  coordinator.expect("");

  auto other = desktop::X11Connection::open().value();
  constexpr std::uint8_t kF10 = 76;
  // Another client holds F10, so the shortcuts can't get it.
  ASSERT_TRUE(other.check(xcb_grab_key_checked(other, false, other.root(), 0, kF10,
                                               XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC)));
  const struct {
    const char *id, *text, *answer;
  } refused[] = {
      {"transcribe", "f10",
       "Failed to register shortcut: shortcut_conflict replacement=ctrl_right"},
      {"transcribe", "escape",
       "Failed to register shortcut: shortcut_conflict replacement=ctrl_right"},
      {"transcribe", "super+k",
       "Failed to register shortcut: shortcut_conflict replacement=ctrl_right"},
      {"transcribe", "nonsense", "shortcut_conflict"},
      {"transcribe", "mouseleft", "shortcut_conflict"},
      {"transcribe", " ", "Binding cannot be empty"},
      {"cancel", "f9", "shortcut_conflict"},
      {"cancel", "alt+shift+v", "shortcut_conflict"},
      {"cancel", "nonsense", "Invalid shortcut for TamselKeys: Unknown key: nonsense"},
      {"test", "f8", "Binding with id 'test' not found in defaults"},
  };
  // After each refusal the key from before must still be in place. The refused keys include some
  // that the program uses itself: Escape cancels, F9 dictates, and Alt+Shift+V inserts the last
  // text.
  for (const auto& [id, text, answer] : refused) {
    EXPECT_EQ(change(id, text), answer) << id << " " << text;
    EXPECT_EQ(state(), "available f9") << text;
  }
  // The same refusal read from its fields, without the text made for display.
  const auto taken = shortcuts->change_binding("transcribe", "f10");
  EXPECT_EQ(taken->reason, RefusalReason::Conflict);
  EXPECT_EQ(taken->replacement, "ctrl_right");
  // Neither the refused dictation keys nor the refused cancel keys were stored.
  EXPECT_EQ(stored("transcribe") + " " + stored("cancel"), "f9 escape");
  EXPECT_EQ(change("cancel", "f8"), "changed");
  ASSERT_TRUE(shortcuts->reset_binding("transcribe"));
  EXPECT_EQ(state(), "available ctrl_left");
}

TEST_F(ShortcutsTest, AMouseButtonStandsInForTheKey) {
  test::TargetWindow target;
  EXPECT_EQ(shortcuts->mouse().choose("back").error(), "mouse_unavailable");
  ASSERT_EQ(apply(), "");
  // A button has to be captured before it can be chosen. With the key in place the answer is no
  // longer that the mouse is unavailable, but that this button wasn't captured.
  EXPECT_EQ(shortcuts->mouse().choose("x5").error(), "mouse_not_captured");

  // The cancellation is remembered for number 1, so the capture with that number returns empty.
  // The next capture uses number 2, which it doesn't touch.
  shortcuts->mouse().cancel_capture(1);  // before it begins
  EXPECT_FALSE(shortcuts->mouse().capture(1));
  type("mousemove --window " + std::to_string(target.id()) + " 20 20");
  std::atomic<bool> captured = false;
  // capture() waits for a button, so it runs on a thread of its own while this one clicks.
  std::jthread dialog([&] {
    EXPECT_EQ(shortcuts->mouse().capture(2), "back");
    captured = true;
  });
  // The capture may not have begun at the first click, so clicks go on until it has answered.
  EXPECT_TRUE(test::within(20s, [&] {
    type("click 8");
    return captured.load();
  }));
  // The clicks during the capture started no dictation.
  coordinator.expect("");

  ASSERT_TRUE(shortcuts->mouse().choose("back"));
  EXPECT_EQ(shortcuts->mouse().name(), "back");
  // One click starts a hands-free dictation and the next one ends it, without the button being
  // chosen again after the change.
  for (const char* key : {"ctrl_left", "f9"}) {  // it stays when the key changes
    ASSERT_TRUE(shortcuts->change_binding("transcribe", key));
    type("click 8");
    coordinator.expect("hands-free");
    type("click 8");
    coordinator.expect("end");
  }
  // An empty choice gives the button up.
  ASSERT_TRUE(shortcuts->mouse().choose({}));
  type("click 8");
  coordinator.expect("");
}

TEST_F(ShortcutsTest, TheLastTextHasKeysOfItsOwn) {
  test::TargetWindow target;
  const auto states = [&] {
    const auto now = shortcuts->status().value();
    return std::string(records::name_of(now.copy_last)) + " " +
           std::string(records::name_of(now.repeat_last));
  };
  EXPECT_EQ(states(), "unavailable unavailable");
  auto other = desktop::X11Connection::open().value();
  constexpr std::uint8_t kC = 54;
  constexpr std::uint16_t kAltShift = XCB_MOD_MASK_1 | XCB_MOD_MASK_SHIFT;
  // Held by another client before apply(), so copying finds its key in use while inserting gets
  // its own: one conflict doesn't stop the other key.
  ASSERT_TRUE(other.check(xcb_grab_key_checked(other, false, other.root(), kAltShift, kC,
                                               XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC)));
  ASSERT_EQ(apply(), "");
  EXPECT_EQ(states(), "conflict available");
  xcb_ungrab_key(other, kC, other.root(), kAltShift);
  // xcb buffers requests, and the key is free only once the server has the ungrab. Changing the
  // dictation key then tries the keys of the last text again.
  xcb_flush(other);
  ASSERT_TRUE(shortcuts->change_binding("transcribe", "f9"));
  EXPECT_EQ(states(), "available available");

  type("key alt+shift+c");
  EXPECT_EQ(asked.receive(20s), "copy");
  cancellable.set(true);  // beside the cancel key, too
  type("key alt+shift+v");
  EXPECT_EQ(asked.receive(20s), "insert");
  // Each key asked just once.
  EXPECT_FALSE(asked.receive(100ms));
}

TEST_F(ShortcutsTest, AKeyIsRecordedOnlyWhileTheUserIsInTheMainWindow) {
  ASSERT_EQ(apply(), "");
  const auto start = [&] {
    const auto started = shortcuts->choice().start();
    return started ? "" : started.error();
  };
  ASSERT_EQ(start(), "");
  // One recording at a time; the second start is refused and the first goes on.
  EXPECT_EQ(start(), "Already recording");
  type("keydown Control_L keydown F9 keyup F9 keyup Control_L click 1");
  // The two presses and two releases account for these four texts, and the click adds no fifth.
  for (const char* shown : {"ctrl_left", "ctrl_left+f9", "ctrl_left+f9", ""}) {
    EXPECT_EQ(recorded.receive(20s), shown);
  }
  EXPECT_FALSE(recorded.receive(100ms));
  coordinator.expect("");  // the key does nothing meanwhile
  EXPECT_TRUE(shortcuts->choice().stop());
  EXPECT_EQ(state(), "available ctrl_left");

  ASSERT_EQ(start(), "");
  EXPECT_EQ(state(), "unavailable -");
  // Leaving the main window ends the recording without stop() and puts the dictation key back.
  // That happens on its own time, so the state is polled.
  in_front = false;
  EXPECT_TRUE(test::within(20s, [&] { return state() == "available ctrl_left"; }));
  EXPECT_EQ(start(), "Shortcut capture requires the active main window");

  // The page hears them itself.
  in_front = true;
  // While suspended, the key neither dictates nor is reported as recorded, until resume() puts it
  // back.
  ASSERT_TRUE(shortcuts->choice().suspend());
  type("keydown Control_L sleep 0.4 keyup Control_L");
  coordinator.expect("");
  EXPECT_FALSE(recorded.receive(100ms));
  shortcuts->choice().resume();
  EXPECT_EQ(state(), "available ctrl_left");
}

// The setting "framework": a key that the applications don't get to see.
TEST_F(ShortcutsTest, TheKeyCanBeTakenFromTheApplications) {
  test::TargetWindow target;
  set(KeyboardImplementation::Framework);
  // Succeeds with another key than the stored one: ctrl+space takes the place of left Ctrl.
  ASSERT_EQ(apply(), "");  // left Ctrl can't be taken
  EXPECT_EQ(state(), "available ctrl+space");
  type("keydown Control_L keydown space");
  coordinator.expect("hold");
  type("keyup space keyup Control_L");
  coordinator.expect("end");
  // Only left Ctrl, key code 37, reached the window; the space that completed the shortcut did
  // not.
  EXPECT_EQ(target.received(), "+37 -37");
}

TEST_F(ShortcutsTest, ALostKeyIsFoundAgain) {
  ASSERT_EQ(apply(), "");
  // As when the machine stood still: more keys than the queue of events holds.
  const auto sender = keys::plain_key_sender().value();
  std::vector<keys::KeyStroke> keys;
  // 4000 strokes in one go. Each press has its release, so no key stays down.
  for (int i = 0; i < 2000; ++i) keys.insert(keys.end(), {{38, true}, {38, false}});
  sender->send(keys);
  // Until it is found, nobody hears it.
  EXPECT_TRUE(test::within(20s, [&] {
    // Each round holds the key for up to a second. On success it returns with the key still down,
    // so the "hold" is followed by "end" only at the release below.
    type("keydown Control_L");
    if (test::within(1s, [&] { return coordinator.latest_live().has_value(); })) return true;
    type("keyup Control_L");
    return false;
  }));
  coordinator.expect("hold");
  type("keyup Control_L");
  coordinator.expect("end");
}

// Each case starts the program again twice, first without a dictation and then with a live one.
// Toggling wins over cancelling when both are given, and arguments are compared whole, so
// "--cancelled" only shows the window. The shows are counted over both starts.
TEST(SecondInstance, DoesWhatItWasStartedFor) {
  struct {
    std::vector<std::string> arguments;
    const char* before;  // what happens with no dictation, and with a live one
    const char* after;
    int shows;
  } cases[] = {
      {{"quillvox", "--cancel", "--toggle-transcription"}, "hands-free", "end", 0},
      {{"quillvox", "--toggle-post-process"}, "hands-free", "end", 0},
      {{"quillvox", "--cancel"}, "", "retire", 0},
      {{"quillvox", "--cancelled"}, "", "", 2},
      {{}, "", "", 2},
  };
  for (const auto& [arguments, before, after, shows] : cases) {
    test::ScriptedCoordinator coordinator;
    int shown = 0;
    const auto start_again = [&] {
      handle_second_instance(arguments, coordinator, [&] { ++shown; });
    };
    start_again();
    coordinator.expect(before);
    // If the first start began no dictation, one is begun here. For "--cancel" alone the sequence
    // is nothing, "hands-free" from this step, then "retire".
    if (!coordinator.latest_live()) {
      toggle_active_dictation(coordinator);
      coordinator.expect("hands-free");
    }
    start_again();
    coordinator.expect(after);
    EXPECT_EQ(shown, shows);
  }
}

}  // namespace
}  // namespace quillvox::shortcut
