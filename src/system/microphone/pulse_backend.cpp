/*
 * Lists microphones and opens one as a stream of float samples, both as requests that run on the
 * connection's thread. A listing asks for the server's default source, then for its sources, and
 * answers through a promise that the caller waits for. An input asks the same two questions, picks
 * a source, shows it to its listener and then connects a recording stream. Callers hold a handle
 * that merely posts tasks, so they don't touch the stream themselves. Dropping the handle starts
 * the release, which is complete once the listener has heard released().
 */
#include "system/microphone/pulse_backend.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <future>
#include <utility>

#include "system/microphone/microphone_access.h"
#include "system/microphone/pulse_connection.h"

namespace quillvox::microphone {
namespace {

// A std::string must not be built from a null pointer, so a missing text becomes an empty one.
std::string text(const char* text) {
  return text ? text : "";
}

// A sink's monitor hears what the loudspeaker plays. It is no microphone.
bool is_microphone(const pa_source_info& source) {
  return source.monitor_of_sink == PA_INVALID_INDEX;
}

// The source's name serves as the id and its description as the name for people. The default is
// known by its name, so default_source must have been fetched before.
DeviceDescriptor describe(const pa_source_info& source, const std::string& default_source) {
  return {source.name, source.description ? source.description : "Unknown", "PulseAudio",
          source.sample_spec.channels, source.name == default_source};
}

// Two questions in a row: the server's default source, then its sources. It stays among the
// connection's requests until list_input_devices() removes it.
class Listing final : public Request {
 public:
  using Result = std::expected<std::vector<DeviceDescriptor>, BackendError>;

  // To be called once, and before the listing is posted: a promise gives out its future a single
  // time.
  std::future<Result> result() { return result_.get_future(); }

  void connected(pa_context* context) override {
    ask(pa_context_get_server_info(
        context,
        [](pa_context* same, const pa_server_info* info, void* self) {
          static_cast<Listing*>(self)->list(same, info);
        },
        this));
  }

  void failed(BackendError error) override { answer(std::unexpected(std::move(error))); }

 private:
  void list(pa_context* context, const pa_server_info* info) {
    // Kept before the sources are asked for, because add() compares each of them with it.
    if (info) default_source_ = text(info->default_source_name);
    ask(pa_context_get_source_info_list(
        context,
        [](pa_context* same, const pa_source_info* source, int end, void* self) {
          static_cast<Listing*>(self)->add(same, source, end);
        },
        this));
  }

  // Called once per source with end at 0, then once more without a source: above 0 after the last
  // one, below 0 on an error.
  void add(pa_context* context, const pa_source_info* source, int end) {
    if (end == 0) {
      if (is_microphone(*source)) devices_.push_back(describe(*source, default_source_));
    } else if (end > 0) {
      // As Input chooses when the system prefers a monitor.
      const bool prefers_one = std::ranges::any_of(devices_, &DeviceDescriptor::is_default);
      // If the default is a monitor, it was left out above and no entry is marked. With
      // microphones A and B, A then becomes the default.
      if (!prefers_one && !devices_.empty()) devices_.front().is_default = true;
      answer(std::move(devices_));
    } else {
      failed(error_of(pa_context_errno(context)));
    }
  }

  // The connection can still be lost after the answer, which calls failed() again. A promise that
  // is set twice throws, so the later result is ignored.
  void answer(Result result) {
    if (!std::exchange(answered_, true)) result_.set_value(std::move(result));
  }

  std::string default_source_;
  std::vector<DeviceDescriptor> devices_;
  std::promise<Result> result_;
  bool answered_ = false;
};

// One microphone, from the question for it to the server's word that its stream is gone.
class Input final : public Request {
 public:
  Input(std::optional<std::string> wanted, std::shared_ptr<InputListener> listener,
        std::function<void(Input*)> remove)
      : wanted_(std::move(wanted)), listener_(std::move(listener)), remove_(std::move(remove)) {}
  // Covers an input that is dropped without a finished release, as when the connection shuts down:
  // the listener still hears released().
  ~Input() override { end(); }

  void connected(pa_context* context) override {
    ask(pa_context_get_server_info(
        context,
        [](pa_context* same, const pa_server_info* info, void* self) {
          static_cast<Input*>(self)->look_up(same, info);
        },
        this));
  }

