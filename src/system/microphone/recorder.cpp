// One recorder has two threads. The delivery thread takes the queued audio, converts it and calls
// the sink. The watch thread runs the watchdog and deals with the first failure, wherever it came
// from. Audio and the device's events come from the back end's thread. All of them meet in
// `Capture`, under its one mutex.
#include "system/microphone/recorder.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <numeric>
#include <stdexcept>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "base/thread.h"
#include "base/time.h"
#include "system/microphone/log.h"
#include "system/microphone/recording_report.h"
#include "system/microphone/resampler.h"
#include "system/microphone/watchdog.h"

namespace quillvox::microphone {
namespace {

using base::LogLevel;
using base::MonotonicTime;
using std::chrono::nanoseconds;

// Counts from before the back end is asked until its released(), so an input that outlasts close()
// still counts as held.
std::atomic<int> held_inputs = 0;
// open() compares it before and after, to notice an invalidation in between.
std::atomic<std::uint64_t> input_generation = 0;

MonotonicTime now() {
  return std::chrono::steady_clock::now();
}

// What can be judged without a device. The bounds belong to the range: 1000 Hz passes, 999 Hz
// doesn't. What depends on the device follows in check_format().
std::optional<MicrophoneFailure> check(const RecorderOptions& options) {
  constexpr std::uint32_t kLeastRate = 1000, kGreatestRate = 768000;
  if (options.sample_rate < kLeastRate || options.sample_rate > kGreatestRate) {
    return MicrophoneFailure{MicrophoneFailureKind::UnsupportedFormat,
                             "sample_rate " + std::to_string(options.sample_rate) +
                                 " Hz is outside " + std::to_string(kLeastRate) +
                                 "..=" + std::to_string(kGreatestRate) + " Hz"};
  }
  if (options.frames_per_chunk == 0) {
    return MicrophoneFailure{MicrophoneFailureKind::UnsupportedFormat,
                             "frames_per_chunk must be at least 1"};
  }
  return {};
}

}  // namespace

// Owned jointly by the recorder, the back end as its listener, and both threads. So it can outlive
// the recorder when a sink or the platform doesn't return in time.
class Recorder::Capture final : public InputListener, public std::enable_shared_from_this<Capture> {
 public:
  Capture(Microphones& backend, RecorderOptions options, FailureHandler on_failure,
          RecorderConfig config)
      : backend_(backend),
        options_(std::move(options)),
        config_(config),
        on_failure_(std::move(on_failure)) {}

  std::optional<MicrophoneFailure> open();
  std::expected<void, MicrophoneFailure> start(std::shared_ptr<SampleSink> sink);
  std::expected<RecorderOutcome, MicrophoneFailure> stop();
  std::expected<void, MicrophoneFailure> close();

  // Set by found(), before open() returns.
  std::optional<DeviceDescriptor> device_;
  std::uint32_t native_rate_ = 0;
  std::uint16_t native_channels_ = 0;

 private:
  using Lock = std::unique_lock<std::mutex>;

  bool found(const DeviceDescriptor& device, std::uint32_t rate, std::uint16_t channels) override;
  void started() override;
  void audio(std::span<const float> samples) override;
  void overrun(std::size_t frames) override;
  void finished() override;
  void failed(BackendError error) override;
  void released() override;

  void supervise();
  void deliver();
  bool hand_over(SampleSink& sink, std::span<const float> audio, bool last);

  // All below: with the mutex held.
  std::optional<MicrophoneFailure> check_format();
  void keep(std::span<const float> samples);
  MicrophoneFailure failure_for(MicrophoneFailureKind kind, std::string detail = {}) const;
  const MicrophoneFailure& fail(MicrophoneFailure failure);
  void fail(const std::optional<Watchdog::Finding>& finding);

  Microphones& backend_;
  const RecorderOptions options_;
  const RecorderConfig config_;

  std::mutex mutex_;
  std::condition_variable changed_;      // for the calls that wait for an answer
  std::condition_variable audio_ready_;  // for the delivery thread
  std::condition_variable attention_;    // for the watch thread

