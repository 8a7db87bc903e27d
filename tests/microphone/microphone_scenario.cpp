// Recordings from the virtual microphone that tests/support/desktop.py gives with --sound and
// --pipewire.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sndfile.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <latch>
#include <mutex>
#include <thread>

#include "support/eventually.h"
#include "system/microphone/recorder.h"

using namespace quillvox::microphone;
using namespace std::chrono_literals;
using testing::HasSubstr;
using Clock = std::chrono::steady_clock;

namespace {

// The fallback applies only if the variable isn't set.
const std::string kFolder = std::getenv("QUILLVOX_TEST_FOLDER") ?: "/tmp";

void run(const std::string& command) {
  // ASSERT leaves only this helper. A test goes on after a failed command, though it is marked as
  // failed.
  ASSERT_EQ(std::system(command.c_str()), 0) << command;
}

// The process that programs speak to: PulseAudio, or PipeWire's stand-in for it.
const std::string kServer = "$(pgrep -P " + std::to_string(getppid()) + " pulse)";

bool is_pipewire() {
  // The pipeline's status is that of grep: 0 when the name was found.
  return std::system("pactl info | grep -q PipeWire") == 0;
}

std::vector<float> read_wav(const std::string& path) {
  SF_INFO info{};
  auto* file = sf_open(path.c_str(), SFM_READ, &info);
  EXPECT_TRUE(file) << path;
  // The expectation alone wouldn't stop the reads below from using a null file.
  if (!file) return {};
  EXPECT_EQ(info.samplerate, 16000);
  EXPECT_EQ(info.channels, 1);
  std::vector<float> samples(std::size_t(info.frames));
  sf_read_float(file, samples.data(), info.frames);
  sf_close(file);
  return samples;
}

// Plays about 17 s of speech without long pauses and returns once it can be heard. Answers its
// samples.
std::vector<float> speak() {
  const std::string path = kFolder + "/speech.wav";
  run("flite -voice rms -o " + path +
      " -t 'The meeting has been moved to three in the afternoon and the price went up by ten "
      "percent in january. The weather is going to be warm and sunny all weekend, so let me know "
      "if "
      "you have any questions about the contract. I would like to cancel my order and get my money "
      "back, because the package that came this morning was not the one I had asked for.'");
  // Playing goes on in the background while the test records. The loop waits until the server
  // lists the stream, and the half second lets its sound begin.
  run("paplay --device=vmic " + path +
      " & until pactl list short sink-inputs | grep -q .; do sleep 0.05; done; sleep 0.5");
  return read_wav(path);
}

// Compares the shapes of two sounds over the length of the shorter. Loudness cancels out: a sound
// and the same at half its volume give 1. Silence on either side gives 0 rather than a division by
// zero.
double correlation(std::span<const float> a, std::span<const float> b) {
  double ab = 0, aa = 0, bb = 0;
  for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
    ab += double(a[i]) * b[i];
    aa += double(a[i]) * a[i];
    bb += double(b[i]) * b[i];
  }
  return aa > 0 && bb > 0 ? ab / std::sqrt(aa * bb) : 0;
}

// How well the whole of `heard` lies at one place in `spoken`. A gap anywhere would spoil it.
double likeness(std::span<const float> heard, std::span<const float> spoken) {
  // Half a second at 16000 Hz. Finding the place with a short probe is much cheaper than trying
  // the whole recording everywhere.
  constexpr std::size_t kProbe = 8000;
  const std::size_t middle = heard.size() / 2;
  // With at least two probes of sound, the one that starts in the middle fits.
  if (heard.size() < 2 * kProbe) return 0;
  const auto probe = heard.subspan(middle, kProbe);
  std::size_t place = 0;
  double best = 0;
  // Starts at the middle, since the recording can't begin before the speech. If the probe from
  // 40000 fits best at 52000, the recording begins 12000 samples into the speech.
  for (std::size_t i = middle; i + kProbe <= spoken.size(); ++i) {
    const double value = correlation(probe, spoken.subspan(i, kProbe));
    if (value > best) {
      best = value;
      place = i - middle;
    }
  }
  // Judged over the whole length: lost samples would shift all that follows against the speech and
  // lower the value.
  return correlation(heard, spoken.subspan(place));
}

