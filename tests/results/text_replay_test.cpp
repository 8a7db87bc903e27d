/*
 * Puts stored texts into a window by way of a fake desk and a clock moved by hand. insert() takes
 * the text chosen by arm(), or the last result if none is chosen, and hands it to paste(), where
 * the journal decides whether the keys may go out. A choice is spent by one insertion, and it ends
 * by timeout or cancel as well.
 */
#include "dictation/results/text_replay.h"

#include "results_fixture.h"
#include "support/manual_clock.h"

namespace quillvox::results {
namespace {

using namespace std::chrono_literals;
using state::ResultVariant;

class TextReplayTest : public testing::Test, public delivery::Desk {
 protected:
  std::expected<delivery::TargetWindow, delivery::PasteFailure> window_in_front() override {
    return in_front;
  }
  std::shared_ptr<delivery::TargetWatch> observe(const delivery::TargetWindow& target,
                                                 bool /*awaits_text*/) override {
    return std::make_shared<delivery::TargetWatch>(target);
  }
  delivery::PasteResult paste(delivery::PasteRequest request) override {
    // Runs after the text was picked and before the journal is asked, the last moment at which a
    // test can change the world.
    before_keys();
    (void)request.journal->dispatch({}, [&] {
      // Set inside the callback alone, so a dispatch that is refused leaves went_in empty.
      went_in = request.text;
      return true;
    });
    return {};
  }
  std::vector<std::string> words_near(const delivery::TargetWatch&) override { return {}; }
  std::optional<std::string> selection(const delivery::TargetWatch&) override { return {}; }

  // Answers what went into the window in front.
  std::string inserted() {
    // Cleared first, so that a text from an earlier call can't pass for a new one.
    went_in.clear();
    replay.insert();
    return went_in;
  }
  Uuid id_of(const Publication& publication) { return operation_of(publication.original); }

  profile::TemporaryFolder folder;
  Program program{folder.path()};
  test::ManualClock clock;
  delivery::TargetWindow in_front{.active = 1, .focus = 1, .focus_in_active = true};
  std::function<void()> before_keys = [] {};
  std::string went_in;
  // Built from program, this desk and clock, so it is declared after them and destroyed before
  // them.
  TextReplay replay{program.results, *this, clock};
};

TEST_F(TextReplayTest, TheChosenTextGoesInOnceAndThenTheLastOneAgain) {
  EXPECT_EQ(inserted(), "") << "nothing was dictated yet";
  const auto older = program.recognise("older", "Older.");
  auto archived = older;
  // The history row keeps this result when the next dictation takes the last place; without it
  // there would be nothing to arm.
  archived.archive = [](Sqlite& db, const Publication& publication) {
    db.run(
        "INSERT INTO history_entry (operation_id, created_at, original, ready) "
        "VALUES (?, '2026-12-31T23:59:59.000000000Z', ?, ?)",
        operation_of(publication.original), publication.original.artifact_id,
        publication.ready->artifact_id);
    return true;
  };
  ASSERT_TRUE(program.publish(archived));
  program.dictate("last", "Last.");
  EXPECT_EQ(inserted(), "Last.");

  ASSERT_TRUE(replay.arm(id_of(older), 1, ResultVariant::Original));
  in_front.owner.process = getpid();
  // The refusal doesn't use up the choice: the same text goes in once another process owns the
  // window.
  EXPECT_EQ(inserted(), "") << "our own window is in front";
  in_front.owner.process = 1;
  EXPECT_EQ(inserted(), "older");
  EXPECT_EQ(inserted(), "Last.");

  ASSERT_TRUE(replay.arm(id_of(older), 1, ResultVariant::Ready));
  clock.advance(29s);
  // 29 seconds gone and 1 left make 30 in all; two more bring it to 31, and the choice has ended.
  EXPECT_EQ(replay.armed()->time_left, 1s);
  clock.advance(2s);
  EXPECT_FALSE(replay.armed());
  EXPECT_EQ(inserted(), "Last.");
}

TEST_F(TextReplayTest, OnlyWhatIsStillThereCanBeChosen) {
  const auto last = program.dictate("text");
  EXPECT_EQ(replay.arm(id_of(last), 2, ResultVariant::Original).error(),
            ResultError::StaleRevision);
  EXPECT_EQ(replay.arm(id_of(last), 1, ResultVariant::Ready).error(), ResultError::InvalidVariant);
  EXPECT_EQ(replay.arm(Uuid::random(), 1, ResultVariant::Original).error(), ResultError::NotFound);

  const auto first = replay.arm(id_of(last), 1, ResultVariant::Original);
  const auto second = replay.arm(id_of(last), 1, ResultVariant::Original);
  // The second arm() replaced the first, so cancelling by the old id must leave the new choice
  // alone.
  replay.cancel(first->intent_id);
  EXPECT_EQ(replay.armed()->intent_id, second->intent_id);
  replay.cancel(second->intent_id);
  EXPECT_FALSE(replay.armed());

  before_keys = [&] { program.dictate("newer"); };  // without a history the older one is gone
  // The journal refuses the text already picked, and the newer one doesn't slip in instead.
  EXPECT_EQ(inserted(), "");
}

}  // namespace
}  // namespace quillvox::results
