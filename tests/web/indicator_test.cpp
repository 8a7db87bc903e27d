// When the indicator's window is where, on a window that only takes notes.
#include "windows/indicator/indicator.h"

#include <glib.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace quillvox::windows {
namespace {

using state::DictationPhase;
using state::DictationView;
using windows::IndicatorSize;
using windows::Monitor;
using windows::Rectangle;

TEST(Placement, KeepsToTheWorkArea) {
  // In the first row a small indicator of 280 by 112 becomes 420 by 168 at scale 1.5. Centred, x
  // is (1920 - 420) / 2 = 750, and with a gap of 4 * 1.5 = 6 below it, y is 1040 - 168 - 6 = 866.
  // A text scale of 0.9 doesn't shrink it, 3 counts as 2.25, and a work area 200 wide cuts the
  // width to 200.
  const struct {
    const char* position;
    Monitor monitor;
    double text;
    IndicatorSize size;
    Rectangle placed;
  } rows[] = {
      {"bottom-center", {{0, 0, 1920, 1040}, 1.5}, 1, IndicatorSize::Small, {750, 866, 420, 168}},
      {"top-left", {{100, 30, 1000, 700}, 1}, 1, IndicatorSize::Large, {112, 34, 464, 116}},
      {"center-right", {{0, 0, 1000, 700}, 1}, 0.9, IndicatorSize::Small, {708, 294, 280, 112}},
      {"bottom-center", {{0, 0, 2000, 1000}, 1}, 3, IndicatorSize::Small, {685, 744, 630, 252}},
      {"top-left", {{0, 0, 200, 700}, 1}, 1, IndicatorSize::Small, {0, 4, 200, 112}},
  };
  for (const auto& row : rows)
    EXPECT_EQ(windows::place_indicator(row.position, row.monitor, row.text, row.size), row.placed)
        << row.position << " " << row.text;
  const Monitor laptop{{0, 0, 1366, 728}, 1};
  EXPECT_EQ(windows::main_window_size(laptop, 1, windows::MainWindowContent::Sections),
            (windows::MainWindowSize{720, 560, 1220, 670}));
  EXPECT_EQ(windows::main_window_size(laptop, 1, windows::MainWindowContent::Setup),
            (windows::MainWindowSize{720, 560, 736, 638}));
  // 736 * 1.5 gives the width of 1104, but 638 * 1.5 = 957 is more than the work area's 728, so
  // the height is held at 712.
  EXPECT_EQ(windows::main_window_size(laptop, 1.5, windows::MainWindowContent::Setup),
            (windows::MainWindowSize{720, 560, 1104, 712}));
  // The window ends at the point's x and 6 above its y: 1300 - 380 = 920 and 700 - 550 - 6 = 144.
  // At twice the text size a height of 1100 doesn't fit, so it takes the work area's 728 from y =
  // 0.
  EXPECT_EQ(windows::place_tray_window(1300, 700, laptop, 1), (Rectangle{920, 144, 380, 550}));
  EXPECT_EQ(windows::place_tray_window(1300, 700, laptop, 2), (Rectangle{540, 0, 760, 728}));
}

// Records what the indicator asks of its window, so that tests can compare it. set_click_through
// notes the wish even when `works` makes it report failure.
struct Surface final : windows::IndicatorSurface {
  bool set_click_through(bool on) override {
    click_through = on;
    return works;
  }
  bool place(const Rectangle& where, const Rectangle& clicks) override {
    placed = where;
    clicked = clicks;
    return true;
  }
  bool show() override { return visible = true; }
  void hide() override { visible = false; }
  std::optional<Monitor> working_monitor() override {
    // The work area grows with each question, 1000 wide the first time and 2000 the second, so the
    // placement shows which answer was used.
    asked_for_monitor++;
    return Monitor{{0, 0, 1000 * asked_for_monitor, 800}, 1};
  }
  std::optional<Monitor> monitor() override { return own; }
  double text_scale() override { return 1; }
  void when_monitors_change(std::function<void()> tell) override { monitors_change = tell; }

