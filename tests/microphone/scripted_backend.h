// A microphone that does what a test tells it.
#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "base/thread.h"
#include "system/microphone/backend.h"

namespace quillvox::microphone {

// Set the fields first, then open one recorder at a time. Everything that the microphone does
// happens in its order, on a thread of its own.
class ScriptedBackend final : public Microphones {
 public:
  DeviceDescriptor device{"mic", "USB Mic", "Scripted", 1, true};
  std::uint32_t rate = 16000;
  std::uint16_t channels = 1;
  std::atomic<bool> allowed = true;
  std::optional<BackendError> refusal;  // the answer to an opening
  bool answers_open = true;
  bool answers_finish = true;
  bool confirms_release = true;
  std::optional<std::string> opened;  // what was asked for last

  ~ScriptedBackend() override { settle(); }

  void hear(std::vector<float> samples) {
    post([=, this] {
      if (listener_) listener_->audio(samples);
    });
  }
  void lose(std::size_t frames) {
    post([=, this] {
      if (listener_) listener_->overrun(frames);
    });
  }
  void fail(BackendError error) {
    post([=, this] {
      if (listener_) listener_->failed(error);
    });
  }
  void answer_open() {
    post([this] {
      if (listener_ && listener_->found(device, rate, channels)) listener_->started();
    });
  }
  void confirm_release() {
    post([this] { ended_->released(); });
  }
  // Returns when all of the above is done.
  void settle() {
    std::promise<void> done;
    post([&] { done.set_value(); });
    done.get_future().wait();
  }

  std::expected<std::vector<DeviceDescriptor>, BackendError> list_input_devices() override {
    return std::vector{device};
  }
  std::unique_ptr<InputStream> open_input(std::optional<std::string> wanted,
                                          std::shared_ptr<InputListener> listener) override {
    opened = std::move(wanted);
    post([=, this] {
      listener_ = listener;
      if (refusal) listener_->failed(*refusal);
    });
    if (answers_open && !refusal) answer_open();
    return std::make_unique<Stream>(*this);
  }
  bool microphone_allowed() override { return allowed; }

 private:
  struct Stream final : InputStream {
    explicit Stream(ScriptedBackend& owner) : backend(owner) {}
    ~Stream() override {
      backend.post([&backend = backend] {
        backend.ended_ = std::exchange(backend.listener_, nullptr);
        if (backend.confirms_release) backend.ended_->released();
      });
    }
    void finish() override {
      backend.post([&backend = backend] {
        if (backend.listener_ && backend.answers_finish) backend.listener_->finished();
      });
    }
    ScriptedBackend& backend;
  };

  void post(std::function<void()> task) { thread_.post(std::move(task)); }

  std::shared_ptr<InputListener> listener_, ended_;
  base::TaskPool thread_{1, "scripted-mic"};
};

}  // namespace quillvox::microphone
