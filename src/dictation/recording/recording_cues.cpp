#include "dictation/recording/recording_cues.h"

#include <pulse/error.h>
#include <pulse/simple.h>

#include <chrono>
#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/product.h"
#include "base/thread.h"

namespace quillvox::recording {
namespace {

constexpr std::uint32_t kRate = 32'000;

// Two notes, struck one after the other: upwards to start, downwards to stop.
std::vector<std::int16_t> sound_of(RecordingCue cue) {
  const bool start = cue == RecordingCue::Start;
  const float pitches[] = {start ? 587.33f : 880.0f, start ? 880.0f : 587.33f};
  std::vector<std::int16_t> samples(start ? 5760 : 7200);
  const std::size_t second_note = samples.size() / 3;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    float value = 0;
    for (std::size_t note = 0; note < 2; ++note) {
      if (i < note * second_note) continue;
      const float time = float(i - note * second_note) / kRate;
      const float attack = std::min(1.0f, time / 0.004f);
      value += attack * std::exp(-time / 0.045f) *
               std::sin(2 * std::numbers::pi_v<float> * pitches[note] * time);
    }
    const float fade = std::min(1.0f, float(samples.size() - i) / (0.01f * kRate));
    samples[i] = static_cast<std::int16_t>(9000 * fade * value);
  }
  return samples;
}

}  // namespace

void play(RecordingCue cue, std::function<bool()> wanted) {
  // Never destroyed: the program's end must not wait for a sound server that hangs.
  static auto& player = *new base::TaskPool(1, "recording-cue");
  const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  player.post([=, wanted = std::move(wanted)] {
    const auto still_wanted = [&] { return std::chrono::steady_clock::now() < latest && wanted(); };
    if (!still_wanted()) return;
    const pa_sample_spec format{PA_SAMPLE_S16LE, kRate, 1};
    int error = 0;
    const std::string application(base::kVisibleName);
    std::unique_ptr<pa_simple, decltype(&pa_simple_free)> output(
        pa_simple_new(nullptr, application.c_str(), PA_STREAM_PLAYBACK, nullptr, "Recording cue",
                      &format, nullptr, nullptr, &error),
        pa_simple_free);
    if (output && !still_wanted()) return;
    const auto samples = sound_of(cue);
    if (!output ||
        pa_simple_write(output.get(), samples.data(), samples.size() * sizeof(samples[0]), &error) <
            0 ||
        pa_simple_drain(output.get(), &error) < 0) {
      base::log_diagnostic(base::LogLevel::Warn,
                           std::string("Recording cue playback failed: ") + pa_strerror(error));
    }
  });
}

}  // namespace quillvox::recording
