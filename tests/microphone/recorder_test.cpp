/*
 * Runs a Recorder through opening, recording, stopping, failing and closing against a
 * ScriptedBackend, which plays the microphone. A test sets the fixture's backend, options and
 * config first, then calls open() and start() and scripts the device with hear(), lose() or
 * fail(). Those calls only queue work on the backend's single thread, so settle() is needed
 * wherever the test's next step depends on their effect. Samples return through a Collector and
 * failures through Notes, both filled on other threads, so tests read samples after the stop and
 * wait for failures with eventually().
 */
#include "system/microphone/recorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <latch>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "microphone/scripted_backend.h"
#include "support/eventually.h"

using namespace quillvox::microphone;
using namespace std::chrono_literals;
using quillvox::tests::eventually;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Kind = MicrophoneFailureKind;

// The hook runs before the samples are stored, so a hook that throws keeps its chunk out of
// samples, and one that blocks holds the chunk back.
class Collector : public SampleSink {
 public:
  explicit Collector(std::function<void()> each = {}) : each_(std::move(each)) {}
  void deliver(const AudioChunk& chunk) override {
    if (each_) each_();
    // Takes chunk.frames samples and not the whole span, so that anything the chunk holds beyond
    // its real frames can't reach a comparison.
    samples.insert(samples.end(), chunk.samples.begin(),
                   chunk.samples.begin() + std::ptrdiff_t(chunk.frames));
  }
  std::vector<float> samples;  // to be read after the stop

 private:
  std::function<void()> each_;
};

std::vector<float> frames(std::size_t count, float value) {
  return std::vector<float>(count, value);
}

// Outlives the test: a failure handler may run after the recorder is gone.
struct Notes {
  void add(const MicrophoneFailure& failure) {
    std::lock_guard lock(mutex);
    failures.push_back(failure);
  }
  std::mutex mutex;
  std::vector<MicrophoneFailure> failures;
};

class RecorderTest : public testing::Test {
 protected:
  // With 100 frames to a chunk the tests can count deliveries: 250 frames make two whole chunks,
  // and the other 50 come out when the recording stops.
  RecorderTest() { options.frames_per_chunk = 100; }

  void open() {
    // The handler holds its own shared_ptr to the notes and nothing of the fixture, so a late call
    // still finds a live mutex.
    auto opened = Recorder::open(
        backend, options, [notes = notes](auto& failure) { notes->add(failure); }, config);
    ASSERT_TRUE(opened) << opened.error().text();
    // When a test opens again, the former recorder is destroyed here, after the new one has
    // opened. Its stream must be gone by then, because the end of a stream clears the backend's
    // one listener.
    recorder = std::move(*opened);
  }
  std::shared_ptr<Collector> start(std::function<void()> each = {}) {
    auto sink = std::make_shared<Collector>(std::move(each));
    auto started = recorder->start(sink);
    EXPECT_TRUE(started) << started.error().text();
    return sink;
  }
  // Expects the opening to fail and gives back the reason. The handler fails the test, since a
  // refused opening has to be told by the result alone. If the opening succeeds the answer is
  // empty, and the caller's value() throws.
  std::optional<MicrophoneFailure> refusal() {
    auto opened = Recorder::open(
        backend, options, [](auto&) { ADD_FAILURE(); }, config);
    if (opened) return {};
    return opened.error();
  }
  std::vector<MicrophoneFailure> failures() {
    // Copies under the lock, because the handler may be adding a failure at the same moment.
    std::lock_guard lock(notes->mutex);
    return notes->failures;
  }

  std::shared_ptr<Notes> notes = std::make_shared<Notes>();
  ScriptedBackend backend;
  RecorderOptions options;
  RecorderConfig config;
  // Declared after the backend and so destroyed before it: the end of a stream is posted to the
  // backend's thread, which must still be there.
  std::unique_ptr<Recorder> recorder;
};

}  // namespace

