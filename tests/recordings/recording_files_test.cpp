/*
 * Follows recordings through their whole life on a real disk: samples are fed, cut into checkpoint
 * files with a database row each, closed, read back in windows, judged and removed. The fixture
 * holds one current job, and its helpers work on that job, so a test turns to another recording by
 * replacing or swapping it. Reads share one cache, which carries what was already checked from one
 * window to the next. To look behind the store or to do damage, tests go directly to the database
 * and the files. Those about full disks mount a small one over the recordings folder.
 */
#include "store/recordings/recording.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <fstream>
#include <limits>

#include "base/sqlite.h"
#include "spoken.h"
#include "store/recordings/recording_files.h"
#include "support/temporary_folder.h"

namespace quillvox::recordings {
namespace {

using base::Sqlite;
using test::audio;
using testing::ElementsAre;

// The recordings lie below a home folder that is a link.
class RecordingFilesTest : public testing::Test {
 protected:
  // The link's target is relative, so it is looked up beside the link. The store gets the path
  // through the link, while database() takes the real one; both lead to the same folder.
  RecordingFilesTest() {
    std::filesystem::create_directory(temporary / "disk");
    std::filesystem::create_directory_symlink("disk", temporary / "home");
  }
  // Throws because an ASSERT cannot leave a function that returns a value. The test then fails
  // with the store's own text for the error.
  Recording start() {
    auto capture = start_recording(root, job, test::owner_of(job));
    if (!capture) throw std::runtime_error(std::string(recording_error_text(capture.error())));
    return std::move(*capture);
  }
  // Feeds everything in one call and closes. The empty answer from feed means that no sample was
  // refused.
  std::expected<RecordingCheck, CloseFailure> record(std::uint64_t samples,
                                                     RecordingEnd reason = RecordingEnd::Stopped) {
    auto capture = start();
    EXPECT_FALSE(capture.feed(audio(0, samples), SampleTag::Speech));
    return close_recording(std::move(capture), reason);
  }
  // Goes through the fixture's cache, so the order of reads within a test matters: a later one
  // builds on what an earlier one has checked.
  std::expected<RecordingWindow, RecordingError> read(std::uint64_t from,
                                                      std::uint64_t length = kLongestWindow) {
    return read_window(root, test::owner_of(job), job.identity.capture_key, dictation(), cache,
                       from, length);
  }
  // Hands over no sealer. A recording that holds selected text therefore fails here even when it
  // is intact.
  std::expected<RecordingOutcome, RecordingError> outcome() {
    return read_outcome(root, test::owner_of(job), job.identity.capture_key, dictation());
  }
  std::expected<void, RecordingError> discard() { return remove_recording(root, job.identity); }

  const DictationId& dictation() const { return job.identity.dictation; }
  std::filesystem::path folder() const { return root / kCheckpointFolder / dictation().id.text(); }
  Sqlite database(Sqlite::Mode mode = Sqlite::Mode::ReadWrite) {
    return Sqlite::open(temporary / "disk" / "spool" / kDatabaseName, mode);
  }
  // Joins the first column of all rows, each followed by a semicolon: two rows 1 and 2 give
  // "1;2;", no row gives an empty text.
  std::string ask(const std::string& sql) {
    auto open = database();
    auto row = open.prepare(sql);
    std::string answer;
    while (row.step()) answer += row.text(0) + ";";
    return answer;
  }
  // The file that holds the given checkpoint, counted from 0.
  std::filesystem::path file(int number) {
    auto open = database();
    auto row =
        open.prepare("SELECT file_id FROM checkpoint WHERE op=? ORDER BY start LIMIT 1 OFFSET ?");
    // Fails the test when the recording has no checkpoint of that number. The name of the file is
    // the identifier in its row, written as text.
    EXPECT_TRUE(row.bind(dictation().id.bytes, number).step());
    return folder() / base::Uuid::from_bytes(row.bytes(0))->text();
  }

