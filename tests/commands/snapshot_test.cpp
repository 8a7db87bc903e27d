/*
 * Checks how SnapshotOwner turns a source callback into numbered snapshots. The source returns the
 * current content or a refusal. build() asks it directly and hands the result back, while wake()
 * leads to a call of the second callback, which receives what is published. Tests of build() pass
 * a callback that does nothing, and the test of wake() guards what its callbacks share with a
 * mutex and an atomic.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <fstream>
#include <functional>
#include <iterator>
#include <mutex>

#include "windows/commands/snapshot_owner.h"

namespace quillvox::commands {
namespace {

using profile::Refused;

// Bytes 6 and 8 carry the version 4 and variant bits of a UUID and the last byte carries the
// number, so id(3) is 00000000-0000-4000-8000-000000000003. Fixed ids keep the JSON the same from
// run to run.
base::Uuid id(std::uint8_t number) {
  base::Uuid made;
  made.bytes = {0, 0, 0, 0, 0, 0, 0x40, 0, 0x80, 0, 0, 0, 0, 0, 0, number};
  return made;
}

// With something in every member.
Snapshot full_snapshot() {
  Snapshot all;
  all.account_scope_id = id(1);
  all.draft_scope_id = id(2);
  // The capture, the microphone test and the last result share this token. Its id(3) is also the
  // id of the last result, and the pending replay names that id with revision 1, so the replay
  // refers to the result in the same snapshot.
  const recordings::DictationId token{id(3), {7}};
  all.capture = state::DictationView{.token = token,
                                     .revision = {12},
                                     .phase = state::DictationPhase::Speech,
                                     .style = state::DictationStyle::HandsFree,
                                     .kind = state::DictationKind::Dictation,
                                     .origin = state::DictationOrigin::Ordinary,
                                     .elapsed_ms = records::Counter{75000},
                                     .can_finish = true};
  all.access = account::AccountView{
      .revision = {3},
      .email_hint = "a…@example.org",
      .auth = account::AuthCodeSent{id(4), "2026-01-01T00:10:00Z", "2026-01-01T00:01:00Z"},
      .reason = account::AccountReason::LinkFailed};
  all.microphone_test = state::MicrophoneTestView{
      .state = state::MicrophoneTestPhase::Ready, .token = token, .revision = {9}, .level = 0.5};
  all.preparation = pack::PreparationView{
      .id = id(5), .missing_bytes = records::Counter{8}, .languages = {"en", "de", "es"}};
  all.last_result = state::ResultView{.id = id(3),
                                      .revision = {1},
                                      .completeness = state::Completeness::Complete,
                                      .delivery = state::DeliveryUncertain{"why"},
                                      .preview = "Über „den“ Text",
                                      .undo = state::ResultUndo{id(6), {1}},
                                      .token = token};
  all.pending_replay = ReplayIntent{
      .intent_id = id(7), .result_id = id(3), .result_revision = {1}, .expires_after_ms = {30000}};
  all.tray_open_last = TrayOpenLast{.request_id = id(8)};
  // The coverage lists four different kinds of interval, so the stored form shows how each of them
  // is written, including the unknown tail, which has no values.
  all.recoveries = {
      {.id = id(9),
       .operation_id = id(10),
       .coverage = job::AudioCoverage{{16000},
                                      {job::MissingIntervalView{{1}, {2}}, job::RejectedAtView{{3}},
                                       job::UnlocatedView{{4}, 44100}, job::UnknownTailView{}}},
       .actions = {job::RecoveryAction::Preview, job::RecoveryAction::Discard}}};
  all.shortcuts.record = {shortcut::RegistrationState::Available, "Right Ctrl"};
  all.onboarding_complete = true;
  return all;
}

// The pages' own test reads the same file, so neither side changes the form alone.
TEST(Snapshot, HasTheFormThatThePagesKnow) {
  SnapshotOwner owner([] { return full_snapshot(); }, [](const Snapshot&) {});
  const std::string json = records::to_json(*owner.build(), records::Layout::Indented) + "\n";
  std::ifstream file(SNAPSHOT, std::ios::binary);
  const std::string known(std::istreambuf_iterator<char>(file), {});
  // Both texts are parsed and written again in the same layout before they are compared, so
  // indentation and line ends alone cannot fail the test.
  const auto form = [](std::string_view text) { return records::to_json(*records::parse(text)); };
  // A mismatch leaves the present form in the temporary folder, where it can be compared with the
  // stored file. The check below prints that path instead of two long texts.
  if (form(json) != form(known)) std::ofstream(::testing::TempDir() + "snapshot.json") << json;
  EXPECT_TRUE(form(json) == form(known)) << "now " << ::testing::TempDir() << "snapshot.json";
}

TEST(Snapshot, ItsRevisionGrowsWithItsContent) {
  Snapshot now;
  SnapshotOwner owner([&] { return now; }, [](const Snapshot&) {});
  const auto revision = [&] { return owner.build()->revision.value; };
  // The first build gives 1, and a second one with equal content keeps it.
  EXPECT_EQ(revision(), 1u);
  EXPECT_EQ(revision(), 1u);
  now.onboarding_complete = true;
  EXPECT_EQ(revision(), 2u);
  // This is the content of revision 1 again, yet it gets 3: a number is not used again for content
  // that returns.
  now.onboarding_complete = false;
  EXPECT_EQ(revision(), 3u);
}

TEST(Snapshot, AChangedAccountIsTriedAgainTwice) {
  // With 2, the source refuses twice and answers the third call, so one build() makes up to three
  // attempts. With 3, all of them are refused and the last refusal reaches the caller. The count
  // is below zero after the first build, so it has to be set anew.
  int failures = 2;
  SnapshotOwner owner(
      [&]() -> std::expected<Snapshot, Refused> {
        if (failures-- > 0) return std::unexpected(Refused::Superseded);
        return Snapshot{};
      },
      [](const Snapshot&) {});
  EXPECT_TRUE(owner.build());
  failures = 3;
  EXPECT_EQ(owner.build().error(), Refused::Superseded);
}

TEST(Snapshot, IsPublishedOnceForManyWakes) {
  std::mutex mutex;
  std::condition_variable told;
  std::vector<std::uint64_t> published;
  // Atomic because the source may read it on another thread while the loop below writes it.
  std::atomic<std::uint32_t> content = 0;
  // Declared after everything its callbacks use, so it is destroyed before them. The lock further
  // down is declared later still and is released first, which lets a last publication take the
  // mutex.
  SnapshotOwner owner(
      [&] {
        Snapshot now;
        now.pending_revision = {content.load()};
        return now;
      },
      [&](const Snapshot& snapshot) {
        std::lock_guard lock(mutex);
        published.push_back(snapshot.pending_revision.value);
        told.notify_all();
      });
  for (std::uint32_t i = 1; i <= 1000; i++) {
    content = i;
    owner.wake();
  }
  std::unique_lock lock(mutex);
  // Wakes may be merged, so the states between may be missing, but the last one has to arrive. The
  // predicate also covers a publication made before the wait began.
  EXPECT_TRUE(told.wait_for(lock, std::chrono::seconds(30),
                            [&] { return !published.empty() && published.back() == 1000; }));
  // With less_equal, equal neighbours count as unsorted: 3, 5, 1000 passes, and 3, 3, 1000 fails.
  EXPECT_TRUE(std::ranges::is_sorted(published, std::less_equal<>()))
      << "a state was published twice";
}

}  // namespace
}  // namespace quillvox::commands