// Shared with the recorder's threads, which may outlive a test that failed.
struct Log {
  void add(const MicrophoneFailure& failure) {
    std::lock_guard lock(mutex);
    // The time is taken here, so that tests can tell how long a failure took to be reported.
    failures.emplace_back(failure, Clock::now());
  }
  std::size_t count() {
    std::lock_guard lock(mutex);
    return failures.size();
  }
  std::mutex mutex;
  std::vector<std::pair<MicrophoneFailure, Clock::time_point>> failures;
};

// Keeps all that it is given, with the times of the first and last chunk. An action may be passed
// that runs once, within the first delivery, to hold the recorder's thread up. Tests read the
// fields without the lock, after stop() has returned an outcome.
class Ear : public SampleSink {
 public:
  explicit Ear(std::function<void()> first = {}) : first_(std::move(first)) {}
  void deliver(const AudioChunk& chunk) override {
    std::lock_guard lock(mutex);
    last = Clock::now();
    if (samples.empty()) first_at = last;
    samples.insert(samples.end(), chunk.samples.begin(),
                   chunk.samples.begin() + std::ptrdiff_t(chunk.frames));
    // Emptied before the call, so later chunks find nothing to run. The lock is held meanwhile, so
    // a blocking action also blocks whoever wants the mutex.
    if (first_) std::exchange(first_, nullptr)();
  }
  std::mutex mutex;
  std::vector<float> samples;
  Clock::time_point first_at, last;

 private:
  std::function<void()> first_;
};

class Microphone : public testing::Test {
 protected:
  std::unique_ptr<Recorder> open(RecorderConfig config = {}) {
    auto recorder = Recorder::open(
        shared_microphones(), {},
        [log = log](const MicrophoneFailure& failure) { log->add(failure); }, config);
    if (recorder) return std::move(*recorder);
    ADD_FAILURE() << recorder.error().text();
    // There is no recorder to return, and an ASSERT can't be used in a function that returns a
    // value.
    std::abort();
  }
  bool fails() {
    return quillvox::tests::eventually([&] { return log->count() > 0; });
  }
  // The recorder works, whatever happened before.
  void expect_recording(Recorder& recorder) {
    auto ear = std::make_shared<Ear>();
    ASSERT_TRUE(recorder.start(ear));
    std::this_thread::sleep_for(300ms);
    const auto outcome = recorder.stop();
    ASSERT_TRUE(outcome) << outcome.error().text();
    EXPECT_TRUE(outcome->clean_end());
    // 3200 samples are 0.2 s of the 0.3 s waited, which leaves time for the start.
    EXPECT_GT(ear->samples.size(), 3200);
  }

  std::shared_ptr<Log> log = std::make_shared<Log>();
};

}  // namespace

TEST_F(Microphone, RecordsWhatIsPlayed) {
  const auto spoken = speak();
  const std::string path = kFolder + "/heard.wav";
  // The probe runs as its own process, with the same recorder that a dictation uses.
  run(CAPTURE_PROBE " 5 " + path);  // fails when anything was dropped
  const auto heard = read_wav(path);
  // 30 ms may be missing at the edges: 80000 - 480 = 79520 samples.
  EXPECT_GE(heard.size(), 5 * 16000 - 480);
  EXPECT_LT(heard.size(), 6 * 16000) << "on a busy machine the probe wakes up late";
  const double value = likeness(heard, spoken);
  std::printf("%.3f s, correlation %.4f\n", double(heard.size()) / 16000, value);
  EXPECT_GT(value, 0.95);
}

// As desktops leave it when the one that was the default is unplugged.
TEST_F(Microphone, LoudspeakerAsDefault) {
  run("pactl set-default-source vmic.monitor");
  expect_recording(*open());
}