  test::TemporaryFolder temporary;
  std::filesystem::path root = temporary / "home" / "spool";
  JobRecord job = test::new_job();
  RecordingWindowCache cache;
};

// Changes one byte, from the end when the place is negative.
void damage(const std::filesystem::path& path, int place) {
  // Opening for reading as well keeps the content; for writing alone the file would be emptied.
  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  file.seekg(place, place < 0 ? std::ios::end : std::ios::beg);
  // Remembered before the read moves on, and as a place from the beginning: -1 in a file of 100
  // bytes becomes 99.
  auto where = file.tellg();
  // Turning one bit over makes the byte differ from before, whatever it was.
  char byte = static_cast<char>(file.get() ^ 1);
  file.seekp(where);
  file.put(byte);
}

TEST_F(RecordingFilesTest, ReadsBackWhatWasSpoken) {
  // Makes three checkpoints, of 16,000, 16,000 and 8,100 samples.
  auto closed = record(40'100);
  ASSERT_TRUE(closed);
  EXPECT_TRUE(closed->verified);
  EXPECT_TRUE(closed->gaps.empty());
  EXPECT_EQ(closed->usable_end, 40'100u);
  // Blocks of 320 samples fill a file exactly.
  EXPECT_EQ(ask("SELECT size FROM checkpoint ORDER BY start"), "80012;80012;40512;");

  auto first = read(0, 20'000);
  ASSERT_TRUE(first);
  EXPECT_EQ(first->samples, audio(0, 20'000));
  // The recording is closed, but this window stops before its end, so there is more to read.
  EXPECT_EQ(first->end_state, RecordingWindowEnd::Open);
  auto rest = read(20'000);
  ASSERT_TRUE(rest);
  EXPECT_EQ(rest->samples, audio(20'000, 20'100));
  EXPECT_EQ(rest->tags, std::vector(20'100, SampleTag::Speech));
  EXPECT_EQ(rest->end_state, RecordingWindowEnd::Complete);
  // The two reads joined on at 20,000, and the cache has now followed the recording to its last
  // sample.
  EXPECT_EQ(cache.watermark, 40'100u);
  // One sample behind the end is no valid place to start, and a window longer than the limit is
  // refused instead of shortened.
  EXPECT_EQ(read(40'101).error(), RecordingError::Corrupt);
  EXPECT_EQ(read(0, kLongestWindow + 1).error(), RecordingError::Corrupt);
}

TEST_F(RecordingFilesTest, CutsFilesBetweenBlocks) {
  auto capture = start();
  capture.feed(audio(0, 15'800), SampleTag::Noise);  // 49 blocks of 320, one of 120
  // The file could take only 200 more samples, but a block is not split. It therefore ends at
  // 15,800 and the whole block of 300 goes into the next one.
  capture.feed(audio(15'800, 300), SampleTag::PossibleSpeech);
  ASSERT_TRUE(close_recording(std::move(capture), RecordingEnd::Stopped));
  EXPECT_EQ(ask("SELECT start||'-'||stop FROM checkpoint ORDER BY start"), "0-15800;15800-16100;");
  // One sample from either side of the cut, so this window has to be put together from two files.
  auto window = read(15'799, 2);
  ASSERT_TRUE(window);
  EXPECT_THAT(window->tags, ElementsAre(SampleTag::Noise, SampleTag::PossibleSpeech));
}

TEST_F(RecordingFilesTest, CanBeReadWhileItIsWritten) {
  auto capture = start();
  // One sample more than a full checkpoint, so the first is written while the last sample still
  // waits.
  capture.feed(audio(0, 16'001), SampleTag::Speech);
  std::expected<RecordingWindow, RecordingError> window;
  // Waits for the writer. Each read on the way must succeed too, also when nothing is committed
  // yet.
  do {
    window = read(0);
    ASSERT_TRUE(window);
  } while (window->committed == 0);
  EXPECT_EQ(window->samples, audio(0, window->committed));
  EXPECT_EQ(window->end_state, RecordingWindowEnd::Open);
  // The recording is still held by its writer, so it cannot be removed.
  EXPECT_EQ(discard().error(), RecordingError::Busy);

  // Left without closing, as by a crash: all that was fed is there, and known to be unfinished.
  { auto lost = std::move(capture); }
  auto left = outcome();
  ASSERT_TRUE(left);
  // The single sample behind the first checkpoint was written as well when the recording was
  // destroyed.
  EXPECT_EQ(left->verification.usable_end, 16'001u);
  // Nobody gave a reason for the end, which tells this recording from one that was closed.
  EXPECT_FALSE(left->verification.end_reason);
  EXPECT_THAT(left->verification.gaps, ElementsAre(Gap(UnknownTail{})));
}

TEST_F(RecordingFilesTest, WritesAtOnceWhenAsked) {
  auto capture = start();
  std::vector<std::uint64_t> written;
  // The list is looked at only after closing, when no more reports are expected.
  capture.on_written([&](std::uint64_t end) { written.push_back(end); });
  // Nothing was fed yet, so this must not report an empty checkpoint; the list below begins with
  // 1,600.
  capture.flush();
  for (int i = 0; i < 3; ++i) {
    capture.feed(audio(i * 1600, 1600), SampleTag::Speech);
    // A tenth of a second is written without waiting for the second to fill up.
    capture.flush();
  }
  const auto closed = close_recording(std::move(capture), RecordingEnd::Stopped);
  EXPECT_EQ(closed->usable_end, 4800);
  EXPECT_THAT(written, ElementsAre(1600, 3200, 4800));
}

TEST_F(RecordingFilesTest, NeverWaitsForTheDisk) {
  // More than the queue holds, faster than any disk writes it.
  auto capture = start();
  // Feeds four minutes in a single call. The answer is the position from which samples were
  // refused.
  auto stopped = capture.feed(audio(0, 240 * kSampleRate), SampleTag::Speech);
  ASSERT_TRUE(stopped);
  EXPECT_GE(*stopped, 60 * kSampleRate);
  // Once it has stopped it stays stopped: later audio is refused with the same position, so no
  // hole can arise in the middle.
  EXPECT_EQ(capture.feed(audio(*stopped, 320), SampleTag::Speech), stopped);
  auto closed = close_recording(std::move(capture), RecordingEnd::DeviceStopped);
  ASSERT_TRUE(closed);
  // All that was taken before the stop reaches the disk, since closing writes what still waits.
  EXPECT_EQ(closed->usable_end, *stopped);
  EXPECT_THAT(closed->gaps, ElementsAre(Gap(UnknownTail{}), Gap(RejectedAt{*stopped})));
}

TEST_F(RecordingFilesTest, DamagedFileEndsTheUsableAudio) {
  ASSERT_TRUE(record(64'000));
  // Puts checked audio into the cache before the damage, so that the last line can show it being
  // reset.
  ASSERT_TRUE(read(0, 16'000));
  // Counted from 0, this is the file for samples 32,000 to 48,000.
  damage(file(2), 100);
  auto found = outcome();
  ASSERT_TRUE(found);
  // The usable part ends where the damaged file begins. The fourth file is sound but of no use
  // behind a hole.
  EXPECT_EQ(found->verification.usable_end, 32'000u);
  EXPECT_FALSE(found->verification.verified);
  EXPECT_THAT(found->verification.gaps, ElementsAre(Gap(UnknownTail{})));
  EXPECT_TRUE(read(0, 32'000));
  // A window that reaches one sample into the damage fails as a whole; it is not cut short.
  EXPECT_EQ(read(0, 32'001).error(), RecordingError::Corrupt);
  EXPECT_EQ(cache.watermark, 0u);  // the next read starts its checks anew
}

TEST_F(RecordingFilesTest, RefusesInfinitySamples) {
  auto capture = start();
  // Feeding and closing let the value pass. It is the read that refuses it, and only when the
  // window contains it: the first sample alone can still be read.
  capture.feed(std::array{0.0f, std::numeric_limits<float>::infinity()}, SampleTag::Speech);
  ASSERT_TRUE(close_recording(std::move(capture), RecordingEnd::Stopped));
  EXPECT_TRUE(read(0, 1));
  EXPECT_EQ(read(0).error(), RecordingError::Corrupt);
}

TEST_F(RecordingFilesTest, GapsEndTheRecordingAndItsUse) {
  auto capture = start();
  capture.feed(audio(0, 1'000), SampleTag::Speech);
  EXPECT_TRUE(capture.record(Unlocated{5, 48'000}));
  // A second report at the same device rate is accepted, yet the stored list below has a single
  // entry that still says 5.
  EXPECT_TRUE(capture.record(Unlocated{3, 48'000}));
  // Another device rate than before is refused, and the entry made at 48,000 stays as it was.
  EXPECT_EQ(capture.record(Unlocated{9, 44'100}).error(), RecordingError::Corrupt);
  // Names exactly the end of what was fed. From here on the recording takes no more audio.
  EXPECT_TRUE(capture.record(RejectedAt{1'000}));
  EXPECT_EQ(capture.feed(audio(1'000, 10), SampleTag::Speech), 1'000u);
  // This gap would begin one sample before the end of the audio.
  EXPECT_EQ(capture.record(MissingInterval{999, 2'000}).error(), RecordingError::Corrupt);
  ASSERT_TRUE(close_recording(std::move(capture), RecordingEnd::DeviceStopped));
  // Shows the gaps as they are stored. The unknown tail was not reported by the test; it was added
  // by the time the recording was closed.
  EXPECT_EQ(ask("SELECT reason||gaps FROM capture"),
            R"(device_stopped[{"Unlocated":{"dropped_frames":5,"device_rate":48000}},)"
            R"({"RejectedAt":1000},"UnknownTail"];)");
  auto window = read(0);
  ASSERT_TRUE(window);
  EXPECT_EQ(window->samples.size(), 1'000u);
  // All samples are there, but because of the gaps the end is not called complete.
  EXPECT_EQ(window->end_state, RecordingWindowEnd::Incomplete);
}

TEST_F(RecordingFilesTest, OnlyTheJobThatOwnsItGetsTheAudio) {
  ASSERT_TRUE(record(1'000));
  // Differs from the real job in a single field, which is enough to be refused.
  auto other = job;
  other.extra_id = base::Uuid::random();
  auto ask_as = [&](const JobRecords& source) {
    return read_window(root, source, job.identity.capture_key, dictation(), cache, 0);
  };
  EXPECT_EQ(ask_as(test::owner_of(other)).error(), RecordingError::IdentityMismatch);
  // The job loses its recording while it is being read.
  int asked = 0;
  // The first answer is the right job, the second the other one. The owner is asked again before
  // audio is given out, so losing the recording in between counts.
  EXPECT_EQ(ask_as([&](auto&, bool) { return asked++ ? other : job; }).error(),
            RecordingError::IdentityMismatch);
  EXPECT_EQ(asked, 2);
  EXPECT_EQ(start_recording(root, job, test::owner_of(other)).error(),
            RecordingError::IdentityMismatch);
  // The owner is right this time, but this dictation already has its row in the database.
  EXPECT_EQ(start_recording(root, job, test::owner_of(job)).error(), RecordingError::Sqlite);

  job = test::new_job();
  ASSERT_TRUE(record(1'000, RecordingEnd::Cancelled));
  // The owner itself gets no audio from a recording that was cancelled.
  EXPECT_EQ(read(0).error(), RecordingError::IdentityMismatch);
}

// Two parts, the second of one byte.
TEST_F(RecordingFilesTest, KeepsTheSelectedTextOfItsJobAlone) {
  // The same sealer is used for writing and for checking; a check without it cannot succeed.
  const texts::TextSealer sealer(base::Sealer(base::SecretBytes(32, 1)), {}, {});
  std::string text(16'384, 'a');
  text += 'b';
  // Io stands for success here, as the lambda can return nothing but an error. A recording that
  // started and closed therefore compares equal to Io below.
  const auto record_with = [&](const std::string& selected) {
    const SelectedText selection{selected, sealer};
    auto capture = start_recording(root, job, test::owner_of(job), &selection);
    if (!capture) return capture.error();
    EXPECT_TRUE(close_recording(std::move(*capture), RecordingEnd::Stopped));
    return RecordingError::Io;  // none
  };
  const auto is_intact = [&] {
    return read_outcome(root, test::owner_of(job), job.identity.capture_key, dictation(), &sealer)
        .has_value();
  };
  job.selection = {.source_id = base::Uuid::random(),
                   .length = text.size(),
                   .sha256 = base::sha256(base::as_bytes(text))};
  // One character more than the job has noted. The next line succeeds with the same job, so the
  // refused start has left nothing in its way.
  EXPECT_EQ(record_with(text + "c"), RecordingError::SelectionMismatch);
  EXPECT_EQ(record_with(text), RecordingError::Io);
  EXPECT_TRUE(is_intact());
  EXPECT_FALSE(outcome()) << "without its sealer";

  // Goes by way of higher numbers so that no two parts share one in between: 0 becomes 10 and then
  // 1, 1 becomes 11 and then 0. A second call puts them back.
  const auto swap_parts = [&] {
    for (const char* change : {"part=part+10", "part=11-part"}) {
      database().run(std::string("UPDATE protected_selection SET ") + change);
    }
  };
  swap_parts();
  // Both parts are unchanged in themselves; their order alone is wrong.
  EXPECT_FALSE(is_intact());
  swap_parts();
  EXPECT_TRUE(is_intact());

  const auto first = job;
  job = test::new_job();
  // The same text in another dictation, so that nothing but the recording it belongs to differs.
  job.selection = first.selection;
  EXPECT_EQ(record_with(text), RecordingError::Io);
  // Replaces each part with the part of the same number from the first recording.
  database().run(
      "UPDATE protected_selection SET ciphertext=(SELECT ciphertext FROM "
      "protected_selection o WHERE o.op=? AND o.part=protected_selection.part) "
      "WHERE op=?",
      first.identity.dictation.id.bytes, dictation().id.bytes);
  EXPECT_FALSE(is_intact()) << "another job's";
  EXPECT_TRUE(discard());
  // The two parts of the first job are left; those of the removed recording have gone with it.
  EXPECT_EQ(ask("SELECT count(*) FROM protected_selection"), "2;");
}

TEST_F(RecordingFilesTest, RemovesOnlyWhatIsCertainlyItsOwn) {
  JobRecord neighbour = test::new_job();
  // Records under the neighbour's identity first and then takes the own job back. Its recording
  // must outlive all that follows.
  std::swap(job, neighbour);
  ASSERT_TRUE(record(1'000));
  std::swap(job, neighbour);
  job.extra_id = base::Uuid::random();  // a practice's recording goes as well
  ASSERT_TRUE(record(20'000));

  auto id = dictation().id.text();
  // A leftover temporary file with a complete name counts as the recording's own and does not stop
  // the removal.
  std::ofstream(folder() / (".capture-" + id + "-a1B2c3")) << "PCM";
  // Has a new name that no row knows, but real content of this recording, so it may be removed
  // too.
  std::filesystem::copy_file(file(0), folder() / base::Uuid::random().text());  // row never written
  auto rows = [&] { return ask("SELECT count(*) FROM capture"); };

  // Three files that are not certainly its own: a free name, a temporary name without its ending,
  // and a proper identifier with foreign content.
  for (const std::string& stray :
       {std::string("notes.txt"), ".capture-" + id + "-", base::Uuid::random().text()}) {
    std::ofstream(folder() / stray) << "mine";
    EXPECT_EQ(discard().error(), RecordingError::Corrupt) << stray;
    // Succeeds only if the refused removal has left the stray file where it was.
    EXPECT_TRUE(std::filesystem::remove(folder() / stray));
    EXPECT_EQ(rows(), "2;");
  }
  // Knows the dictation but names another holder.
  auto thief = job.identity;
  thief.holder_id = base::Uuid::random();
  EXPECT_EQ(remove_recording(root, thief).error(), RecordingError::IdentityMismatch);

  EXPECT_TRUE(discard());
  // Removing a second time succeeds, so an attempt can be repeated.
  EXPECT_TRUE(discard());
  EXPECT_FALSE(std::filesystem::exists(folder()));
  // The row and the one checkpoint that remain are the neighbour's.
  EXPECT_EQ(rows(), "1;");
  EXPECT_EQ(ask("SELECT count(*) FROM checkpoint"), "1;");

  std::swap(job, neighbour);
  EXPECT_TRUE(read(0));
}

TEST_F(RecordingFilesTest, SweepLeavesLocksThatAreHeld) {
  auto capture = start();
  // The lock file that marks a recording in use. It must stay while the recording is open, and
  // goes at the first sweep after closing.
  auto pin = root / kCheckpointFolder / (".pin-" + dictation().id.text());
  sweep_recordings(root);
  EXPECT_TRUE(std::filesystem::exists(pin));
  ASSERT_TRUE(close_recording(std::move(capture), RecordingEnd::Stopped));
  sweep_recordings(root);
  EXPECT_FALSE(std::filesystem::exists(pin));
  // The sweep took the lock file only, not the audio.
  EXPECT_TRUE(read(0));
}

TEST_F(RecordingFilesTest, RefusesForeignDatabases) {
  std::filesystem::create_directories(root);
  // One with an application id but version 2, one with a table and no marks at all, and one with
  // version 1 and a table but no application id.
  for (const char* script : {"PRAGMA application_id=0x53504F4C; PRAGMA user_version=2",
                             "CREATE TABLE t(a)", "PRAGMA user_version=1; CREATE TABLE t(a)"}) {
    std::filesystem::remove(root / kDatabaseName);
    database(Sqlite::Mode::Create).execute(script);
    EXPECT_EQ(start_recording(root, job, test::owner_of(job)).error(), RecordingError::Foreign);
    EXPECT_EQ(read(0).error(), RecordingError::Foreign);
    // Still SQLite's default mode, so the refusal came before anything was changed in the foreign
    // file.
    EXPECT_EQ(ask("PRAGMA journal_mode"), "delete;");
  }
}

// Nobody could dictate otherwise. The recordings that wait for the user are still theirs.
TEST_F(RecordingFilesTest, BeginsAnewWhenTheDatabaseIsDamaged) {
  // From 0 the header at the beginning of the file is destroyed; from 4096 it stays readable and
  // the damage shows up later.
  for (const std::streamoff first : {0, 4096}) {  // no database at all, or damaged further on
    job = test::new_job();
    const JobRecord waiting = job;
    ASSERT_TRUE(record(20'000));
    {
      std::fstream file(root / kDatabaseName, std::ios::in | std::ios::out | std::ios::binary);
      file.seekp(first);
      for (int i = 0; i < 8192; ++i) file.put(char(i * 167 + 13));
    }
    job = test::new_job();
    const auto next = record(1'000);
    ASSERT_TRUE(next && next->verified) << first;
    // The new database knows only the recording just made.
    EXPECT_EQ(ask("SELECT count(*) FROM capture"), "1;");

    job = waiting;
    // The waiting recording has lost its row, and is still found whole, read and removed with the
    // help of its own files.
    const auto kept = outcome();
    ASSERT_TRUE(kept && kept->verification.verified) << first;
    EXPECT_EQ(kept->verification.usable_end, 20'000u);
    EXPECT_EQ(read(0)->samples, audio(0, 20'000));
    EXPECT_TRUE(discard());
    EXPECT_FALSE(std::filesystem::exists(folder()));
  }
}

TEST_F(RecordingFilesTest, DatabaseAcceptsOnlyTheNextCheckpoint) {
  ASSERT_TRUE(record(1'000));
  auto open = database();
  // Gives back the database's own message, so the checks below tell which rule refused the
  // statement and not merely that one did.
  auto refusal = [&](const char* sql) -> std::string {
    try {
      open.execute(sql);
      return "accepted";
    } catch (const base::SqliteError& error) {
      return error.what();
    }
  };
  EXPECT_EQ(refusal("UPDATE capture SET gaps='[]'"), "capture already sealed");
  EXPECT_EQ(refusal("UPDATE checkpoint SET crc=0"), "immutable checkpoint");
  // The recorded capture is sealed already, so the next two rules need an open one.
  open.execute("INSERT INTO capture(op,binding) VALUES(zeroblob(16),x'00')");
  EXPECT_EQ(refusal("UPDATE capture SET binding=x'01' WHERE sealed=0"),
            "immutable capture identity");
  // The open recording is empty and has to continue at 0, but this checkpoint begins at 1. Its 17
  // bytes are the right size for one sample, 5 and 12, so the start is what is wrong.
  EXPECT_EQ(refusal("INSERT INTO checkpoint VALUES(zeroblob(16),1,2,randomblob(16),17,0)"),
            "checkpoint does not continue an open recording");
}

// Lets this test process mount disks of its own, also where it runs for an ordinary user.
bool may_mount() {
  // Enough for a privileged process, and also for a second call, since the process stays in the
  // namespaces it has entered.
  if (unshare(CLONE_NEWNS) == 0) return true;
  // Asked before the change, because afterwards the process has no known user until the maps are
  // written.
  const auto user = getuid();
  const auto group = getgid();
  // Works only while the process has a single thread.
  if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
  // A user who is unknown there could create no files.
  std::ofstream("/proc/self/setgroups") << "deny";
  std::ofstream("/proc/self/uid_map") << user << ' ' << user << " 1";
  std::ofstream("/proc/self/gid_map") << group << ' ' << group << " 1";
  return true;
}

bool mount_small_disk(const std::filesystem::path& folder, const char* options) {
  std::filesystem::create_directories(folder);
  // Mounts are made private first, so that the small disk does not appear in the rest of the
  // system. Each step runs only if the one before succeeded.
  return may_mount() && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
         mount("tmpfs", folder.c_str(), "tmpfs", 0, options) == 0;
}

TEST_F(RecordingFilesTest, StartsOnlyWhereASecondOfAudioFits) {
  // 76k are 77,824 bytes, less than the 80,012 that a file with one second of audio takes.
  if (!mount_small_disk(root, "size=76k")) GTEST_SKIP() << "may not mount a file system";
  EXPECT_EQ(start_recording(root, job, test::owner_of(job)).error(),
            RecordingError::InsufficientSpace);
  // The space is checked before anything is created, so a refused start leaves no database.
  EXPECT_FALSE(std::filesystem::exists(root / kDatabaseName));
  // Frees the folder, so that the fixture can delete it.
  umount(root.c_str());
}

TEST_F(RecordingFilesTest, KeepsWhatFitsOnAFullDisk) {
  // Room for 13 files of a second at the very most, and the database needs some of it.
  if (!mount_small_disk(root, "size=1m")) GTEST_SKIP() << "may not mount a file system";
  auto capture = start();
  // The speaker hears of it while speaking.
  std::optional<std::uint64_t> stopped;
  std::uint64_t fed = 0;
  // The limit of ten minutes ends the loop if the full disk is never noticed.
  for (; !stopped && fed < 600 * kSampleRate; fed += 320) {
    stopped = capture.feed(audio(fed, 320), SampleTag::Speech);
    // A short pause after each second of audio lets the writer run into the full disk while
    // samples still come.
    if (fed % kSampleRate == 0) usleep(5'000);
  }
  ASSERT_TRUE(stopped);
  EXPECT_GE(*stopped, 4 * kSampleRate);

  auto closed = close_recording(std::move(capture), RecordingEnd::DeviceStopped);
  ASSERT_FALSE(closed);
  // Two errors are told: that the writer failed, and why it did.
  EXPECT_EQ(closed.error().error, RecordingError::WriterFailed);
  EXPECT_EQ(closed.error().writer_error, RecordingError::InsufficientSpace);
  ASSERT_TRUE(closed.error().verification);
  // The failure still carries a verdict on what was kept, and that reaches exactly to the position
  // the speaker was told.
  EXPECT_EQ(closed.error().verification->usable_end, *stopped);
  EXPECT_THAT(closed.error().verification->gaps, testing::Contains(Gap(RejectedAt{*stopped})));
  auto window = read(0);
  ASSERT_TRUE(window);
  EXPECT_EQ(window->samples, audio(0, *stopped));
  EXPECT_EQ(window->end_state, RecordingWindowEnd::Incomplete);
  umount(root.c_str());
}

}  // namespace
}  // namespace quillvox::recordings
