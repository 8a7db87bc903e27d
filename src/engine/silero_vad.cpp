/*
 * Detects speech by running a network in onnxruntime, frame by frame. load_vad creates the network
 * once, and the sessions of a detector share it, each with its own audio buffer, memory and
 * loudness level. A session must be prepared before it is fed; feed then hands whole frames to
 * judge, which puts the end of the previous frame in front, amplifies quiet audio, runs the
 * network and carries its memory over to the next frame. Where the library can't be loaded,
 * load_vad gives out spectral_vad instead.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <string>

#include "engine/onnx_runtime.h"
#include "engine/voice_activity.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;

// At 16,000 samples a second this is 32 ms, and feed gives one probability for each.
constexpr std::size_t kFrame = 512;
constexpr std::size_t kContext = 64;  // the network also sees the end of the frame before
// Must agree with the shape {2, 1, 128} in prepare, which makes 256 floats.
constexpr std::size_t kMemory = 2 * 128;

// Deletes an object of the library.
template <auto kRelease>
struct Release {
  const onnx::Functions* library;
  template <class T>
  void operator()(T* object) const {
    (library->*kRelease)(object);
  }
};
template <class T, auto kRelease>
using Owned = std::unique_ptr<T, Release<kRelease>>;

using Environment = Owned<onnx::Environment, &onnx::Functions::release_environment>;
using Options = Owned<onnx::SessionOptions, &onnx::Functions::release_session_options>;
using Memory = Owned<onnx::MemoryInfo, &onnx::Functions::release_memory>;
using Network = Owned<onnx::Session, &onnx::Functions::release_session>;
using Tensor = Owned<onnx::Tensor, &onnx::Functions::release_tensor>;

// Runs one call of the library after another until one fails, and keeps that one's reason.
class Calls {
 public:
  explicit Calls(const onnx::Functions* library) : library_(library) {}

  // After a failure the remaining calls are skipped, so null arguments never reach the library. In
  // a chain, the arguments of a link are evaluated after the links before it have run, a rule
  // since C++17; that is why options.get() and outputs[0] already hold what the earlier links
  // made.
  template <class F, class... Arguments>
  Calls& then(F function, Arguments... arguments) {
    if (failure_) return *this;
    if (onnx::Status* status = (library_->*function)(arguments...)) {
      // Copies the reason, because the text belongs to the status that is released next.
      failure_ = library_->error_text(status);
      library_->release_status(status);
    }
    return *this;
  }
  // For calls that make an object.
  template <class F, class T, class Deleter, class... Arguments>
  Calls& make(std::unique_ptr<T, Deleter>& object, F function, Arguments... arguments) {
    // Stays null if the call is skipped or fails, which leaves the object empty. The function must
    // take the place for its new object as the last argument.
    T* made = nullptr;
    then(function, arguments..., &made);
    object.reset(made);
    return *this;
  }
  EngineResult<void> result(EngineStatus status, std::string operation) const {
    if (failure_) return std::unexpected(EngineError{status, std::move(operation), *failure_});
    return {};
  }

 private:
  const onnx::Functions* library_;
  std::optional<std::string> failure_;
};

// The network and what every session needs of the library. Its run call may be made by several
// threads at once.
struct Model {
  explicit Model(const onnx::Functions* functions)
      : library(functions),
        environment(nullptr, {functions}),
        memory(nullptr, {functions}),
        network(nullptr, {functions}) {}

  const onnx::Functions* library;
  // Declared before the network and so released after it, as the library needs the environment for
  // as long as a session exists.
  Environment environment;
  Memory memory;
  Network network;
};

// Holds the state of one stream of audio. Its tensors point at its own arrays, so it must not be
// moved once prepared, and two threads must not feed it at once.
class SileroSession final : public VadSession {
 public:
  explicit SileroSession(std::shared_ptr<const Model> model) : model_(std::move(model)) {}

  EngineResult<void> prepare() {
    static constexpr std::int64_t kInputShape[] = {1, kContext + kFrame};
    static constexpr std::int64_t kMemoryShape[] = {2, 1, 128};
    Calls calls(model_->library);
    auto tensor = [&](Tensor& object, auto& data, std::span<const std::int64_t> shape,
                      onnx::ElementType type) {
      calls.make(object, &onnx::Functions::create_tensor, model_->memory.get(),
                 static_cast<void*>(&data), sizeof(data), shape.data(), shape.size(), type);
    };
    tensor(input_tensor_, input_, kInputShape, onnx::ElementType::Float);
    tensor(memory_tensor_, memory_, kMemoryShape, onnx::ElementType::Float);
    // Borrows the leading 1 of the input's shape, as the rate is a tensor with one element.
    tensor(rate_tensor_, rate_, std::span(kInputShape).first(1), onnx::ElementType::Int64);
    return calls.result(EngineStatus::OutOfMemory, "vad session");
  }

  // 1024 samples give two probabilities, and no samples give an empty list. If a frame fails, the
  // results of the call are dropped, but the frames before it have already changed the memory and
  // the level.
  EngineResult<std::vector<float>> feed(std::span<const float> samples) override {
    if (samples.size() % kFrame != 0) {
      return std::unexpected(EngineError{EngineStatus::InvalidArgument, "vad feed",
                                         "audio is not a whole number of frames"});
    }
    std::vector<float> result;
    result.reserve(samples.size() / kFrame);
    for (; !samples.empty(); samples = samples.subspan(kFrame)) {
      auto probability = judge(samples.first<kFrame>());
      if (!probability) return std::unexpected(probability.error());
      result.push_back(*probability);
    }
    return result;
  }

  // Fills the arrays in place, since the tensors keep pointing at them.
  void reset() override {
    input_.fill(0);
    memory_.fill(0);
    recent_energy_.fill(0);
    level_ = 0;
  }

 private:
  EngineResult<float> judge(std::span<const float, kFrame> frame) {
    // Must happen before the new frame overwrites the end: samples 512 to 575 go to 0 to 63. They
    // keep the gain of their own frame, and are zeros after a reset.
    std::copy(input_.end() - kContext, input_.end(), input_.begin());
    const float gain = follow_level(frame);
    std::transform(frame.begin(), frame.end(), input_.begin() + kContext,
                   [&](float sample) { return std::clamp(sample * gain, -1.0f, 1.0f); });

    static constexpr const char* kInputs[] = {"input", "state", "sr"};
    static constexpr const char* kOutputs[] = {"output", "stateN"};
    const onnx::Tensor* inputs[] = {input_tensor_.get(), memory_tensor_.get(), rate_tensor_.get()};
    // Null entries make the library allocate the outputs, which this function then has to release.
    onnx::Tensor* outputs[2] = {};
    void* probability = nullptr;
    void* memory = nullptr;
    const auto* library = model_->library;
    auto done = Calls(library)
                    .then(&onnx::Functions::run, model_->network.get(), nullptr, kInputs, inputs, 3,
                          kOutputs, 2, outputs)
                    .then(&onnx::Functions::tensor_data, outputs[0], &probability)
                    .then(&onnx::Functions::tensor_data, outputs[1], &memory)
                    .result(EngineStatus::Backend, "vad feed");
    float result = 0;
    // Both pointers lead into the output tensors, so the values are copied out before the release
    // below. After a failure the old memory stays.
    if (done) {
      result = std::clamp(*static_cast<float*>(probability), 0.0f, 1.0f);
      std::copy_n(static_cast<float*>(memory), kMemory, memory_.begin());
    }
    // Runs after a failure too, since the network may have answered before a later call failed.
    for (onnx::Tensor* output : outputs) {
      if (output) library->release_tensor(output);
    }
    if (!done) return std::unexpected(done.error());
    return result;
  }

  // The network misses much of very quiet speech, so that is amplified to an ordinary level. The
  // level falls slowly: pauses between words keep the gain of the words.
  float follow_level(std::span<const float, kFrame> frame) {
    constexpr float kOrdinaryLevel = 0.05f;
    constexpr float kLargestGain = 30;
    float energy = 0;
    for (float sample : frame) energy += sample * sample;
    std::shift_left(recent_energy_.begin(), recent_energy_.end(), 1);
    recent_energy_.back() = energy;
    float sum = 0;
    for (float value : recent_energy_) sum += value;
    // The loudness is taken over the last five frames, or 160 ms. A rise counts at once, while a
    // fall is limited to 0.05 % a frame, so the level needs about 1386 frames, or 44 seconds, to
    // halve.
    level_ = std::max(0.9995f * level_, std::sqrt(sum / (recent_energy_.size() * kFrame)));
    // A level of 0.01 gives a gain of 5, and 0.001 gives 30 instead of 50. Above 0.05 the gain
    // stays 1, so loud audio is never turned down. The tiny floor prevents a division by zero in
    // silence.
    return std::clamp(kOrdinaryLevel / std::max(level_, 1e-9f), 1.0f, kLargestGain);
  }

  // Has to stand before the tensors, whose deleters are initialised from it. Being destroyed after
  // them, it also keeps the model alive until they are released.
  std::shared_ptr<const Model> model_;
  // The tensors below refer to these.
  std::array<float, kContext + kFrame> input_{};
  std::array<float, kMemory> memory_{};
  std::int64_t rate_ = 16'000;
  Tensor input_tensor_{nullptr, {model_->library}};
  Tensor memory_tensor_{nullptr, {model_->library}};
  Tensor rate_tensor_{nullptr, {model_->library}};

  std::array<float, 5> recent_energy_{};  // of the last frames
  float level_ = 0;
};

// Sessions hold the model through a shared pointer of their own, so they may outlive this object.
class SileroVad final : public VadModel {
 public:
  explicit SileroVad(std::shared_ptr<const Model> model) : model_(std::move(model)) {}
  std::uint32_t sample_rate() const override { return 16'000; }
  std::uint32_t frame_size() const override { return kFrame; }
  EngineResult<std::unique_ptr<VadSession>> open_session() const override {
    auto session = std::make_unique<SileroSession>(model_);
    if (auto ready = session->prepare(); !ready) return std::unexpected(ready.error());
    return session;
  }

 private:
  std::shared_ptr<const Model> model_;
};

}  // namespace

fs::path default_vad_weights() {
  return onnx::speech_folder() / "silero_vad.onnx";
}

EngineResult<std::shared_ptr<const VadModel>> load_vad(const fs::path& weights) {
  const onnx::Functions* library = onnx::functions();
  // Comes before the look at the weights, so a missing weights file is an error only where the
  // library is present. The frame size passed on is the same as the network's.
  if (!library) return spectral_vad(kFrame);

  const std::string operation = "load " + weights.string();
  std::error_code error;
  if (!fs::is_regular_file(weights, error)) {
    return std::unexpected(EngineError{EngineStatus::FileNotFound, operation, "no such file"});
  }
  constexpr int kOnlyFatalErrors = 4;
  constexpr int kPlainAllocator = 0, kDefaultMemory = 0;
  auto model = std::make_shared<Model>(library);
  // Needed only until the session is created, and released on return.
  Options options(nullptr, {library});
  std::size_t inputs = 0, outputs = 0;
  Calls calls(library);
  calls.make(model->environment, &onnx::Functions::create_environment, kOnlyFatalErrors, "quillvox")
      .make(model->memory, &onnx::Functions::create_cpu_memory, kPlainAllocator, kDefaultMemory)
      .make(options, &onnx::Functions::create_session_options)
      .then(&onnx::Functions::set_threads_within_operation, options.get(), 1)
      .then(&onnx::Functions::set_threads_between_operations, options.get(), 1)
      .make(model->network, &onnx::Functions::create_session, model->environment.get(),
            weights.c_str(), options.get())
      .then(&onnx::Functions::input_count, model->network.get(), &inputs)
      .then(&onnx::Functions::output_count, model->network.get(), &outputs);
  if (auto loaded = calls.result(EngineStatus::LoadFailed, operation); !loaded) {
    return std::unexpected(loaded.error());
  }
  // judge passes exactly three inputs and asks for two outputs. Names aren't compared here, so a
  // network with the right counts but other names fails when it is first run.
  if (inputs != 3 || outputs != 2) {
    return std::unexpected(
        EngineError{EngineStatus::LoadFailed, operation, "not a voice detector"});
  }
  return std::make_shared<SileroVad>(std::move(model));
}

}  // namespace quillvox::engine