TEST_F(Microphone, SuspendedDevice) {
  const auto spoken = speak();
  auto recorder = open();
  auto ear = std::make_shared<Ear>();
  ASSERT_TRUE(recorder->start(ear));
  std::this_thread::sleep_for(3s);
  // PipeWire suspends no device that somebody listens to. There it hears nothing once its cables
  // are pulled out.
  run(is_pipewire()
          ? "for side in FL FR; do pw-link -d testmic:capture_$side Parlomo:input_$side || "
            "exit; done"
          : "pactl suspend-source testmic 1");
  const auto suspended = Clock::now();
  ASSERT_TRUE(fails());
  const auto [failure, at] = log->failures[0];
  std::printf("after %.2f s: %s\n", std::chrono::duration<double>(at - suspended).count(),
              failure.text().c_str());
  // A stall is reported after about five seconds without sound. Much earlier, a short hiccup would
  // end a recording.
  EXPECT_GT(at - suspended, 4900ms);
  EXPECT_LT(at - suspended, 7s);
  EXPECT_THAT(failure.text(), HasSubstr("stopped delivering audio"));
  const auto outcome = recorder->stop();
  // A failure during the recording doesn't cost the sound: stop() still succeeds and names the
  // failure in its outcome.
  ASSERT_TRUE(outcome);
  EXPECT_EQ(outcome->failure.value().kind, MicrophoneFailureKind::Stalled);
  EXPECT_GT(likeness(ear->samples, spoken), 0.95);
  // Time for a second report, which must not come.
  std::this_thread::sleep_for(200ms);
  EXPECT_EQ(log->count(), 1);
}

TEST_F(Microphone, LostDevice) {
  run("pactl load-module module-null-sink sink_name=other >/dev/null");
  run("pactl load-module module-remap-source master=other.monitor source_name=othermic >/dev/null");
  auto recorder = open();
  auto ear = std::make_shared<Ear>();
  ASSERT_TRUE(recorder->start(ear));
  std::this_thread::sleep_for(500ms);
  const auto unplugged = Clock::now();
  run("pactl unload-module module-remap-source");
  ASSERT_TRUE(fails());
  const auto [failure, at] = log->failures[0];
  std::printf("after %.3f s: %s\n", std::chrono::duration<double>(at - unplugged).count(),
              failure.text().c_str());
  // A lost device is noticed at once, well before the five seconds that a silent one takes.
  EXPECT_LT(at - unplugged, 1s);
  EXPECT_EQ(failure.kind, MicrophoneFailureKind::DeviceLost);
  EXPECT_THAT(failure.text(), HasSubstr(") disconnected "));
  const auto outcome = recorder->stop();
  ASSERT_TRUE(outcome);
  EXPECT_LT(ear->last, at + 100ms);  // no other microphone took over
  EXPECT_EQ(log->count(), 1);
}

TEST_F(Microphone, LostServer) {
  // Drops the leading "unix:", as the module below wants the bare path. The variable must be set.
  const std::string socket = std::string(std::getenv("PULSE_SERVER")).substr(5);
  const std::string server =
      is_pipewire() ? "pipewire-pulse"
                    : "pulseaudio -n --daemonize=no --use-pid-file=no --exit-idle-time=-1 "
                      "--disable-shm=yes -L 'module-native-protocol-unix socket=" +
                          socket + " auth-anonymous=1'";
  auto recorder = open();
  ASSERT_TRUE(recorder->start(std::make_shared<Ear>()));
  // The connection breaks, which is reported as an invalid stream and not as a lost device.
  run("kill " + kServer);
  ASSERT_TRUE(fails());
  EXPECT_EQ(log->failures[0].first.kind, MicrophoneFailureKind::StreamInvalidated);
  recorder.reset();
  // With the server dead, closing must not wait for it or leave the microphone marked as in use.
  EXPECT_FALSE(microphone_held());

  const auto refused = Recorder::open(shared_microphones(), {}, {});
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().kind, MicrophoneFailureKind::DeviceUnavailable)
      << refused.error().text();

  // A new server on the old socket: the next opening finds it.
  run(server +
      " >/dev/null 2>&1 & load() { until pactl load-module $@ >/dev/null 2>&1; do sleep 0.05; "
      "done; }; "
      "load module-null-sink sink_name=vmic; "
      "load module-remap-source master=vmic.monitor source_name=testmic; "
      "pactl set-default-source testmic");
  // Opened directly, as the fixture's open() would abort the whole program on an error.
  auto again = Recorder::open(shared_microphones(), {}, {});
  EXPECT_TRUE(again) << again.error().text();
}