  bool works = true, click_through = false, visible = false;
  int asked_for_monitor = 0;
  Monitor own{{0, 0, 500, 500}, 1};
  Rectangle placed, clicked;
  std::function<void()> monitors_change;
};

class IndicatorLogic : public ::testing::Test {
 protected:
  IndicatorLogic() {
    // The indicator takes over the surface; the bare pointer stays valid as long as the indicator
    // keeps it.
    auto made = std::make_unique<Surface>();
    surface = made.get();
    indicator = std::make_unique<Indicator>(
        std::move(made),
        Indicator::Core{.position = [this] { return position; },
                        .answer = [](std::uint64_t, commands::IndicatorAction) { return true; },
                        .open_settings = [] {},
                        .offers_result = [](std::uint64_t) {},
                        .show_learned = [this](const auto& notice) { told = notice; },
                        .undo_learned = [this] { ++undone; },
                        .is_wanted = [this] { return wanted; },
                        .wants_words = [this] { return wants_words; }});
  }
  static void settle() {
    // The indicator leaves work to the main loop, so a test runs the loop before it looks. FALSE
    // makes the call return when nothing is ready instead of waiting.
    while (g_main_context_iteration(nullptr, FALSE)) {
    }
  }
  DictationView view(DictationPhase phase) {
    // Each view has a higher revision than the one before. An idle one belongs to no dictation, so
    // the fields below stay as they are by default.
    DictationView made{.revision = {++revision}, .phase = phase};
    if (phase != DictationPhase::Idle) {
      made.token = recordings::DictationId{dictation, {1}};
      made.style = state::DictationStyle::Hold;
      made.kind = state::DictationKind::Dictation;
      made.origin = state::DictationOrigin::Ordinary;
    }
    return made;
  }
  void show(DictationPhase phase) {
    indicator->follow(view(phase));
    settle();
  }