  // Also the way a wanted end arrives, since a disconnected stream reports itself as terminated.
  // While releasing, that completes the release. Otherwise the listener is told, and released()
  // waits until the handle is dropped.
  void failed(BackendError error) override {
    cancel();
    drop_stream();
    if (releasing_) {
      end();
    } else {
      listener_->failed(std::move(error));
    }
  }

  // The latency can only be worked out from fresh timing data, so that is fetched first. Without a
  // ready stream nothing is asked, and no finished() follows from here.
  void finish() {
    if (!stream_ || pa_stream_get_state(stream_) != PA_STREAM_READY) return;
    ask(pa_stream_update_timing_info(
        stream_,
        [](pa_stream*, int, void* self) { static_cast<Input*>(self)->await_last_samples(); },
        this));
  }

  // Ends at once without a stream. A ready one is disconnected, and on_state() then hears that it
  // has terminated; one still being created is disconnected by on_state() when it gets ready.
  void release() {
    releasing_ = true;
    cancel();
    // A stream that is still being created can only be ended once the server has answered.
    if (!stream_) {
      end();
    } else if (pa_stream_get_state(stream_) == PA_STREAM_READY) {
      pa_stream_disconnect(stream_);
    }
  }

 private:
  struct Source {
    DeviceDescriptor device;
    pa_sample_spec spec;
    pa_channel_map channels;
  };

  void look_up(pa_context* context, const pa_server_info* info) {
    // Without a default name no source is marked as default, and consider() keeps the first that
    // fits.
    default_source_ = info ? text(info->default_source_name) : "";
    // It captures nothing, so it converts to the plain function pointer that the library takes;
    // the object comes through self.
    const auto answer = [](pa_context* same, const pa_source_info* source, int end, void* self) {
      auto& input = *static_cast<Input*>(self);
      if (end == 0) {
        input.consider(*source);
      } else if (end < 0) {
        input.reject(same);
      } else if (input.source_) {
        input.connect(same, *input.source_);
      } else {
        input.reject(nullptr);
      }
    };
    ask(pa_context_get_source_info_list(context, answer, this));
  }

  // Of several that are called the same, and without a wish, it is the default one or else the
  // first.
  void consider(const pa_source_info& source) {
    if (!is_microphone(source)) return;
    auto device = describe(source, default_source_);
    if (wanted_ && device.name != *wanted_ && device.id != *wanted_) return;
    // With A, B and the default C in this order, A is taken, B is passed over and C replaces A.
    // Had C come first, it would stay.
    if (source_ && !device.is_default) return;
    source_ = Source{std::move(device), source.sample_spec, source.channel_map};
  }

  // A null context means that the list came through but held nothing suitable. That gets the same
  // message as the server's own "no such entity".
  void reject(pa_context* context) {
    const int error = context ? pa_context_errno(context) : PA_ERR_NOENTITY;
    if (error != PA_ERR_NOENTITY) {
      failed(error_of(error, "Failed to fetch preferred config"));
    } else {
      failed({BackendErrorKind::DeviceUnavailable,
              wanted_ ? "No input device \"" + *wanted_ + "\"" : "No input device found"});
    }
  }

  void connect(pa_context* context, const Source& source) {
    // The source's own rate and channel count are kept; only the sample format is set, so that
    // read() can take the bytes as floats.
    const pa_sample_spec spec{PA_SAMPLE_FLOAT32NE, source.spec.rate, source.spec.channels};
    // On a refusal no stream is made. The input then just waits for its handle to be dropped,
    // which ends it.
    if (!listener_->found(source.device, spec.rate, spec.channels)) return;
    stream_ = pa_stream_new(context, "Dictation", &spec, &source.channels);
    if (!stream_) {
      return failed(error_of(pa_context_errno(context), "Failed to build input stream"));
    }
    pa_stream_set_state_callback(
        stream_, [](pa_stream*, void* self) { static_cast<Input*>(self)->on_state(); }, this);
    pa_stream_set_read_callback(
        stream_, [](pa_stream*, std::size_t, void* self) { static_cast<Input*>(self)->read(); },
        this);
    pa_stream_set_suspended_callback(
        stream_, [](pa_stream*, void* self) { static_cast<Input*>(self)->on_suspended(); }, this);
    // By default the server sends fragments of up to 2 s, which would make every stop slow, and
    // moves the stream to another microphone when this one vanishes.
    pa_buffer_attr buffer;
    buffer.maxlength = buffer.tlength = buffer.prebuf = buffer.minreq = std::uint32_t(-1);
    // At 48000 Hz with two float channels a frame has 8 bytes, so 10 ms are 480 frames or 3840
    // bytes. The other sizes, at the greatest value, are left to the server.
    buffer.fragsize = pa_usec_to_bytes(10 * PA_USEC_PER_MSEC, &spec);
    const auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
    if (pa_stream_connect_record(stream_, source.device.id.c_str(), &buffer, flags) < 0) {
      failed(error_of(pa_context_errno(context), "Failed to build input stream"));
    }
  }