TEST_F(RecorderTest, EachRecordingHoldsWhatWasSpokenInItsTime) {
  open();
  backend.hear(frames(30, 0.1f));  // spoken while the program was still getting ready
  // Makes sure that the 30 frames arrive before start(), so the test really covers samples heard
  // ahead of the recording.
  backend.settle();
  auto first = start();
  backend.hear(frames(250, 0.2f));
  auto outcome = recorder->stop();
  ASSERT_TRUE(outcome) << outcome.error().text();
  EXPECT_TRUE(outcome->clean_end());
  // 30 early frames and 250 later ones, delivered as 100, 100 and a last chunk of 80.
  EXPECT_EQ(outcome->frames_delivered, 280);
  auto expected = frames(30, 0.1f);
  expected.resize(280, 0.2f);
  EXPECT_EQ(first->samples, expected);
  // The recorder has let go of the sink once stop() returns, which is why the samples can be read
  // without a lock.
  EXPECT_EQ(first.use_count(), 1);

  backend.hear(frames(50, 0.3f));
  backend.settle();
  auto second = start();
  backend.hear(frames(100, 0.4f));
  ASSERT_TRUE(recorder->stop());
  // The 50 frames of 0.3 belong to neither recording: what is heard between a stop and the next
  // start is thrown away.
  EXPECT_EQ(second->samples, frames(100, 0.4f));
  EXPECT_EQ(recorder->stop().error().kind, Kind::NotRecording);
}

TEST_F(RecorderTest, PicksTheWantedChannel) {
  backend.channels = 2;
  const auto record = [&](std::optional<std::uint16_t> channel) {
    options.channel = channel;
    open();
    auto sink = start();
    // Two interleaved frames, (0.5, 0.25) and (1, -1). Their means are 0.375 and 0, while channel
    // 1 alone gives 0.25 and -1.
    backend.hear({0.5f, 0.25f, 1, -1});
    EXPECT_TRUE(recorder->stop());
    // Ends this stream before the next open(). Otherwise its end would be queued behind the new
    // opening and take away the new listener.
    recorder.reset();
    return sink->samples;
  };
  EXPECT_THAT(record({}), ElementsAre(0.375f, 0)) << "the mean of both";
  EXPECT_THAT(record(1), ElementsAre(0.25f, -1));
}

// Each case changes one thing in otherwise working settings and compares the full text of the
// answer. The longest chunk is 10 s, which is 160000 frames at 16000 Hz; that many still open, and
// one more is refused.
TEST_F(RecorderTest, RefusesWhatTheDeviceCannotDo) {
  struct {
    std::function<void(RecorderOptions&, ScriptedBackend&)> change;
    std::string text;
  } const cases[] = {
      {[](auto& o, auto&) { o.sample_rate = 999; },
       "the requested format is not supported: sample_rate 999 Hz is outside 1000..=768000 Hz"},
      {[](auto& o, auto&) { o.frames_per_chunk = 0; },
       "the requested format is not supported: frames_per_chunk must be at least 1"},
      {[](auto& o, auto&) { o.frames_per_chunk = 160000; }, "opened"},
      {[](auto& o, auto&) { o.frames_per_chunk = 160001; },
       "USB Mic (Scripted) cannot deliver the requested format: frames_per_chunk 160001 is more "
       "than 10 s at 16000 Hz"},
      {[](auto& o, auto&) { o.channel = 1; },
       "USB Mic (Scripted) has no such channel: channel 1 requested; the device has 1 (numbered "
       "from 0)"},
      {[](auto&, auto& b) { b.channels = 0; },
       "USB Mic (Scripted) reported an error: the device reports 0 channels at 16000 Hz"},
      {[](auto&, auto& b) {
         b.refusal = {BackendErrorKind::DeviceBusy, "taken"};
       },
       "the input device is in use by another application: taken"},
      {[](auto&, auto& b) { b.allowed = false; },
       "microphone access was denied: microphone access is switched off (Settings > Privacy > "
       "Microphone)"},
  };
  for (const auto& [change, text] : cases) {
    // A new backend and new options for each case, so that no change carries over into the next.
    ScriptedBackend microphone;
    RecorderOptions wanted;
    change(wanted, microphone);
    auto opened = Recorder::open(microphone, wanted, [](auto&) { ADD_FAILURE(); });
    EXPECT_EQ(opened ? "opened" : opened.error().text(), text);
  }
}

