/*
 * Takes dictations through a store in a temporary folder and checks what becomes of their audio:
 * how stretches are read back, how entries without text are listed, and when files go away. The
 * fixture's dictate schedules the recording, publishes the text and only then archives the
 * samples, and it has to keep that order, because a hook between the last two steps lets a test
 * change the policy there. Tests then turn the number of days, the policy or the table rows and
 * compare the answers with the .qva files that are left.
 */
#include "dictation/history/kept_recordings.h"

#include <fstream>
#include <set>

#include "dictation/history/history.h"
#include "results/results_fixture.h"

namespace quillvox::history {
namespace {

using base::Uuid;
using results::operation_of;

class KeptRecordingsTest : public testing::Test {
 protected:
  // With 0 days nothing new is kept, so each test starts from a period that does keep recordings.
  KeptRecordingsTest() {
    EXPECT_TRUE(settings.open());
    EXPECT_TRUE(recordings.set_days(7));
  }

  // A published dictation of so many samples, whose recording is to be kept.
  Uuid dictate(std::uint64_t samples) {
    const auto publication = program.recognise("hello");
    const Uuid operation = operation_of(publication.original);
    (void)program.store->write([&](base::Sqlite& db) {
      // Policy and schedule are recorded before the text is published, so a policy change made by
      // meanwhile comes after the schedule and before the archive.
      settings::record_capture_policy(db, policy.snapshot(), operation);
      KeptRecordings::schedule(db, policy.snapshot(), operation);
    });
    EXPECT_TRUE(program.publish(publication));
    meanwhile();
    const auto read = [&](std::uint64_t start, std::uint64_t length)
        -> std::expected<recordings::RecordingWindow, recordings::RecordingError> {
      // Stands for audio that can't be read back; archive then answers false.
      if (fails) return std::unexpected(recordings::RecordingError::Io);
      recordings::RecordingWindow window{.start = start};
      // The loop stops at the last sample, so a window that reaches past the end comes back short
      // instead of padded.
      for (auto i = start; i < std::min(samples, start + length); ++i) {
        // The ramp starts again after 30'000 samples and stays below 32'768, so the 16-bit value
        // read back is the index modulo 30'000: sample 80'000 comes back as 20'000.
        window.samples.push_back(float(i % 30'000) / 32768);
      }
      return window;
    };
    archived = recordings.archive(operation, read);
    return operation;
  }
  std::size_t files() const {
    std::size_t count = 0;
    // The iterator throws when the folder doesn't exist, so count only after a dictation has been
    // archived.
    for (const auto& file : std::filesystem::directory_iterator(folder / "history-audio-v1")) {
      count += file.path().extension() == ".qva";
    }
    return count;
  }
  // Writes to the rows directly, to give them an age or a size that a test can't wait for or fill.
  void change(const std::string& sql) {
    (void)program.store->write([&](base::Sqlite& db) { db.run(sql); });
  }

  // Declared first and so destroyed last: the stores below work inside this folder until they are
  // gone.
  profile::TemporaryFolder folder;
  results::Program program{folder.path()};
  settings::SettingsStore settings{folder.path(), {.installed = true}};
  settings::HistoryPolicyOwner policy{settings, *program.store};
  KeptRecordings recordings{*program.store, policy, folder.path()};
  bool fails = false, archived = false;
  std::function<void()> meanwhile = [] {};  // between the text and the recording
};

TEST_F(KeptRecordingsTest, AnyStretchCanBeHeard) {
  const Uuid id = dictate(160'001);  // two pieces and a sample
  ASSERT_TRUE(archived);
  // An unknown id is left out of the answer and doesn't make the call fail.
  const auto status = recordings.status(std::vector{id, Uuid::random()}).value();
  EXPECT_EQ(status.count, 1u);
  ASSERT_EQ(status.recordings.size(), 1u);
  EXPECT_EQ(status.recordings[0].samples, 160'001u);

  // The stretch crosses from the first piece into the second, which begins at sample 80'000; the
  // values are 19'999, 20'000 and 20'001.
  const auto across = recordings.read(id, 79'999, 3).value();
  EXPECT_EQ(across, (std::vector<std::int16_t>{79'999 % 30'000, 80'000 % 30'000, 80'001 % 30'000}));
  // A stretch that starts on the last sample is cut to what is there, but one that starts at the
  // end is an error.
  EXPECT_EQ(recordings.read(id, 160'000, 100).value().size(), 1u);
  EXPECT_EQ(recordings.read(id, 160'001, 1).error(), ResultError::InvalidSpan);
  // 159'000 + 5'000 goes past the end, so 160'001 - 159'000 = 1'001 samples are left.
  const auto window = recordings.reader(id).value()(159'000, 5'000).value();
  EXPECT_EQ(window.samples.size(), 1'001u);
  EXPECT_EQ(window.end_state, recordings::RecordingWindowEnd::Complete);

  // A file that somebody changed is no recording.
  const auto file = folder / "history-audio-v1" / (id.text() + ".qva");
  // Opened for reading and writing, the file keeps its length and its other bytes; the temporary
  // stream closes with the statement, before the read.
  std::fstream(file, std::ios::in | std::ios::out).seekp(500).put('x').put('y');
  EXPECT_EQ(recordings.read(id, 0, 1).error(), ResultError::ResultStorage);
}

TEST_F(KeptRecordingsTest, AreListedWhereNoTextWasKept) {
  History history(*program.store, program.results, policy);
  const Uuid first = dictate(32'000);
  const Uuid second = dictate(16'000);
  const auto page = history.page({.limit = 1}).value();
  ASSERT_EQ(page.entries.size(), 1u);
  EXPECT_TRUE(page.more);
  EXPECT_FALSE(page.entries[0].has_text);
  const auto rest = history.page({.after = page.entries[0].place}).value();
  ASSERT_EQ(rest.entries.size(), 1u);
  // Compared as a set, so the test doesn't depend on which of the two comes first.
  EXPECT_EQ((std::set{page.entries[0].place.operation_id, rest.entries[0].place.operation_id}),
            (std::set{first, second}));
  // 32'000 samples last 2000 ms and 16'000 last 1000 ms; the sum holds in either order.
  EXPECT_EQ(*page.entries[0].duration_ms + *rest.entries[0].duration_ms, 3000u);
  EXPECT_TRUE(history.page({.search = "hello"}).value().entries.empty());
  EXPECT_TRUE(history.check(first, 0));
  EXPECT_EQ(history.check(first, 1).error(), ResultError::NotFound);
}

TEST_F(KeptRecordingsTest, GoWhenTheirTimeIsOver) {
  const Uuid old = dictate(100);
  // There is no WHERE, so this has to run before the younger recording exists. The added zeros
  // extend the milliseconds to nine decimals.
  change(
      "UPDATE history_audio SET created_at = strftime('%Y-%m-%dT%H:%M:%f', 'now', '-2 days') || "
      "'000000Z'");
  const Uuid young = dictate(100);
  EXPECT_EQ(files(), 2u);
  EXPECT_TRUE(recordings.set_days(30));
  EXPECT_EQ(recordings.set_days(14).error(), ResultError::IntegrationUnavailable);
  // The old recording is two days old, so a period of one day removes it within this call.
  EXPECT_TRUE(recordings.set_days(1));
  EXPECT_EQ(files(), 1u) << "at once";
  EXPECT_EQ(recordings.read(old, 0, 1).error(), ResultError::NotFound);
  EXPECT_TRUE(recordings.set_days(0));
  EXPECT_TRUE(recordings.read(young, 0, 1)) << "until its own time is over";
  dictate(100);
  // Having nothing to keep counts as success, not as a failed archive.
  EXPECT_TRUE(archived);
  EXPECT_EQ(files(), 1u) << "no new ones";
  EXPECT_TRUE(recordings.remove({}));
  EXPECT_EQ(files(), 0u);
  EXPECT_GT(recordings.changes().value(), 4);
}

TEST_F(KeptRecordingsTest, TheOldestMakeRoom) {
  const Uuid first = dictate(100);
  const Uuid second = dictate(100);
  // Two halves don't exceed the limit, so the sweep leaves both. Any third recording goes over it
  // and pushes out the first.
  change("UPDATE history_audio SET bytes = " + std::to_string(KeptRecordings::kMostBytes / 2));
  EXPECT_TRUE(recordings.sweep());
  EXPECT_EQ(files(), 2u);
  const Uuid third = dictate(100);
  EXPECT_EQ(recordings.status(std::vector{first, second, third}).value().recordings.size(), 2u);
  EXPECT_EQ(recordings.reader(first).error(), ResultError::NotFound);
}

TEST_F(KeptRecordingsTest, NothingGoesThroughALink) {
  profile::TemporaryFolder elsewhere;
  // The link has to be there before the first dictation, so that archive meets it in place of its
  // own folder.
  std::filesystem::create_directory_symlink(elsewhere.path(), folder / "history-audio-v1");
  dictate(100);
  EXPECT_FALSE(archived);
  EXPECT_TRUE(std::filesystem::is_empty(elsewhere.path()));
  EXPECT_EQ(recordings.remove({}).error(), ResultError::ResultStorage)
      << "who knows what lies there";
}

TEST_F(KeptRecordingsTest, NothingIsKeptWithoutSaving) {
  ASSERT_TRUE(policy.update({.without_saving = true}));
  dictate(100);
  EXPECT_TRUE(archived);
  EXPECT_EQ(recordings.status({}).value().count, 0u);
  EXPECT_EQ(recordings.set_days(7).error(), ResultError::IntegrationUnavailable);
  ASSERT_TRUE(policy.update({.without_saving = false}));
  // The policy ends as it began, yet the recording is dropped: having been switched in between is
  // enough.
  meanwhile = [&] {
    EXPECT_TRUE(policy.update({.without_saving = true}));
    EXPECT_TRUE(policy.update({.without_saving = false}));
  };
  dictate(100);
  EXPECT_EQ(recordings.status({}).value().count, 0u);
  meanwhile = [] {};
  fails = true;
  dictate(100);
  EXPECT_FALSE(archived);
  // The failed archive leaves no entry behind either.
  EXPECT_EQ(recordings.status({}).value().count, 0u);
}

}  // namespace
}  // namespace quillvox::history