TEST_F(Microphone, HungServer) {
  RecorderConfig config;
  // Shortened, so that the test needn't sit through the usual limits.
  config.open_timeout = config.close_timeout = 300ms;
  auto recorder = open(config);
  // A stopped process keeps its connections open but answers nothing, so only a time limit can end
  // the wait. The first recorder had to be opened before this.
  run("kill -STOP " + kServer);
  const auto late = Recorder::open(shared_microphones(), {}, {}, config);
  ASSERT_FALSE(late);
  EXPECT_EQ(late.error().kind, MicrophoneFailureKind::OpenTimedOut);
  EXPECT_EQ(recorder->close().error().kind, MicrophoneFailureKind::CloseTimedOut);
  // The close that gave up hasn't finished, and until it does the microphone counts as held.
  EXPECT_TRUE(microphone_held());
  run("kill -CONT " + kServer);
  // Nobody calls close() again: the pending one completes once the server answers.
  EXPECT_TRUE(quillvox::tests::eventually([] { return !microphone_held(); }));
  expect_recording(*open());
}

TEST_F(Microphone, SuspendedProcess) {
  // Two recorders share one log. Only the first is recording when the process is stopped; the
  // other shows that an idle one takes no harm.
  auto recording = open(), idle = open();
  expect_recording(*idle);
  auto ear = std::make_shared<Ear>();
  ASSERT_TRUE(recording->start(ear));
  std::this_thread::sleep_for(500ms);
  const auto self = std::to_string(getpid());
  // A shell in the background does it, since a stopped process can't wake itself.
  run("(kill -STOP " + self + "; sleep 6; kill -CONT " + self + ") &");
  ASSERT_TRUE(fails());
  const auto failure = log->failures[0].first;
  std::printf("%s\n", failure.text().c_str());
  EXPECT_EQ(failure.kind, MicrophoneFailureKind::Stalled);
  // The final point allows for 6.0 up to 6.9 seconds.
  EXPECT_THAT(failure.detail, HasSubstr("the process was suspended for 6."));
  ASSERT_TRUE(recording->stop());
  // At least 0.3 s of the half second before the stop must be kept.
  EXPECT_GT(ear->samples.size(), 4800);

  std::this_thread::sleep_for(200ms);
  expect_recording(*idle);
  // One entry for both recorders, so the idle one reported nothing.
  EXPECT_EQ(log->count(), 1);
}

TEST_F(Microphone, BlockedSink) {
  auto recorder = open();
  // Shared and captured by value, because the blocked thread may still use them when the test's
  // own variables are gone.
  auto entered = std::make_shared<std::latch>(1), go_on = std::make_shared<std::latch>(1);
  ASSERT_TRUE(recorder->start(std::make_shared<Ear>([=] {
    entered->count_down();
    go_on->wait();
  })));
  // From here on the sink is known to be inside its delivery and to stay there.
  entered->wait();
  const auto begun = Clock::now();
  const auto outcome = recorder->stop();
  const auto stopped = Clock::now();
  // Unlike a stalled device, a sink that doesn't return leaves stop() without an outcome, only
  // with an error.
  ASSERT_FALSE(outcome);
  EXPECT_EQ(outcome.error().kind, MicrophoneFailureKind::SinkStalled);
  EXPECT_TRUE(recorder->close());
  const auto closed = Clock::now();
  std::printf("stop %.2f s, close %.2f s\n", std::chrono::duration<double>(stopped - begun).count(),
              std::chrono::duration<double>(closed - stopped).count());
  // stop() gives the sink about five seconds and then returns without it.
  EXPECT_LT(stopped - begun, 5500ms);
  EXPECT_LT(closed - stopped, 6s);
  // A new recorder works while the old sink is still blocked.
  auto next = open();
  expect_recording(*next);
  // Released last, so that the waiting thread can end.
  go_on->count_down();
}

