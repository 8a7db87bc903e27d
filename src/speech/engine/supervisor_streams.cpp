/*
 * Follows live speech through one worker: a stream is begun, fed piece by piece and finalized,
 * each step a request with its own time limit. Handles may be held on any thread, but post their
 * work to the supervisor's single engine thread, which alone touches the current stream and
 * worker. A handle knows its stream only by id, so work that arrives after that stream has ended
 * or been replaced does nothing. A stream lost to a failure yields an empty result, which tells
 * the caller to recognise the whole recording instead, while a cancelled one yields an error.
 */
#include <algorithm>
#include <utility>

#include "speech/engine/supervisor_state.h"

namespace quillvox::engine {
namespace {

constexpr Seconds kShortLimit{30};

// For the new audio, and for what the worker still has to hear.
Seconds stream_limit(bool on_gpu, std::size_t samples, std::int64_t waiting_ms) {
  // With 32000 new samples and 3000 ms waiting, audio is 2 + 3 = 5 s: 50 s on the GPU, but 120 s
  // on the CPU, where the floor exceeds 20 * 5.
  const double audio = double(samples) / kSampleRate + double(waiting_ms) / 1000;
  return Seconds(on_gpu ? std::max(10 * audio, 30.0) : std::max(20 * audio, 120.0));
}

}  // namespace

// ---- On the engine thread ----

EngineSupervisor::State::Done EngineSupervisor::State::begin_stream(Stream next,
                                                                    const RunOptions& run,
                                                                    const StreamOptions& how) {
  if (ownership_problem) return failure(Kind::Ownership, *ownership_problem);
  if (auto ended = end_stream(); !ended) return ended;
  if (auto ready = make_ready(next.ticket); !ready) return ready;
  const auto response = exchange(*worker, next.ticket, StreamBeginRequest{run, how}, kShortLimit);
  if (!response) {
    if (auto cleaned = clean_up_after(response.error()); !cleaned) return cleaned;
    return std::unexpected(response.error());
  }
  if (!std::holds_alternative<OkResponse>(*response)) return unexpected_response(*response);
  // Stored only once the worker has agreed, so a failed begin leaves no stream behind.
  stream = std::move(next);
  return {};
}

void EngineSupervisor::State::feed_stream(std::uint64_t id, std::span<const float> samples) {
  if (!stream || stream->id != id || !worker || !is_current(stream->ticket)) return;
  const auto limit = stream_limit(worker->loaded->on_gpu, samples.size(), stream->waiting_ms);
  const auto response =
      exchange(*worker, stream->ticket, FeedRequest(), limit, samples, options.time_scale);
  if (!response) {
    log(LogLevel::Warn, "Stream feed failed: " + response.error().text());
    // With the stream gone, finalize_stream() answers with nothing. After a cancellation it stays,
    // so that finalizing reports Cancelled.
    if (worker_failed(response.error())) stream.reset();  // after a refusal it goes on
    (void)clean_up_after(response.error());
    return;
  }
  const auto* fed = std::get_if<FedResponse>(&*response);
  if (!fed) return log(LogLevel::Warn, unexpected_response(*response).error().text());
  const StreamUpdate& update = fed->update;
  // With 5000 ms received, 3200 committed and 1000 buffered, 1800 ms wait. The 0 keeps a negative
  // difference from shortening the next limit.
  stream->waiting_ms = std::max<std::int64_t>(
      {update.input_received_ms - update.audio_committed_ms, update.buffered_ms, 0});
  try {
    stream->heard({update, fed->text});
  } catch (const std::exception&) {
    log(LogLevel::Error, "Live transcription callback failed");
  }
}

std::expected<std::optional<StreamEnd>, WorkerError> EngineSupervisor::State::finalize_stream(
    std::uint64_t id, bool want_language) {
  if (ownership_problem) return failure(Kind::Ownership, *ownership_problem);
  if (!stream || stream->id != id) return std::nullopt;
  // Comes before the worker check: a cancelled stream whose worker is gone must not look lost, or
  // the caller would recognise its audio again.
  if (!is_current(stream->ticket)) {
    if (auto ended = end_stream(); !ended) return std::unexpected(ended.error());
    return failure(Kind::Cancelled);
  }
  if (!worker) return std::nullopt;
  // Taken out first, so the stream is over however the request ends.
  const Stream last = *std::exchange(stream, {});
  const bool on_gpu = worker->loaded->on_gpu;
  auto response = exchange(*worker, last.ticket, FinalizeRequest{want_language},
                           stream_limit(on_gpu, 0, last.waiting_ms), {}, options.time_scale);
  if (!response) {
    const WorkerError error = response.error();
    if (auto cleaned = clean_up_after(error); !cleaned) return std::unexpected(cleaned.error());
    if (error.kind == Kind::Cancelled) return failure(Kind::Cancelled);
    log(LogLevel::Error, "Stream finalize failed: " + error.text());
    return std::nullopt;
  }
  auto* end = std::get_if<FinalizedResponse>(&*response);
  if (!end) {
    log(LogLevel::Error, unexpected_response(*response).error().text());
    return std::nullopt;
  }
  // Success on the CPU says nothing about the GPU, so it leaves the strike standing.
  if (on_gpu) gpu_strike = false;
  return StreamEnd{end->update, std::move(end->text), std::move(end->language)};
}

void EngineSupervisor::State::abandon_stream(std::uint64_t id) {
  if (stream && stream->id == id) (void)end_stream();
}

// The worker keeps its model.
EngineSupervisor::State::Done EngineSupervisor::State::end_stream() {
  if (!std::exchange(stream, {}) || !worker || closed) return {};
  if (!worker->usable()) return retire(std::move(worker));
  // A fresh ticket, since the stream's own may have expired and would stop the reset too.
  const auto response = exchange(*worker, {generation}, StreamResetRequest(), kShortLimit);
  // One that refuses has no stream any more.
  if (response || response.error().kind == Kind::Protocol) return {};
  return clean_up_after(response.error());
}

// A worker that failed, or was stopped, makes way for another one.
EngineSupervisor::State::Done EngineSupervisor::State::clean_up_after(const WorkerError& error) {
  // After a refusal or a cancellation the worker stays if it is still usable.
  if (worker_failed(error)) return retire_failed(error);
  if (!worker || worker->usable()) return {};
  return retire(std::move(worker));
}

// ---- What callers see ----

std::expected<StreamHandle, WorkerError> EngineSupervisor::begin_stream(
    const RunOptions& run, const StreamOptions& options,
    std::function<void(const StreamReport&)> heard) {
  // Shared by all supervisors and never reset, so a late task of an old handle can't match a newer
  // stream.
  static std::atomic<std::uint64_t> last_id = 0;
  const std::uint64_t id = ++last_id;
  const auto begun = state_->on_engine_thread<void>([&] {
    return state_->begin_stream({id, {state_->generation}, std::move(heard)}, run, options);
  });
  if (!begun) return std::unexpected(begun.error());
  return StreamHandle(*this, id);
}

StreamHandle::StreamHandle(StreamHandle&& other) noexcept
    : owner_(std::exchange(other.owner_, nullptr)), id_(other.id_) {}

StreamHandle::~StreamHandle() {
  if (!owner_) return;
  // Captures the state and id by value, because the handle is gone when the task runs.
  owner_->state_->thread.post(
      [state = owner_->state_.get(), id = id_] { state->abandon_stream(id); });
}

void StreamHandle::feed(std::vector<float> samples) {
  if (!owner_) return;
  owner_->state_->thread.post([state = owner_->state_.get(), id = id_, audio = std::move(samples)] {
    state->feed_stream(id, audio);
  });
}

std::expected<std::optional<StreamEnd>, WorkerError> StreamHandle::finalize(bool want_language) {
  // Cleared before the wait, so the destructor posts no abandon and a second call returns nothing.
  EngineSupervisor* const owner = std::exchange(owner_, nullptr);
  if (!owner) return std::nullopt;
  // Waits for the engine thread, so calling this from `heard`, which runs there, would block
  // forever.
  return owner->state_->on_engine_thread<std::optional<StreamEnd>>(
      [&] { return owner->state_->finalize_stream(id_, want_language); });
}

}  // namespace quillvox::engine