  void on_state() {
    switch (pa_stream_get_state(stream_)) {
      case PA_STREAM_READY:
        if (releasing_) {
          pa_stream_disconnect(stream_);
        } else {
          // From here on an error is passed on without the words about a failed start.
          started_ = true;
          listener_->started();
        }
        break;
      case PA_STREAM_FAILED:
      case PA_STREAM_TERMINATED:
        failed(error_of(pa_context_errno(pa_stream_get_context(stream_)),
                        started_ ? "" : "Failed to start microphone stream"));
        break;
      default:
        break;
    }
  }

  // Headsets stand still for a moment when they change their profile. What is said then is lost.
  void on_suspended() {
    const auto now = std::chrono::steady_clock::now();
    if (pa_stream_is_suspended(stream_) == 1) {
      if (!suspended_) suspended_ = now;
    } else if (suspended_) {
      // The gap is told in frames: 0.25 s at 48000 Hz are 12000. The exchange clears the mark, so
      // the next suspension is measured afresh.
      const std::chrono::duration<double> lost = now - *std::exchange(suspended_, std::nullopt);
      const auto rate = pa_stream_get_sample_spec(stream_)->rate;
      if (!releasing_) listener_->overrun(std::size_t(lost.count() * rate));
    }
  }

  void read() {
    const std::size_t frame = pa_frame_size(pa_stream_get_sample_spec(stream_));
    const void* data = nullptr;
    std::size_t size = 0;
    // A size of 0 means that nothing is left, and then there is nothing to drop. A size without
    // data is a hole in the stream: it goes to the listener as lost frames and must be dropped
    // like real data. Data is still taken off the stream while releasing, but no longer passed on.
    while (pa_stream_peek(stream_, &data, &size) == 0 && size > 0) {
      if (!releasing_ && data) {
        hear({static_cast<const float*>(data), size / sizeof(float)}, frame / sizeof(float));
      } else if (!releasing_) {
        listener_->overrun(size / frame);
      }
      pa_stream_drop(stream_);
    }
  }

  // After finish() the fragment that holds the end is split there. With 100 frames left and 480
  // stereo frames here, 200 samples go out before finished() and the other 760 after it, so the
  // listener can tell them apart.
  void hear(std::span<const float> samples, std::size_t channels) {
    if (!last_frames_) return listener_->audio(samples);
    const auto part = samples.first(std::min(samples.size(), *last_frames_ * channels));
    listener_->audio(part);
    *last_frames_ -= part.size() / channels;
    if (*last_frames_ > 0) return;
    last_frames_.reset();
    listener_->finished();
    if (part.size() < samples.size()) listener_->audio(samples.subspan(part.size()));
  }

  // What was spoken up to now is still on its way for as long as the latency says.
  void await_last_samples() {
    // A latency of 40 ms at 48000 Hz gives 1 + 1920 = 1921 frames to wait for. The limit of half a
    // second makes that 24001 at most; an unknown or negative latency leaves one frame.
    constexpr pa_usec_t kLongest = PA_USEC_PER_SEC / 2;
    pa_usec_t latency = 0;
    int negative = 0;
    if (pa_stream_get_latency(stream_, &latency, &negative) < 0 || negative) latency = 0;
    const auto* spec = pa_stream_get_sample_spec(stream_);
    // At least one more frame: a device that has fallen silent must not pass for one that is done.
    last_frames_ = 1 + std::min(latency, kLongest) * spec->rate / PA_USEC_PER_SEC;
  }