  Surface* surface;
  std::unique_ptr<Indicator> indicator;
  std::optional<commands::LearningNotice> told;
  std::string position = "bottom-center";
  int undone = 0;
  bool wanted = true, wants_words = false;
  base::Uuid dictation = base::Uuid::random();
  std::uint64_t revision = 0;
};

TEST_F(IndicatorLogic, FollowsADictationOnItsMonitor) {
  show(DictationPhase::Opening);
  EXPECT_TRUE(surface->visible && surface->click_through);
  show(DictationPhase::Speech);
  // Still the same dictation, so the monitor isn't chosen again; the new id below makes the
  // indicator ask a second time.
  EXPECT_EQ(surface->asked_for_monitor, 1);
  dictation = base::Uuid::random();
  show(DictationPhase::Opening);
  EXPECT_EQ(surface->asked_for_monitor, 2);
  indicator->place_again();
  settle();
  // Placing again goes by the monitor that the window is on: (500 - 280) / 2 = 110. With the width
  // of 400 below it becomes 60, and that without a turn of the main loop.
  EXPECT_EQ(surface->placed.x, 110);
  surface->own = {{0, 0, 400, 500}, 1};  // the one it was on is taken away
  surface->monitors_change();
  EXPECT_EQ(surface->placed.x, 60);
  show(DictationPhase::Retained);  // the user learns why there is no text
  EXPECT_TRUE(surface->visible && surface->click_through);
  show(DictationPhase::Idle);
  EXPECT_FALSE(surface->visible);
}

// The indicator stands where it would without them, and the room beside it takes no clicks.
TEST_F(IndicatorLogic, HasRoomForWords) {
  const struct {
    const char* position;
    Rectangle alone, with_words;
  } rows[] = {
      {"bottom-center", {360, 684, 280, 112}, {290, 628, 420, 168}},
      {"top-right", {1708, 4, 280, 112}, {1568, 4, 420, 168}},
      {"center-left", {12, 344, 280, 112}, {12, 288, 420, 168}},
  };
  // Each row is a new dictation and so gets a wider monitor: in the second, 2000 - 280 - 12 = 1708
  // alone and 2000 - 420 - 12 = 1568 with words. At the top the room is added below the indicator,
  // otherwise above it: 344 + 112 and 288 + 168 both end at 456.
  for (const auto& [place, alone, with_words] : rows) {
    position = place;
    dictation = base::Uuid::random();
    wants_words = true;
    show(DictationPhase::Opening);
    EXPECT_EQ(surface->placed, with_words);
    EXPECT_EQ(surface->clicked, alone);
    wants_words = false;
    show(DictationPhase::Speech);
    EXPECT_EQ(surface->placed, alone);
    EXPECT_EQ(surface->clicked, alone);
  }
}

TEST_F(IndicatorLogic, StaysAwayWhereTheUserWantsNone) {
  wanted = false;
  show(DictationPhase::Speech);
  EXPECT_TRUE(!surface->visible && surface->click_through);
  show(DictationPhase::Idle);
  indicator->learned({base::Uuid::random(), "gitlub", "GitLab"});
  settle();
  EXPECT_FALSE(told);
}

TEST_F(IndicatorLogic, TellsWhatWasLearnedBetweenDictations) {
  using enum commands::LearningAction;
  const commands::LearningNotice notice{base::Uuid::random(), "gitlub", "GitLab"};
  show(DictationPhase::Speech);
  indicator->learned(notice);
  settle();
  EXPECT_FALSE(told) << "a dictation needs the window";

  const auto tell = [&] {
    show(DictationPhase::Idle);
    // The notice goes to the page first, and the window stays hidden until the page answers Ready.
    // Unlike a plain dictation, a notice takes clicks.
    indicator->learned(notice);
    settle();
    EXPECT_TRUE(told && !surface->visible) << "its page isn't drawn yet";
    indicator->act(notice.id, Ready);
    settle();
    EXPECT_TRUE(surface->visible && !surface->click_through);
    EXPECT_EQ(surface->placed.height, 116);
  };
  tell();
  // An answer with another notice's id changes nothing, even if it says that the time is up.
  indicator->act(base::Uuid::random(), Expire);
  settle();
  EXPECT_TRUE(surface->visible);
  indicator->act(notice.id, Undo);
  settle();
  EXPECT_TRUE(!surface->visible && !told && undone == 1);

  tell();
  // A dictation takes the window over from a notice that still stands there.
  show(DictationPhase::Opening);
  EXPECT_TRUE(surface->visible && surface->click_through && !told);
}

TEST_F(IndicatorLogic, TakesTheMouseForItsButtonsAlone) {
  DictationView hands_free = view(DictationPhase::Speech);
  hands_free.can_finish = true;
  indicator->follow(hands_free);
  settle();
  EXPECT_FALSE(surface->click_through);

  show(DictationPhase::Publishing);
  indicator->copy_surface(revision, true);  // nothing waits for the user yet
  settle();
  EXPECT_TRUE(surface->click_through);

  // This view has a higher revision, so the page's report for the earlier one doesn't count, and
  // the page has to report its button again.
  show(DictationPhase::Manual);
  EXPECT_TRUE(surface->click_through);
  indicator->copy_surface(revision, true);
  settle();
  EXPECT_FALSE(surface->click_through);
  indicator->copy_surface(revision, false);
  settle();
  EXPECT_TRUE(surface->click_through && surface->visible);
}

// The page is told of a state at the same time as the window, and may be faster.
TEST_F(IndicatorLogic, AButtonMayBeThereBeforeTheWindow) {
  show(DictationPhase::Publishing);
  const DictationView manual = view(DictationPhase::Manual);
  // The report names a revision that the indicator hasn't been given yet, and must be kept until
  // that view comes.
  indicator->copy_surface(manual.revision.value, true);
  indicator->follow(manual);
  settle();
  EXPECT_TRUE(surface->visible);
  EXPECT_FALSE(surface->click_through);
}

TEST_F(IndicatorLogic, SkipsWhatWasOvertaken) {
  indicator->follow(view(DictationPhase::Opening));
  indicator->follow(view(DictationPhase::Idle));
  // Both views are in before the loop runs, so the first is dropped: no window, and not even a
  // question for the monitor.
  settle();
  EXPECT_FALSE(surface->visible);
  EXPECT_EQ(surface->asked_for_monitor, 0);
}

TEST_F(IndicatorLogic, HidesAWindowThatWouldCatchTheMouse) {
  show(DictationPhase::Opening);
  // From now on clicks can't be let through, and the window would block what lies under it, so it
  // is hidden although the dictation goes on.
  surface->works = false;
  show(DictationPhase::Quiet);
  EXPECT_FALSE(surface->visible);
}

}  // namespace
}  // namespace quillvox::windows