TEST_F(RecorderTest, GivesUpOnAnOpeningAndReleasesWhatOpensLate) {
  config.open_timeout = 50ms;
  backend.answers_open = false;
  // The timeout of 50 ms shows up as 0.1 s because the text has one decimal.
  EXPECT_EQ(refusal().value().text(),
            "the input device did not finish opening in time: no result within 0.1 s");
  // The device answers after the recorder has given up. Nobody is left to close that stream, so
  // the opening itself has to see to its release.
  backend.answer_open();
  EXPECT_TRUE(eventually([] { return !microphone_held(); }));
}

TEST_F(RecorderTest, GivesUpAnOpeningThatNobodyWantsAnyMore) {
  backend.answers_open = false;
  // With no answer from the device and nobody wanting the result, the opening ends with the same
  // kind as a timeout, but long before open_timeout has passed.
  options.wanted = [] { return false; };
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(refusal().value().kind, Kind::OpenTimedOut);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, config.open_timeout);
}

TEST_F(RecorderTest, DoesNotTrustAnOpeningThatTheSystemSleptThrough) {
  backend.answers_open = false;
  // refusal() blocks until the opening is decided, so it needs a thread of its own. The jthread
  // joins at the end of the test, before the fixture goes away.
  std::jthread opener(
      [&] { EXPECT_EQ(refusal().value().detail, "input invalidated during open"); });
  // The invalidation must fall into the opening, so wait until the microphone counts as held. The
  // good answer that follows it must no longer be accepted.
  ASSERT_TRUE(eventually([] { return microphone_held(); }));
  invalidate_inputs();
  backend.answer_open();
}

TEST_F(RecorderTest, ReportsALostDeviceOnceAndKeepsWhatWasSaid) {
  // The same DeviceUnavailable is told as a lost device or as a denied permission, depending on
  // whether access is still allowed when it is reported.
  struct {
    BackendErrorKind reported;
    bool allowed;
    Kind kind;
  } const cases[] = {
      {BackendErrorKind::DeviceUnavailable, true, Kind::DeviceLost},
      {BackendErrorKind::DeviceUnavailable, false, Kind::PermissionDenied},
      {BackendErrorKind::DeviceInvalidated, true, Kind::StreamInvalidated},
      {BackendErrorKind::Other, true, Kind::Backend},
  };
  std::size_t reports = 0;
  for (const auto& [reported, allowed, kind] : cases) {
    backend.allowed = true;
    open();
    auto sink = start();
    backend.hear(frames(150, 0.5f));
    // Access may change only after the opening and the 150 frames are through, so that the failure
    // alone meets the new setting.
    backend.settle();
    backend.allowed = allowed;
    backend.fail({reported, "gone"});
    // A second error on the same stream must not reach the handler; the count is checked again
    // after close().
    backend.fail({BackendErrorKind::Other, "again"});
    ++reports;
    ASSERT_TRUE(eventually([&] { return failures().size() == reports; }));
    auto outcome = recorder->stop();
    ASSERT_TRUE(outcome);
    EXPECT_EQ(outcome->failure.value().kind, kind);
    EXPECT_THAT(outcome->failure->detail, HasSubstr("gone"));
    // One whole chunk and the 50 frames after it: the loss doesn't cost the part of a chunk that
    // was still waiting.
    EXPECT_EQ(sink->samples, frames(150, 0.5f));
    EXPECT_EQ(recorder->start(sink).error().kind, kind);
    EXPECT_TRUE(eventually([] { return !microphone_held(); }));  // released without being closed
    EXPECT_TRUE(recorder->close());
    EXPECT_EQ(failures().size(), reports);
  }
}

TEST_F(RecorderTest, ALossAfterTheLastSampleDoesNotSpoilTheRecording) {
  open();
  // The 10 frames fill no chunk, so the hook first runs while stop() delivers the rest. It waits
  // until the failure has been noted, which puts the loss after the last sample but before the end
  // of stop().
  start([&] {
    backend.fail({BackendErrorKind::DeviceUnavailable, "gone"});
    EXPECT_TRUE(eventually([&] { return failures().size() == 1; }));
  });
  backend.hear(frames(10, 0.5f));  // no whole chunk: delivered at the end
  auto outcome = recorder->stop();
  ASSERT_TRUE(outcome);
  EXPECT_TRUE(outcome->clean_end());
}

