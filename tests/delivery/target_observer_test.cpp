#include "dictation/delivery/target_observer.h"

#include <gmock/gmock.h>

#include "target_program.h"

namespace quillvox::delivery {
namespace {

using testing::AnyOf;
using testing::Optional;

class TargetObserverTest : public testing::Test {
 protected:
  base::Watch<desktop::SessionState> session;
  std::unique_ptr<TargetObserver> observer = TargetObserver::start(session).value();

  static bool is_retired(const TargetWatch& watch) {
    return eventually([&] { return watch.retirement_reason().has_value(); });
  }
};

TEST_F(TargetObserverTest, AnotherWindowInFrontEndsItForGood) {
  TargetProgram target;
  ASSERT_TRUE(target.in_front);
  auto watch = observer->observe(observer->window_in_front().value());
  auto of_window = observer->observe(watch->target, Watching::Window);
  EXPECT_EQ(observer->check(*watch), std::nullopt);
  EXPECT_EQ(of_window->retirement_reason(), std::nullopt);
  {
    TargetProgram other;
    EXPECT_TRUE(is_retired(*watch));
    EXPECT_TRUE(is_retired(*of_window));
  }
  ASSERT_TRUE(eventually([&] { return observer->window_in_front() == watch->target; }))
      << "the target is in front again";
  EXPECT_THAT(observer->check(*watch), Optional(PasteFailure::Revoked));
}

TEST_F(TargetObserverTest, ATargetThatClosesEndsIt) {
  TargetProgram target;
  auto watch = observer->observe(observer->window_in_front().value());
  target.close();
  EXPECT_TRUE(is_retired(*watch));
}

TEST_F(TargetObserverTest, ATargetThatWasLeftBeforeTheWatchingBeganIsRefused) {
  TargetProgram target;
  auto pressed_in = observer->window_in_front().value();
  TargetProgram other;
  auto watch = observer->observe(pressed_in);
  // Seen by looking, or from the notice of the change where that comes late.
  EXPECT_THAT(watch->retirement_reason(),
              Optional(AnyOf(PasteFailure::Changed, PasteFailure::Revoked)));
}

TEST_F(TargetObserverTest, AProgramThatTakesAllKeysForAMomentChangesNothing) {
  TargetProgram target;
  auto watch = observer->observe(observer->window_in_front().value());
  auto x = desktop::X11Connection::open().value();
  for (int i = 0; i < 3; ++i) {
    auto grabbed = x.reply(xcb_grab_keyboard_reply,
                           xcb_grab_keyboard(x, true, x.root(), XCB_CURRENT_TIME,
                                             XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC));
    ASSERT_EQ((*grabbed)->status, XCB_GRAB_STATUS_SUCCESS);
    xcb_ungrab_keyboard(x, XCB_CURRENT_TIME);
    ASSERT_TRUE(x.reply(xcb_get_input_focus_reply, xcb_get_input_focus(x)));
  }
  EXPECT_EQ(observer->check(*watch), std::nullopt);
}

// As window managers do where the focus follows the mouse.
TEST_F(TargetObserverTest, AWindowThatGetsTheFocusOnceMoreStaysTheTarget) {
  TargetProgram target;
  auto x = desktop::X11Connection::open().value();
  const xcb_window_t field = xcb_generate_id(x);
  xcb_create_window(x, XCB_COPY_FROM_PARENT, field, target.window, 0, 0, 10, 10, 0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
  xcb_map_window(x, field);
  auto give_focus = [&](xcb_window_t window) {
    xcb_set_input_focus(x, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
    ASSERT_TRUE(x.reply(xcb_get_input_focus_reply, xcb_get_input_focus(x)));
  };
  give_focus(field);
  auto watch = observer->observe(observer->window_in_front().value());
  give_focus(target.window);
  give_focus(field);
  EXPECT_EQ(observer->check(*watch), std::nullopt);
  give_focus(target.window);
  TargetProgram other;
  EXPECT_TRUE(is_retired(*watch));
}

TEST_F(TargetObserverTest, TheEndOfTheObserverEndsWhatItWatches) {
  TargetProgram target;
  auto watch = observer->observe(observer->window_in_front().value());
  observer.reset();
  EXPECT_THAT(watch->retirement_reason(), Optional(PasteFailure::Retired));
}

TEST_F(TargetObserverTest, ALockedSessionHasNoTarget) {
  TargetProgram target;
  auto watch = observer->observe(observer->window_in_front().value());
  session.set({.locked = true});
  EXPECT_EQ(observer->window_in_front().error(), PasteFailure::Unqualified);
  EXPECT_THAT(observer->check(*watch), Optional(PasteFailure::Unqualified));
}

TEST(OrdinaryObservationTest, TheFirstReasonStaysAndEachStepHappensOnce) {
  TargetWatch watch{{}};
  EXPECT_THAT(watch.begin_dispatch(), Optional(PasteFailure::Authority));
  EXPECT_EQ(watch.claim_delivery(), std::nullopt);
  EXPECT_THAT(watch.claim_delivery(), Optional(PasteFailure::AlreadyTaken));
  EXPECT_EQ(watch.begin_dispatch(), std::nullopt);
  EXPECT_THAT(watch.begin_dispatch(), Optional(PasteFailure::AlreadyTaken));

  watch.retire(PasteFailure::Changed, PasteDiagnostic::AnchorMismatch);
  watch.retire(PasteFailure::Authority);
  EXPECT_THAT(watch.begin_dispatch(), Optional(PasteFailure::Changed));
  EXPECT_THAT(watch.diagnostic(), Optional(PasteDiagnostic::AnchorMismatch));
}

}  // namespace
}  // namespace quillvox::delivery