TEST_F(Microphone, SlowSink) {
  const auto spoken = speak();
  const auto seconds_since = [](Clock::time_point begin) {
    return std::chrono::duration<double>(Clock::now() - begin).count();
  };
  const auto opening = Clock::now();
  auto recorder = open();
  const auto opened = Clock::now();
  // The first delivery takes 8 of the 10 seconds. What is recorded meanwhile has to be buffered
  // and handed over afterwards.
  auto ear = std::make_shared<Ear>([] { std::this_thread::sleep_for(8s); });
  ASSERT_TRUE(recorder->start(ear));
  std::this_thread::sleep_for(10s);
  // The true length of the recording isn't known exactly, so it is bounded: from after the opening
  // to before the stop, and from before the opening to after the stop.
  const double shortest = seconds_since(opened);
  const auto outcome = recorder->stop();
  const double longest = seconds_since(opening);
  ASSERT_TRUE(outcome);
  EXPECT_TRUE(outcome->clean_end());
  const double value = likeness(ear->samples, spoken);
  const double recorded = double(ear->samples.size()) / 16000;
  std::printf("%.3f s of %.3f s, correlation %.4f\n", recorded, shortest, value);
  EXPECT_GT(recorded, shortest - 0.1);
  EXPECT_LT(recorded, longest + 0.1);
  // The length alone wouldn't show sound that was lost and replaced; the likeness does.
  EXPECT_GT(value, 0.95);
  EXPECT_EQ(log->count(), 0);
}

TEST_F(Microphone, Latency) {
  shared_microphones().list_input_devices();  // connected, as in a program that runs
  std::vector<double> opened, first, last, stopped, closed;
  const auto since = [](Clock::time_point from, Clock::time_point to) {
    return std::chrono::duration<double, std::milli>(to - from).count();
  };
  for (int i = 0; i < 20; ++i) {
    const auto begun = Clock::now();
    auto recorder = open();
    opened.push_back(since(begun, Clock::now()));
    auto ear = std::make_shared<Ear>();
    ASSERT_TRUE(recorder->start(ear));
    // Each round waits 1 ms longer, up to 319 ms, so the stops don't all fall at the same point
    // between two chunks.
    std::this_thread::sleep_for(300ms + i * 1ms);
    const auto stop = Clock::now();
    ASSERT_TRUE(recorder->stop());
    stopped.push_back(since(stop, Clock::now()));
    const auto close = Clock::now();
    ASSERT_TRUE(recorder->close());
    closed.push_back(since(close, Clock::now()));
    first.push_back(since(begun, ear->first_at));
    // Negative when the last chunk came before the stop.
    last.push_back(since(stop, ear->last));
  }
  const auto median = [](std::vector<double>& values) {
    // Puts the eleventh smallest of the 20 values in its place, the upper of the two middle ones,
    // without sorting the rest. It reorders the vector, so the rounds no longer match between the
    // lists.
    std::nth_element(values.begin(), values.begin() + 10, values.end());
    return values[10];
  };
  std::printf(
      "medians of 20 in ms: open returns %.1f, open to first chunk %.1f, stop to last chunk %.1f, "
      "stop returns %.1f, close returns %.1f\n",
      median(opened), median(first), median(last), median(stopped), median(closed));
  // Medians, so that a few slow rounds on a busy machine don't fail the test.
  EXPECT_LT(median(first), 300);
  EXPECT_LT(median(stopped), 200);
}