  FailureHandler on_failure_;
  std::unique_ptr<InputStream> stream_;
  // Also tells an error while opening from one during the capture.
  std::optional<MonotonicTime> stream_started_;
  std::optional<MicrophoneFailure> failure_;  // the first one; it ends the capture
  bool released_ = false;
  bool closing_ = false;

  // Audio on its way to the sink.
  bool keeping_ = true;     // what arrives belongs to a recording, perhaps to one yet to be started
  bool finishing_ = false;  // the last samples of the recording are being fetched
  std::vector<float> queue_;
  // Counted at the device's rate. The queue is already mono, so one entry is one frame.
  std::size_t queue_frames_ = 0;  // the most that it takes

  // Fresh lasts until the first start(), and what came in since opening then belongs to that
  // recording. Later it goes from Recording to Stopping to Ready and round again, and in Ready
  // leftovers are thrown away.
  enum class Phase { Fresh, Ready, Recording, Stopping } phase_ = Phase::Fresh;
  std::shared_ptr<SampleSink> sink_;        // until the recording is complete
  std::optional<RecorderOutcome> outcome_;  // from then on, until stop() takes it
  // Written by the device's and the delivery thread as the recording runs, then copied to
  // outcome_.
  RecorderOutcome so_far_;
  bool cut_off_ = false;  // the failure came before the recording was complete

  Watchdog watchdog_{config_};

  // Of the delivery thread, while there is a sink.
  std::optional<Resampler> resampler_;
  std::optional<RecordingReport> report_;