TEST_F(RecorderTest, NoticesADeviceThatFallsSilent) {
  config.device_poll_interval = 5ms;
  config.callback_stall_timeout = 300ms;
  open();
  auto sink = start();
  backend.hear(frames(10, 0.5f));
  ASSERT_TRUE(eventually([&] { return failures().size() == 1; }));
  EXPECT_EQ(failures()[0].kind, Kind::Stalled);
  // The text begins with the measured seconds, which vary, so the match starts at their unit. The
  // one callback is the single hear().
  EXPECT_THAT(failures()[0].detail,
              HasSubstr("s during a recording, after 1 callbacks (bound 0.3 s)"));
  EXPECT_EQ(recorder->stop()->failure.value().kind, Kind::Stalled);
  EXPECT_EQ(sink->samples.size(), 10);

  // Nothing is heard after this second opening, so the limit for the first audio applies, even
  // without a recording, and the kind is NoAudio instead of Stalled.
  config.first_audio_timeout = 50ms;
  open();
  ASSERT_TRUE(eventually([&] { return failures().size() == 2; }));
  EXPECT_EQ(failures()[1].kind, Kind::NoAudio);
}

TEST_F(RecorderTest, SilenceBetweenRecordingsIsNoFailure) {
  config.device_poll_interval = 5ms;
  config.callback_stall_timeout = 300ms;
  open();
  start();
  backend.hear(frames(10, 0.5f));
  EXPECT_TRUE(recorder->stop()->clean_end());
  // More than twice the stall timeout, so a stall check that also ran between recordings would
  // have reported by now.
  std::this_thread::sleep_for(700ms);
  start();
  backend.hear(frames(10, 0.5f));
  EXPECT_TRUE(recorder->stop()->clean_end());
  EXPECT_TRUE(failures().empty());
}

TEST_F(RecorderTest, StopsThoughTheLastSamplesNeverCome) {
  config.pause_ack_timeout = 50ms;
  backend.answers_finish = false;
  open();
  auto sink = start();
  backend.hear(frames(10, 0.5f));
  // The backend won't confirm the end in this test, so the frames have to be in before stop() is
  // called.
  backend.settle();
  auto outcome = recorder->stop();
  ASSERT_TRUE(outcome);
  // stop() still succeeds after waiting for pause_ack_timeout; the missing confirmation is put
  // into the outcome, and the 10 frames are kept.
  EXPECT_EQ(outcome->failure.value().detail,
            "the audio callback did not run for 0.1 s while stopping");
  EXPECT_EQ(sink->samples.size(), 10);
}

TEST_F(RecorderTest, AThrowingSinkEndsTheRecordingOnly) {
  open();
  int chunks = 0;
  start([&] {
    // Throws on the third chunk before it is stored, so 200 of the 1000 frames count as delivered.
    // The recorder stays usable, and the failure handler isn't called.
    if (++chunks == 3) throw std::runtime_error("full");
  });
  backend.hear(frames(1000, 0.5f));
  auto outcome = recorder->stop();
  ASSERT_TRUE(outcome);
  EXPECT_EQ(outcome->sink_error, "full");
  EXPECT_EQ(outcome->frames_delivered, 200);

  auto next = start();
  backend.hear(frames(100, 0.25f));
  EXPECT_TRUE(recorder->stop()->clean_end());
  EXPECT_EQ(next->samples, frames(100, 0.25f));
  EXPECT_TRUE(failures().empty());
}

TEST_F(RecorderTest, ASlowSinkLosesNothingUntilTheBufferIsFull) {
  // The timeout also sets the size of the buffer: 5 s at 16000 Hz.
  config.delivery_stall_timeout = 5s;  // 80,000 frames
  open();
  std::latch entered(1), go_on(1);
  bool waited = false;
  auto sink = start([&] {
    // Just the first chunk blocks; later ones pass straight through.
    if (std::exchange(waited, true)) return;
    entered.count_down();
    go_on.wait();
  });
  backend.hear(frames(100, 0.5f));
  // The first 100 frames have now left the buffer, so the next 80000 fill it exactly and the last
  // 70 find no room. That gives 80100 delivered and 70 dropped.
  entered.wait();
  backend.hear(frames(80000, 0.25f));
  backend.hear(frames(70, 0.5f));
  // The sink may go on only after all frames have arrived, or it would make room for the last 70.
  backend.settle();
  go_on.count_down();
  auto outcome = recorder->stop();
  ASSERT_TRUE(outcome);
  EXPECT_EQ(outcome->dropped_frames, 70);
  EXPECT_FALSE(outcome->clean_end());
  EXPECT_EQ(sink->samples.size(), 80100);
}

