// Kills a recording in the middle and looks what is left.
//
//   crash      ten seconds of audio in real time, then SIGKILL
//   visitors   the same, while the recorder also removes and checks other recordings
//              and another program opens and closes the database
//   measure    prints what recording costs; not a test
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <string_view>
#include <thread>

#include "base/sqlite.h"
#include "spoken.h"
#include "store/recordings/recording_files.h"
#include "support/temporary_folder.h"

namespace quillvox::recordings {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// One piece every 20 ms makes 16,000 samples a second, the speed of real speech.
constexpr std::size_t kPiece = 320;
constexpr double kMostLost = 3;  // seconds; one is the plan, the rest is for a busy machine

// Also used in the recorder's process. There a failure ends in a normal exit, which the parent
// notices because it expects a death by signal.
void expect(bool condition, const char* what) {
  if (condition) return;
  std::fprintf(stderr, "FAILED: %s\n", what);
  std::exit(1);
}

// Speaks until it is killed, and tells how far it came.
[[noreturn]] void record(const std::filesystem::path& root, const JobRecord& job,
                         std::atomic<std::uint64_t>& fed, bool with_visitors) {
  // Only the calling thread lives on in a forked child, so the recording is started here and not
  // before the fork.
  auto capture = start_recording(root, job, test::owner_of(job));
  expect(capture.has_value(), "the recording starts");
  std::jthread visitor;
  if (with_visitors) {
    visitor = std::jthread([&] {
      while (true) {
        auto other = test::new_job();
        // Nothing was ever recorded under this new identity, and removing it must succeed all the
        // same, about twenty times a second beside the running recording.
        expect(remove_recording(root, other.identity).has_value(), "removing nothing succeeds");
        std::this_thread::sleep_for(50ms);
      }
    });
  }
  // The next time is counted from the last due time and not from now, so a late round is caught up
  // and the average speed holds.
  auto due = Clock::now();
  while (true) {
    // An empty result means that the piece was taken; a position would mean that the recording has
    // stopped.
    expect(!capture->feed(test::audio(fed, kPiece), SampleTag::Speech), "the disk keeps up");
    // Raised after the piece was accepted, so a refused piece is not counted as spoken.
    fed += kPiece;
    std::this_thread::sleep_until(due += 20ms);
  }
}

// The child records and the parent waits, kills it and then judges the files as a program would
// that starts after a crash.
int kill_while_speaking(bool with_visitors) {
  test::TemporaryFolder folder;
  auto root = folder / "spool";
  auto job = test::new_job();
  // Ordinary memory would be copied at the fork. This page stays common to both processes, and the
  // parent can still read the count when the child is dead.
  void* shared = mmap(nullptr, sizeof(std::atomic<std::uint64_t>), PROT_READ | PROT_WRITE,
                      MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  expect(shared != MAP_FAILED, "shared memory");
  auto& fed = *new (shared) std::atomic<std::uint64_t>(0);

  pid_t recorder = fork();
  // The child stays in this call until it dies, so what follows runs in the parent alone.
  if (recorder == 0) record(root, job, fed, with_visitors);
  std::int64_t seen = 0;  // what another program found on disk
  // Without visitors this loop is just the wait of ten seconds. With them the database is opened
  // and closed again in each round.
  for (auto end = Clock::now() + 10s; Clock::now() < end; std::this_thread::sleep_for(100ms)) {
    // The count grows only after the recording has started. 3,200 samples are 0.2 seconds of
    // speech.
    if (!with_visitors || fed < kPiece * 10) continue;
    auto database = base::Sqlite::open(root / kDatabaseName, base::Sqlite::Mode::ReadWrite);
    auto row = database.prepare("SELECT committed FROM capture");
    if (row.step()) seen = row.integer(0);
  }
  kill(recorder, SIGKILL);
  int status = 0;
  waitpid(recorder, &status, 0);
  // A recorder that failed one of its own checks has exited by itself and is caught here.
  expect(WIFSIGNALED(status), "the recorder ran until it was killed");

  auto outcome =
      read_outcome(root, test::owner_of(job), job.identity.capture_key, job.identity.dictation);
  expect(outcome.has_value(), "the recording opens again");
  // Both numbers are positions in samples: 160,000 spoken and 144,000 kept would be one second
  // lost.
  std::uint64_t kept = outcome->verification.usable_end;
  double lost = static_cast<double>(fed - kept) / kSampleRate;
  std::printf("spoken %.2f s, kept %.2f s, lost %.2f s; seen by others %.2f s\n",
              static_cast<double>(fed) / kSampleRate, static_cast<double>(kept) / kSampleRate, lost,
              static_cast<double>(seen) / kSampleRate);
  expect(outcome->verification.verified, "every file is sound");
  // What another connection once read as committed must survive the kill. Without visitors the
  // number stays 0.
  expect(kept >= static_cast<std::uint64_t>(seen), "nothing that was on disk is gone");
  expect(lost <= kMostLost, "little more than the last second is lost");

  RecordingWindowCache cache;
  auto window = read_window(root, test::owner_of(job), job.identity.capture_key,
                            job.identity.dictation, cache, 0);
  // Compares everything in one read, so some ten seconds of audio have to fit into a window of the
  // default length.
  expect(window && window->samples == test::audio(0, kept), "the audio is what was spoken");
  return 0;
}

int measure() {
  test::TemporaryFolder folder;
  auto root = folder / "spool";
  auto job = test::new_job();
  std::vector<double> times;
  {
    // Writes straight from this thread, without the feeding that the second half measures, so that
    // the time of a single checkpoint can be seen.
    auto capture = RecordingFiles::create(
        root, job, pin_capture(root, job.identity.dictation.id, base::FileLock::Kind::Shared));
    CheckpointBuffer second;
    for (std::uint64_t number = 0; number < 1000; ++number) {
      // Each buffer begins where the last one ended, as checkpoints have to follow each other
      // without a hole.
      second.begin(number * kSampleRate);
      second.append(test::audio(second.start(), kSampleRate), SampleTag::Speech);
      // The clock starts after the buffer is filled, so making the audio does not count.
      auto start = Clock::now();
      capture.write_checkpoint(second);
      times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
  }
  double ten_minutes = 0;
  // Must come before the sorting: these are the first 600 checkpoints as they were written, while
  // afterwards they would be the 600 fastest.
  for (int number = 0; number < 600; ++number) ten_minutes += times[number];
  std::sort(times.begin(), times.end());
  std::printf("one checkpoint: median %.2f ms, worst of 1000 %.2f ms\n", times[500], times.back());
  // The sum is in milliseconds. 3,000 of them would print as 3 seconds, which is 0.5 % of 600
  // seconds.
  std::printf("ten minutes of audio: %.2f s of writing, %.2f %% of the time\n", ten_minutes / 1000,
              ten_minutes / 1000 / 600 * 100);

  // All that the recording itself does, from the microphone's thread to the closed recording.
  job = test::new_job();
  auto capture = start_recording(root, job, test::owner_of(job));
  expect(capture.has_value(), "the recording starts");
  auto minute = test::audio(0, 60 * kSampleRate);
  // User and system time of all threads in this process. Sleeping costs nothing here, so the
  // pauses below do not spoil the result.
  auto processor_time = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_utime.tv_sec + usage.ru_stime.tv_sec +
           static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
  };
  double before = processor_time();
  // Ten minutes of audio, a second of it every 10 ms, about a hundred times faster than speech.
  // The pause lets the writing keep up.
  for (int round = 0; round < 600; ++round) {
    expect(!capture->feed(std::span(minute).first(kSampleRate), SampleTag::Speech),
           "the disk keeps up");
    std::this_thread::sleep_for(10ms);
  }
  auto start = Clock::now();
  expect(close_recording(std::move(*capture), RecordingEnd::Stopped).has_value(), "it is closed");
  std::printf("the same with feeding and closing: %.2f s of processor time; closing took %.0f ms\n",
              processor_time() - before,
              std::chrono::duration<double, std::milli>(Clock::now() - start).count());
  return 0;
}

}  // namespace
}  // namespace quillvox::recordings

int main(int count, char** arguments) {
  std::string_view what = count == 2 ? arguments[1] : "";
  if (what == "crash") return quillvox::recordings::kill_while_speaking(false);
  if (what == "visitors") return quillvox::recordings::kill_while_speaking(true);
  if (what == "measure") return quillvox::recordings::measure();
  // Exit code 2 tells a wrong call from a failed check, which ends with 1.
  std::fputs("usage: recording-files-scenario crash | visitors | measure\n", stderr);
  return 2;
}
