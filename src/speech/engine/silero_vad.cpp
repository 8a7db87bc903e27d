/*
 * Gives one speech probability from 0 to 1 for every 512 samples of 16 kHz audio, using a neural
 * network that ONNX Runtime runs. Sessions share the model's network, but each has its own audio
 * context, network memory and loudness level, so its frames must come in order and reset() must
 * stand between unrelated recordings. Each frame is amplified, joined to the end of the one before
 * and run together with the memory that the last run returned. load_vad() turns to the spectral
 * detector when there is no runtime, and otherwise tries the weights on a silent frame before it
 * hands out the model.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "speech/engine/onnx_runtime.h"
#include "speech/engine/voice_activity.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kFrame = 512;
constexpr std::size_t kContext = 64;  // the network also sees the end of the frame before
// As many numbers as the "state" tensor of shape {2, 1, 128} holds: 256.
constexpr std::size_t kMemory = 2 * 128;

class SileroSession final : public VadSession {
 public:
  explicit SileroSession(std::shared_ptr<const onnx::Network> network)
      : network_(std::move(network)) {}

  // Empty audio gives an empty result. If the network fails on a frame, the whole call returns an
  // error and the results of the frames before it are dropped.
  EngineResult<std::vector<float>> feed(std::span<const float> samples) override {
    // Checked before the first frame is judged, so refused audio leaves the session's state as it
    // was.
    if (samples.size() % kFrame != 0) {
      return std::unexpected(EngineError{EngineStatus::InvalidArgument, "vad feed",
                                         "audio is not a whole number of frames"});
    }
    std::vector<float> result;
    result.reserve(samples.size() / kFrame);
    try {
      for (; !samples.empty(); samples = samples.subspan(kFrame)) {
        result.push_back(judge(samples.first<kFrame>()));
      }
      return result;
    } catch (const onnx::Failure& failure) {
      return std::unexpected(EngineError{EngineStatus::Backend, "vad feed", failure.what()});
    }
  }

  void reset() override {
    input_.fill(0);
    memory_.fill(0);
    recent_energy_.fill(0);
    level_ = 0;
  }

 private:
  float judge(std::span<const float, kFrame> frame) {
    // Moves the last 64 of the 576 values to the front, which must happen before the new frame
    // overwrites them. They keep the gain of their own frame.
    std::copy(input_.end() - kContext, input_.end(), input_.begin());
    const float gain = follow_level(frame);
    std::transform(frame.begin(), frame.end(), input_.begin() + kContext,
                   [&](float sample) { return std::clamp(sample * gain, -1.0f, 1.0f); });

    static constexpr std::int64_t kRate[] = {16'000};
    const auto outputs = network_->run({{"input", onnx::Tensor(input_, {1, kContext + kFrame})},
                                        {"state", onnx::Tensor(memory_, {2, 1, 128})},
                                        {"sr", onnx::Tensor(kRate, {1})}},
                                       {"output", "stateN"});
    const auto probability = outputs[0].numbers(), memory = outputs[1].numbers();
    // The copy below writes into a fixed array, so a memory of another size must stop here. feed()
    // turns the exception into an error.
    if (probability.empty() || memory.size() != memory_.size()) {
      throw onnx::Failure("not a voice detector");
    }
    std::ranges::copy(memory, memory_.begin());
    return std::clamp(probability[0], 0.0f, 1.0f);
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
    // A louder stretch raises the level at once, while the factor halves it only after about 1386
    // frames, or 44 seconds. The sum covers five frames, 2560 samples; after a reset the missing
    // ones count as silence.
    level_ = std::max(0.9995f * level_, std::sqrt(sum / (recent_energy_.size() * kFrame)));
    // A level of 0.01 gives a gain of 5, and one of 0.05 or more leaves the sound alone. The tiny
    // lower bound keeps digital silence from dividing by zero; it gets the largest gain.
    return std::clamp(kOrdinaryLevel / std::max(level_, 1e-9f), 1.0f, kLargestGain);
  }

  const std::shared_ptr<const onnx::Network> network_;
  std::array<float, kContext + kFrame> input_{};
  std::array<float, kMemory> memory_{};
  std::array<float, 5> recent_energy_{};  // of the last frames
  float level_ = 0;
};

class SileroVad final : public VadModel {
 public:
  explicit SileroVad(const fs::path& weights)
      : network_(std::make_shared<onnx::Network>(weights, 1)) {}
  std::uint32_t sample_rate() const override { return 16'000; }
  std::uint32_t frame_size() const override { return kFrame; }
  EngineResult<std::unique_ptr<VadSession>> open_session() const override {
    // The session holds the network too, so it may outlive the model.
    return std::make_unique<SileroSession>(network_);
  }

 private:
  const std::shared_ptr<const onnx::Network> network_;
};

}  // namespace

fs::path default_vad_weights() {
  return onnx::speech_folder() / "silero_vad.onnx";
}

EngineResult<std::shared_ptr<const VadModel>> load_vad(const fs::path& weights) {
  // The weights aren't looked at in this case, so a missing file is no error. The frame size is
  // the same with either detector.
  if (onnx::version().empty()) return spectral_vad(kFrame);

  const std::string operation = "load " + weights.string();
  std::error_code error;
  if (!fs::is_regular_file(weights, error)) {
    return std::unexpected(EngineError{EngineStatus::FileNotFound, operation, "no such file"});
  }
  try {
    // The constructor reports a bad file by throwing, the trial run below by its return value;
    // both end as LoadFailed. The trial has a session of its own, so it leaves nothing behind in
    // later ones.
    auto model = std::make_shared<SileroVad>(weights);
    // Another kind of network fails here.
    if (auto heard = (*model->open_session())->feed(std::vector<float>(kFrame)); !heard) {
      return std::unexpected(
          EngineError{EngineStatus::LoadFailed, operation, std::move(heard.error().reason)});
    }
    return model;
  } catch (const onnx::Failure& failure) {
    return std::unexpected(EngineError{EngineStatus::LoadFailed, operation, failure.what()});
  }
}

}  // namespace quillvox::engine