TEST_F(RecorderTest, AHoleIsCountedAndKeepsItsPlace) {
  open();
  auto sink = start();
  backend.lose(7);  // nothing was heard yet, so nothing is missing
  backend.hear(frames(2, 0.5f));
  backend.lose(3);
  backend.hear(frames(1, 0.5f));
  auto outcome = recorder->stop();
  // Counts the holes and not the lost frames: three frames are missing, but it was one overrun.
  // Zeros stand in their place, so later samples keep their time.
  EXPECT_EQ(outcome->overruns, 1);
  EXPECT_THAT(sink->samples, ElementsAre(0.5f, 0.5f, 0, 0, 0, 0.5f));
}

TEST_F(RecorderTest, IsNotHeldUpByAStuckSink) {
  config.pause_ack_timeout = 500ms;  // a busy machine takes its time
  config.stop_deadline = 1s;
  config.delivery_exit_timeout = 50ms;
  open();
  // Shared and captured by value, because the sink's thread may still be using the latches when
  // the test body has ended.
  auto entered = std::make_shared<std::latch>(1), go_on = std::make_shared<std::latch>(1);
  // Only a weak reference is kept, so that expired() tells when the recorder's side has given up
  // the sink.
  std::weak_ptr<Collector> sink = start([=] {
    entered->count_down();
    go_on->wait();
  });
  backend.hear(frames(100, 0.5f));
  entered->wait();
  backend.hear(frames(100, 0.5f));
  const auto stopped = recorder->stop();
  ASSERT_FALSE(stopped);
  EXPECT_EQ(stopped.error().kind, Kind::SinkStalled);
  EXPECT_TRUE(recorder->close());
  recorder.reset();
  // Even with the recorder destroyed, the sink stays alive as long as a call to it is running. It
  // goes once the latch lets that call return.
  EXPECT_FALSE(sink.expired());
  go_on->count_down();
  EXPECT_TRUE(eventually([&] { return sink.expired(); }));
}

TEST_F(RecorderTest, TheSinkMayCloseTheRecorderButNotStopIt) {
  open();
  std::atomic<bool> closed = false;
  start([&] {
    // stop() waits for the delivery to finish, so from inside a delivery it would wait for itself;
    // it is refused instead. close() is allowed there and ends the delivery thread.
    EXPECT_EQ(recorder->stop().error().kind, Kind::StopFromSink);
    EXPECT_TRUE(recorder->close());
    closed = true;
  });
  backend.hear(frames(100, 0.5f));
  ASSERT_TRUE(eventually([&] { return closed.load(); }));
  EXPECT_EQ(recorder->stop().error().detail, "the delivery thread exited");
}

TEST_F(RecorderTest, TheFailureHandlerMayDropTheRecorder) {
  std::latch ready(1);
  std::atomic<bool> dropped = false;
  auto opened = Recorder::open(backend, options, [&](auto&) {
    // Holds back a handler that runs early until the recorder has been assigned, since both touch
    // the same pointer.
    ready.wait();
    // Destroys the recorder from within its own handler, so its destructor must not wait for this
    // call to return.
    recorder.reset();
    dropped = true;
  });
  recorder = std::move(*opened);
  ready.count_down();
  backend.fail({});
  EXPECT_TRUE(eventually([&] { return dropped.load(); }));
}

TEST_F(RecorderTest, SaysWhenTheMicrophoneMayStillBeHeld) {
  config.close_timeout = 20ms;
  backend.confirms_release = false;
  open();
  const auto closed = recorder->close();
  // The first close() reports that no release was confirmed in time. The second succeeds although
  // the microphone is still held, so microphone_held() is what tells the real state.
  ASSERT_FALSE(closed);
  EXPECT_EQ(closed.error().kind, Kind::CloseTimedOut);
  EXPECT_TRUE(microphone_held());
  EXPECT_TRUE(recorder->close());  // once is enough
  backend.confirm_release();
  // The release is only queued until the backend's thread gets to it.
  backend.settle();
  EXPECT_FALSE(microphone_held());
}
