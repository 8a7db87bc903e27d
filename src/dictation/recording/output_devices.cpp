/*
 * Asks the PulseAudio server for its sinks and marks the default one. Each call makes a Question
 * with a main loop and a connection of its own, driven on the caller's thread. The callbacks run
 * inside wait(), which also checks the one deadline of five seconds that covers connecting and
 * both queries.
 */
#include "dictation/recording/output_devices.h"

#include <pulse/pulseaudio.h>

#include <chrono>
#include <memory>

namespace quillvox::recording {
namespace {

// One question to the sound server, on a connection of its own.
class Question {
 public:
  using Answer = std::expected<std::vector<OutputDevice>, std::string>;

  Answer ask() {
    if (pa_context_connect(context_.get(), nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) {
      return failure();
    }
    const auto state = [&] { return pa_context_get_state(context_.get()); };
    while (state() != PA_CONTEXT_READY) {
      if (!PA_CONTEXT_IS_GOOD(state()) || !wait()) return failure();
    }
    const auto of_server = [](pa_context*, const pa_server_info* server, void* self) {
      if (server && server->default_sink_name) {
        static_cast<Question*>(self)->default_ = server->default_sink_name;
      }
    };
    // The list ends with a call whose sink is null.
    const auto of_sinks = [](pa_context*, const pa_sink_info* sink, int, void* self) {
      if (sink) static_cast<Question*>(self)->add(*sink);
    };
    // In this order, because add() compares each sink with default_, which the first answer fills
    // in. The second query isn't sent until the first is done.
    if (!finish(pa_context_get_server_info(context_.get(), of_server, this)) ||
        !finish(pa_context_get_sink_info_list(context_.get(), of_sinks, this))) {
      return failure();
    }
    return std::move(devices_);
  }

 private:
  template <auto kFree>
  struct Freed {
    void operator()(auto* object) const { kFree(object); }
  };

  void add(const pa_sink_info& sink) {
    const std::string name = sink.description ? sink.description : "Unknown";
    devices_.push_back({sink.name, name, sink.name == default_});
  }
  // Only a completed operation counts: one that was cancelled, or was still running when wait()
  // gave up, answers false. A null operation means that the request couldn't be made.
  bool finish(pa_operation* operation) {
    if (!operation) return false;
    while (pa_operation_get_state(operation) == PA_OPERATION_RUNNING && wait()) {
    }
    const bool done = pa_operation_get_state(operation) == PA_OPERATION_DONE;
    pa_operation_unref(operation);
    return done;
  }
  // False: the server doesn't answer.
  bool wait() {
    // Limits each poll to a tenth of a second, so that the deadline is checked even when the
    // server is silent.
    constexpr int kLook = 100'000;  // microseconds
    return pa_mainloop_prepare(loop_.get(), kLook) >= 0 && pa_mainloop_poll(loop_.get()) >= 0 &&
           pa_mainloop_dispatch(loop_.get()) >= 0 && std::chrono::steady_clock::now() < latest_;
  }
  Answer failure() const {
    return std::unexpected(std::string(pa_strerror(pa_context_errno(context_.get()))));
  }

  const std::chrono::steady_clock::time_point latest_ =
      std::chrono::steady_clock::now() + std::chrono::seconds(5);
  // Declared before the context, and so destroyed after it, since the context uses this loop's
  // API.
  const std::unique_ptr<pa_mainloop, Freed<pa_mainloop_free>> loop_{pa_mainloop_new()};
  const std::unique_ptr<pa_context, Freed<pa_context_unref>> context_{
      pa_context_new(pa_mainloop_get_api(loop_.get()), "Parlomo")};
  std::string default_;
  std::vector<OutputDevice> devices_;
};

}  // namespace

std::expected<std::vector<OutputDevice>, std::string> list_output_devices() {
  return Question().ask();
}

}  // namespace quillvox::recording