  std::jthread watch_thread_, delivery_thread_;
  // Kept apart from the thread object, which forgets its id when it is detached. stop() and
  // close() use it to notice a call from inside the sink.
  std::thread::id delivery_id_;
  bool delivery_ended_ = false;
};

// ---- Opening

std::optional<MicrophoneFailure> Recorder::Capture::open() {
  const auto begun = now();
  const auto generation = input_generation.load();
  if (!backend_.microphone_allowed()) {
    MicrophoneFailure failure{MicrophoneFailureKind::PermissionDenied};
    failure.add_permission_advice();
    return failure;
  }
  // Counted before the call, because the back end may report the release from its own thread
  // before open_input() has returned.
  ++held_inputs;
  // Declared before the lock, so after a failed open the mutex is free by the time the stream is
  // destroyed. A back end that calls released() from there needs it.
  auto stream = backend_.open_input(options_.device, shared_from_this());

  Lock lock(mutex_);
  const auto answered = [&] { return stream_started_ || failure_; };
  const auto wanted = [&] { return !options_.wanted || options_.wanted(); };
  // Waits in slices, since nobody signals when wanted() turns false. Giving up for that reason
  // also ends as OpenTimedOut.
  while (!answered() && now() - begun < config_.open_timeout && wanted()) {
    changed_.wait_for(lock, config_.device_poll_interval, answered);
  }
  std::optional<MicrophoneFailure> failure;
  if (!answered()) {
    failure = failure_for(MicrophoneFailureKind::OpenTimedOut,
                          "no result within " + in_seconds(now() - begun) + " s");
  } else if (!stream_started_) {
    // Only for a failure before the start. If the stream had started and then failed, the open
    // goes on, and supervise() reports the failure to the handler.
    failure = failure_;
  } else if (generation != input_generation) {
    failure = failure_for(MicrophoneFailureKind::Backend, "input invalidated during open");
  } else {
    stream_ = std::move(stream);
    watchdog_.stream_opened();
    try {
      // The mutex is still held, so both threads stop at their first lock until everything here,
      // delivery_id_ included, is set.
      watch_thread_ = base::start_thread(
          "capture-watch", [self = shared_from_this()](std::stop_token) { self->supervise(); });
      delivery_thread_ = base::start_thread(
          "capture-deliver", [self = shared_from_this()](std::stop_token) { self->deliver(); });
      delivery_id_ = delivery_thread_.get_id();
    } catch (const std::system_error& error) {
      failure = failure_for(MicrophoneFailureKind::Backend,
                            std::string("cannot spawn a thread: ") + error.what());
      // No delivery thread is running that could set this, and close() would wait for it in vain.
      // The mutex is let go because close() takes it and joins the watch thread, which needs it
      // too.
      delivery_ended_ = true;
      lock.unlock();
      close();
      return failure;
    }
    log(LogLevel::Info, "opened " + device_->name + " (" + device_->host + ") in " +
                            in_milliseconds(now() - begun) + " ms at " +
                            std::to_string(native_rate_) + " Hz, " +
                            std::to_string(native_channels_) + " ch; delivering " +
                            std::to_string(options_.sample_rate) + " Hz, 1 ch, " +
                            std::to_string(options_.frames_per_chunk) + "-frame chunks");
    return {};
  }
  // The back end may send audio until it has let go; none of it is collected any more.
  keeping_ = false;
  return failure;  // and the stream is given up
}

// Comes on the back end's thread while open() waits. False tells the back end not to make a
// stream; the failure behind it has woken open() by then.
bool Recorder::Capture::found(const DeviceDescriptor& device, std::uint32_t rate,
                              std::uint16_t channels) {
  Lock lock(mutex_);
  device_ = device;
  native_rate_ = rate;
  native_channels_ = channels;
  if (auto failure = check_format()) fail(std::move(*failure));
  return !failure_;
}

// Does more than check: on success it leaves the resampler and the queue's size ready. So it must
// have passed before audio is kept.
std::optional<MicrophoneFailure> Recorder::Capture::check_format() {
  if (native_rate_ == 0 || native_channels_ == 0) {
    return failure_for(MicrophoneFailureKind::Backend,
                       "the device reports " + std::to_string(native_channels_) + " channels at " +
                           std::to_string(native_rate_) + " Hz");
  }
  // Channels count from 0, so channel 1 of a mono device is refused.
  if (options_.channel && *options_.channel >= native_channels_) {
    return failure_for(MicrophoneFailureKind::InvalidChannel,
                       "channel " + std::to_string(*options_.channel) +
                           " requested; the device has " + std::to_string(native_channels_) +
                           " (numbered from 0)");
  }
  const std::uint32_t rate = options_.sample_rate;
  const std::size_t chunk = options_.frames_per_chunk;
  constexpr std::size_t kLongestChunk = 10;  // seconds
  // At 16000 Hz a chunk may have up to 160000 frames.
  if (chunk > kLongestChunk * rate) {
    return failure_for(MicrophoneFailureKind::UnsupportedFormat,
                       "frames_per_chunk " + std::to_string(chunk) + " is more than " +
                           std::to_string(kLongestChunk) + " s at " + std::to_string(rate) + " Hz");
  }
  auto resampler = Resampler::create(native_rate_, rate, chunk);
  if (!resampler) {
    return failure_for(MicrophoneFailureKind::UnsupportedFormat,
                       "cannot resample " + std::to_string(native_rate_) + " Hz to " +
                           std::to_string(rate) + " Hz: " + resampler.error());
  }
  resampler_ = std::move(*resampler);
  // Room for what arrives during delivery_stall_timeout. If that were 2 s, a device at 48000 Hz
  // would get 96000 frames.
  queue_frames_ = std::size_t(
      std::chrono::duration<double>(config_.delivery_stall_timeout).count() * native_rate_);
  return {};
}

void Recorder::Capture::started() {
  Lock lock(mutex_);
  stream_started_ = now();
  changed_.notify_all();
}

// ---- What the device tells

void Recorder::Capture::audio(std::span<const float> samples) {
  Lock lock(mutex_);
  // The watchdog hears of audio between recordings too, when keep() throws it away.
  watchdog_.audio_came();
  keep(samples);
}

// A gap counts only within what is being kept, and not before the first audio. The silence is
// limited to the size of the queue, since more could not be stored anyway.
void Recorder::Capture::overrun(std::size_t frames) {
  Lock lock(mutex_);
  if (!keeping_ || !watchdog_.has_heard_audio()) return;
  ++so_far_.overruns;
  // Silence in place of what is lost keeps the rest where it belongs in time.
  keep(std::vector<float>(std::min(frames, queue_frames_) * native_channels_));
}

// Turns frames into mono: without a chosen channel, 0.2 and 0.4 become 0.3; with channel 1 it is
// 0.4. The division needs at least one channel, which holds because a device without channels
// fails in found() and that clears keeping_.
void Recorder::Capture::keep(std::span<const float> samples) {
  if (!keeping_) return;
  const std::size_t frames = samples.size() / native_channels_;
  // When the queue is full, the newest frames are lost. With 95900 of 96000 places taken, 480 new
  // frames leave 100 kept and 380 dropped.
  const std::size_t kept = std::min(frames, queue_frames_ - queue_.size());
  for (std::size_t i = 0; i < kept; ++i) {
    const auto frame = samples.subspan(i * native_channels_, native_channels_);
    const auto mean = [&] {
      return std::accumulate(frame.begin(), frame.end(), 0.f) / frame.size();
    };
    queue_.push_back(options_.channel ? frame[*options_.channel] : mean());
  }
  if (kept < frames) {
    // Only the first loss of a recording is logged; the rest just adds to the count.
    if (so_far_.dropped_frames == 0) {
      log(LogLevel::Warn, "microphone capture ring dropped " + std::to_string(frames - kept) +
                              " frames; continuing the active recording");
    }
    so_far_.dropped_frames += frames - kept;
  }
  audio_ready_.notify_one();
}

// The back end has passed on the last sample that belongs to the recording. Clearing keeping_
// makes what is queued the final batch for deliver(), and clearing finishing_ lets stop() go on.
void Recorder::Capture::finished() {
  Lock lock(mutex_);
  finishing_ = false;
  keeping_ = false;
  audio_ready_.notify_one();
  changed_.notify_all();
}

void Recorder::Capture::failed(BackendError error) {
  // Asked before the mutex is taken, so that audio isn't held up by a look at the desktop's
  // settings.
  const bool allowed = backend_.microphone_allowed();
  Lock lock(mutex_);
  if (!stream_started_) {
    fail(MicrophoneFailure::from_open_error(std::move(error), device_));
    return;
  }
  auto kind = MicrophoneFailureKind::Backend;
  if (error.kind == BackendErrorKind::DeviceInvalidated)
    kind = MicrophoneFailureKind::StreamInvalidated;
  if (error.kind == BackendErrorKind::PermissionDenied)
    kind = MicrophoneFailureKind::PermissionDenied;
  if (error.kind == BackendErrorKind::DeviceUnavailable) {
    // A microphone that is switched off can look like one that is gone, so the privacy switch
    // decides between the two.
    kind = allowed ? MicrophoneFailureKind::DeviceLost : MicrophoneFailureKind::PermissionDenied;
  }
  auto failure = failure_for(kind, std::move(error.message));
  if (kind == MicrophoneFailureKind::PermissionDenied) failure.add_permission_advice();
  fail(std::move(failure));
}

// The back end's last word. close() waits for it.
void Recorder::Capture::released() {
  --held_inputs;
  Lock lock(mutex_);
  released_ = true;
  changed_.notify_all();
}

// ---- Failures and the watch

MicrophoneFailure Recorder::Capture::failure_for(MicrophoneFailureKind kind,
                                                 std::string detail) const {
  MicrophoneFailure failure{kind, std::move(detail), device_};
  // Without a started stream the time stays empty.
  if (stream_started_) failure.stream_time = now() - *stream_started_;
  return failure;
}

// The first failure stays, and later ones are ignored. The caller gets back the one that counts,
// which may differ from the one it passed in.
const MicrophoneFailure& Recorder::Capture::fail(MicrophoneFailure failure) {
  if (!failure_) {
    failure_ = std::move(failure);
    // Still keeping means that the recording's end hadn't been reached, so the failure belongs in
    // its outcome. Once finished() has come, the samples are complete and it doesn't.
    cut_off_ = keeping_;
    keeping_ = false;  // what is queued still reaches the sink
    attention_.notify_all();
    audio_ready_.notify_one();
    changed_.notify_all();
  }
  return *failure_;
}

void Recorder::Capture::fail(const std::optional<Watchdog::Finding>& finding) {
  if (finding) fail(failure_for(finding->kind, finding->detail));
}

void Recorder::Capture::supervise() {
  Lock lock(mutex_);
  while (!closing_ && !failure_) {
    attention_.wait_for(lock, config_.device_poll_interval, [&] { return closing_ || failure_; });
    // Checked once per poll interval. A finding sets failure_, which ends the loop.
    if (!closing_ && !failure_) fail(watchdog_.check());
  }
  if (!failure_) return;
  const auto failure = *failure_;
  // Taken out, so the handler is called at most once.
  auto handler = std::exchange(on_failure_, nullptr);
  // Destroyed below without the mutex, since released() needs it. stop() doesn't miss the stream:
  // it uses it only while keeping_, which fail() has cleared.
  auto stream = std::move(stream_);
  lock.unlock();
  log(log_level_of(failure.kind), "recorder failed: " + failure.text());
  stream.reset();
  if (!handler) return;
  try {
    // On a thread of its own: the handler may close this recorder, which waits for this thread.
    base::start_thread("capture-notify", [handler = std::move(handler), failure](std::stop_token) {
      handler(failure);
    }).detach();
  } catch (const std::system_error& error) {
    log(LogLevel::Error,
        std::string("cannot spawn the failure notification thread: ") + error.what());
  }
}

// ---- Recording

std::expected<void, MicrophoneFailure> Recorder::Capture::start(std::shared_ptr<SampleSink> sink) {
  Lock lock(mutex_);
  if (phase_ == Phase::Recording || phase_ == Phase::Stopping) {
    return std::unexpected(MicrophoneFailure{MicrophoneFailureKind::AlreadyRecording});
  }
  if (failure_) return std::unexpected(*failure_);
  if (closing_) {
    return std::unexpected(
        failure_for(MicrophoneFailureKind::Processing, "the delivery thread exited"));
  }
  // A former recording may have left samples, counts and resampler state behind. Without a sink
  // the delivery thread is waiting, so its resampler may be touched here. A first recording skips
  // this and keeps what has come in since opening.
  if (phase_ == Phase::Ready) {
    queue_.clear();
    so_far_ = {};
    resampler_->reset();
    keeping_ = true;
  }
  phase_ = Phase::Recording;
  sink_ = std::move(sink);
  outcome_.reset();
  report_.emplace(native_rate_);
  watchdog_.recording_began();
  audio_ready_.notify_one();
  return {};
}

std::expected<RecorderOutcome, MicrophoneFailure> Recorder::Capture::stop() {
  // The sink runs on the delivery thread, and that thread would wait here for its own result.
  if (std::this_thread::get_id() == delivery_id_) {
    log(LogLevel::Warn, "stop called from inside the sink; the recording continues");
    return std::unexpected(MicrophoneFailure{MicrophoneFailureKind::StopFromSink});
  }
  Lock lock(mutex_);
  if (phase_ != Phase::Recording) {
    return std::unexpected(MicrophoneFailure{MicrophoneFailureKind::NotRecording});
  }
  phase_ = Phase::Stopping;
  const auto begun = now();
  fail(watchdog_.check_for_sleep());
  // False if the capture has failed or the sink has thrown. Then no samples are to be fetched, and
  // the stream may be gone.
  if (keeping_) {
    finishing_ = true;
    stream_->finish();
  }
  // Both waits count from begun, not one after the other. With limits of 1 s and 3 s, stop() waits
  // 3 s in total, not 4.
  if (!changed_.wait_until(lock, begun + config_.pause_ack_timeout,
                           [&] { return !finishing_ || failure_ || closing_; })) {
    // What is already queued still goes to the sink, and the outcome then carries this failure.
    fail(failure_for(MicrophoneFailureKind::Stalled, "the audio callback did not run for " +
                                                         in_seconds(config_.pause_ack_timeout) +
                                                         " s while stopping"));
  }

  const auto settled = [&] { return outcome_ || delivery_ended_; };
  std::optional<MicrophoneFailure> failure;
  // A sink that is known to be stuck isn't waited for again.
  if (!settled() && failure_ && failure_->kind == MicrophoneFailureKind::SinkStalled) {
    failure = failure_;
  } else if (!changed_.wait_until(lock, begun + config_.stop_deadline, settled)) {
    const auto late =
        failure_for(MicrophoneFailureKind::SinkStalled,
                    "stop did not complete within " + in_seconds(config_.stop_deadline) + " s");
    failure = fail(late);
    // An earlier failure of another kind is what the caller gets, so the missed deadline would go
    // unmentioned without this line.
    if (failure->kind != MicrophoneFailureKind::SinkStalled) {
      log(LogLevel::Error, "recording lost: " + late.text());
    }
  } else if (!outcome_) {
    failure = fail(failure_for(MicrophoneFailureKind::Processing, "the delivery thread exited"));
  }
  watchdog_.recording_ended();
  phase_ = Phase::Ready;
  if (failure) return std::unexpected(std::move(*failure));
  // A recording that was cut off also comes back as an outcome, with its failure inside. The
  // exchange empties outcome_ for the next one.
  return *std::exchange(outcome_, {});
}

// A second call returns at once, also while the first is still waiting.
std::expected<void, MicrophoneFailure> Recorder::Capture::close() {
  Lock lock(mutex_);
  if (closing_) return {};
  closing_ = true;
  keeping_ = false;
  auto stream = std::move(stream_);
  attention_.notify_all();
  audio_ready_.notify_one();
  changed_.notify_all();
  lock.unlock();
  // Without the mutex, as released() may come from here and the watch thread needs it to finish.
  stream.reset();
  if (watch_thread_.joinable()) watch_thread_.join();

  lock.lock();
  // If supervise() has already dropped the stream, this just waits for the same released().
  const bool released = changed_.wait_for(lock, config_.close_timeout, [&] { return released_; });
  std::optional<MicrophoneFailure> failure;
  if (!released) {
    failure = failure_for(MicrophoneFailureKind::CloseTimedOut,
                          "the platform did not release the stream within " +
                              in_seconds(config_.close_timeout) + " s");
    log(LogLevel::Warn, failure->text() + "; the stream may stay open until the process exits");
  }
  if (std::this_thread::get_id() == delivery_id_) {
    log(LogLevel::Debug, "closed from inside the sink; the delivery thread exits after it returns");
    // A thread can't join itself. It holds a reference to the capture, so it can go on after the
    // recorder is gone.
    delivery_thread_.detach();
  } else if (changed_.wait_for(lock, config_.delivery_exit_timeout,
                               [&] { return delivery_ended_; })) {
    lock.unlock();
    // Not joinable when open() failed to start it.
    if (delivery_thread_.joinable()) delivery_thread_.join();
  } else {
    log(LogLevel::Warn, "the delivery thread is still inside the sink; it is detached");
    delivery_thread_.detach();
  }
  if (failure) return std::unexpected(std::move(*failure));
  log(LogLevel::Debug, "recorder closed");
  return {};
}

// ---- Delivery

void Recorder::Capture::deliver() {
  std::vector<float> audio;
  Lock lock(mutex_);
  while (true) {
    audio_ready_.wait(lock, [&] { return closing_ || (sink_ && (!queue_.empty() || !keeping_)); });
    if (closing_) break;
    audio.clear();
    audio.swap(queue_);
    // Read under the same lock as the swap. Once keeping_ is false nothing is added, so this batch
    // really holds the end.
    const bool last = !keeping_;
    // A bare pointer will do, as only this thread lets go of sink_ while it is set.
    auto* sink = sink_.get();
    lock.unlock();
    const bool goes_on = hand_over(*sink, audio, last);
    lock.lock();
    if (closing_) break;
    if (goes_on && !last) continue;

    // Needed when the sink has thrown or the conversion failed: the device may still be sending,
    // and that must not pile up.
    keeping_ = false;
    queue_.clear();
    if (cut_off_) so_far_.failure = failure_;
    report_->log_end(so_far_);
    auto done = std::move(sink_);
    lock.unlock();
    done.reset();  // its destructor may call the recorder
    lock.lock();
    // Set after the sink is destroyed, so whoever gets the outcome from stop() knows that the sink
    // is gone.
    outcome_ = so_far_;
    changed_.notify_all();
  }
  // Closing gives no outcome. The sink is just destroyed, again without the mutex.
  if (sink_) log(LogLevel::Debug, "recorder closed during a recording; discarded it");
  auto discarded = std::move(sink_);
  lock.unlock();
  discarded.reset();
  lock.lock();
  delivery_ended_ = true;
  changed_.notify_all();
}

// False when the recording can't go on.
bool Recorder::Capture::hand_over(SampleSink& sink, std::span<const float> audio, bool last) {
  struct SinkThrew {};
  const auto receiver = [&](std::span<const float> samples, std::size_t frames) {
    {
      Lock lock(mutex_);
      // After close() the chunks that are still being converted are skipped.
      if (closing_) return;
      watchdog_.sink_entered();
    }
    std::optional<std::string> error;
    try {
      // The mutex is free during this call, so the sink may call the recorder, and the time it
      // takes lies between the watchdog's two marks.
      sink.deliver({samples, frames});
    } catch (const std::exception& thrown) {
      error = thrown.what();
    } catch (...) {
      error = "unknown exception";
    }
    Lock lock(mutex_);
    watchdog_.sink_left();
    if (error) {
      log(LogLevel::Error, "the sink panicked; ending the recording: " + *error);
      // An error of the sink ends this recording alone. It doesn't become failure_, so another one
      // can be started after stop().
      so_far_.sink_error = std::move(error);
      // Leaves the resampler at once, so the sink gets no further chunk.
      throw SinkThrew();
    }
    report_->chunk_delivered();
    so_far_.frames_delivered += frames;
  };
  report_->hear(audio);
  try {
    resampler_->push(audio, receiver);
    // Gets out what the resampler still holds, which must happen once, at the end.
    if (last) resampler_->flush(receiver);
    return true;
  } catch (const SinkThrew&) {  // which is on record
  } catch (const std::exception& error) {
    Lock lock(mutex_);
    fail(failure_for(MicrophoneFailureKind::Processing, error.what()));
    // Set by hand: in the last batch keeping_ is already false and fail() would take the recording
    // for complete, though its end never reached the sink.
    cut_off_ = true;
  }
  return false;
}

// ---- The handle

std::expected<std::unique_ptr<Recorder>, MicrophoneFailure> Recorder::open(
    Microphones& backend, RecorderOptions options, FailureHandler on_failure,
    RecorderConfig config) {
  // stop() spends the first bound waiting for the last samples, and the deadline must leave time
  // for the sink after that.
  if (config.stop_deadline <= config.pause_ack_timeout) {
    throw std::logic_error("stop's deadline must exceed the pause-acknowledgement bound");
  }
  if (auto failure = check(options)) return std::unexpected(std::move(*failure));
  auto capture =
      std::make_shared<Capture>(backend, std::move(options), std::move(on_failure), config);
  // On failure only the local reference goes; the back end may hold the capture a little longer,
  // until it has released the input.
  if (auto failure = capture->open()) {
    log(LogLevel::Warn, "open failed: " + failure->text());
    return std::unexpected(std::move(*failure));
  }
  return std::unique_ptr<Recorder>(new Recorder(std::move(capture)));
}

// Waits as close() does, and after an explicit close() returns at once. An error can only be
// logged here.
Recorder::~Recorder() {
  if (auto closed = capture_->close(); !closed) {
    log(LogLevel::Warn, "closing the recorder on drop failed: " + closed.error().text());
  }
}

std::expected<void, MicrophoneFailure> Recorder::start(std::shared_ptr<SampleSink> sink) {
  return capture_->start(std::move(sink));
}
std::expected<RecorderOutcome, MicrophoneFailure> Recorder::stop() {
  return capture_->stop();
}
std::expected<void, MicrophoneFailure> Recorder::close() {
  return capture_->close();
}
// Read without the mutex, since found() wrote it before open() returned the recorder.
std::uint32_t Recorder::native_rate() const {
  return capture_->native_rate_;
}

// Speaks for the whole process, not for one recorder.
bool microphone_held() {
  return held_inputs > 0;
}

// Affects opens that are under way, which then fail even though their stream has started.
// Recorders that are already open don't look at the number again.
void invalidate_inputs() {
  ++input_generation;
}

}  // namespace quillvox::microphone