  // The callbacks carry a bare pointer to this object, so they are taken off before the stream is
  // given up.
  void drop_stream() {
    if (!stream_) return;
    pa_stream_set_state_callback(stream_, nullptr, nullptr);
    pa_stream_set_read_callback(stream_, nullptr, nullptr);
    pa_stream_set_suspended_callback(stream_, nullptr, nullptr);
    pa_stream_unref(std::exchange(stream_, nullptr));
  }

  // Can be reached from release(), failed() and the destructor. Taking listener_ out makes
  // released() come once, whichever is first.
  void end() {
    drop_stream();
    if (auto listener = std::exchange(listener_, nullptr)) {
      listener->released();
      // Moved to a local, since the function must outlive this object if the call below destroys
      // it.
      const auto remove = std::move(remove_);
      remove(this);  // perhaps the last that held this object
    }
  }

  std::optional<std::string> wanted_;
  std::shared_ptr<InputListener> listener_;
  std::function<void(Input*)> remove_;
  std::string default_source_;
  std::optional<Source> source_;
  pa_stream* stream_ = nullptr;
  // Set between finish() and the last sample: the frames that still belong to the recording.
  std::optional<std::size_t> last_frames_;
  std::optional<std::chrono::steady_clock::time_point> suspended_;  // since then
  bool started_ = false, releasing_ = false;
};

// What the caller owns. Both calls only post, so they return without waiting for the server. The
// connection is held by reference and must outlive each handle.
class Handle final : public InputStream {
 public:
  Handle(PulseConnection& connection, std::shared_ptr<Input> input)
      : connection_(connection), input_(std::move(input)) {}
  ~Handle() override {
    connection_.post([input = std::move(input_)] { input->release(); });
  }
  void finish() override {
    connection_.post([input = input_] { input->finish(); });
  }

 private:
  PulseConnection& connection_;
  std::shared_ptr<Input> input_;
};

}  // namespace

PulseBackend::PulseBackend() : connection_(std::make_unique<PulseConnection>()) {}
// Defined here because the header only declares PulseConnection, and unique_ptr needs the whole
// type to delete it.
PulseBackend::~PulseBackend() = default;

// Blocks the caller for up to 5 s. It must not run on the connection's thread, which has to
// produce the answer.
std::expected<std::vector<DeviceDescriptor>, BackendError> PulseBackend::list_input_devices() {
  constexpr auto kLimit = std::chrono::seconds(5);
  auto* connection = connection_.get();
  auto listing = std::make_shared<Listing>();
  auto result = listing->result();
  connection->post([=] { connection->add(listing); });
  const bool answered = result.wait_for(kLimit) == std::future_status::ready;
  // Posted after a timeout too. The last reference goes away with this task, so the request's
  // destructor cancels its question on the connection's thread.
  connection->post([=, listing = std::move(listing)] { connection->remove(listing.get()); });
  if (answered) return result.get();
  return std::unexpected(BackendError{BackendErrorKind::Other, "the sound server did not answer"});
}

// Returns before anything is known of the device. Success, failure and audio reach the listener on
// the connection's thread, possibly before the caller has the handle.
std::unique_ptr<InputStream> PulseBackend::open_input(std::optional<std::string> wanted,
                                                      std::shared_ptr<InputListener> listener) {
  auto* connection = connection_.get();
  auto input = std::make_shared<Input>(std::move(wanted), std::move(listener),
                                       [connection](Input* ended) { connection->remove(ended); });
  connection->post([=] { connection->add(input); });
  return std::make_unique<Handle>(*connection, std::move(input));
}

bool PulseBackend::microphone_allowed() {
  // Without the qualifier the name would mean this very method, which would call itself without
  // end.
  return microphone::microphone_allowed();
}

// The first call makes the back end and with it the connection. Later calls get the same one, also
// when threads race for the first.
Microphones& shared_microphones() {
  static auto& backend = *new PulseBackend;  // threads may still use it while the process exits
  return backend;
}

}  // namespace quillvox::microphone
