/*
 * Plays the short sounds that mark the start and the stop of a recording. play() queues them for a
 * single worker thread, while try_out() blocks its caller. Both go through sound(), which computes
 * or reads the samples, applies the volume, looks up the output device and writes to PulseAudio.
 * The built-in themes are computed in mono at kRate, and a custom one is read from the data
 * folder. Failures are logged and not reported to the caller.
 */
#include "dictation/recording/recording_cues.h"

#include <pulse/error.h>
#include <pulse/simple.h>
#include <sndfile.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <expected>
#include <memory>
#include <numbers>
#include <vector>

#include "base/data_folders.h"
#include "base/log.h"
#include "base/product.h"
#include "base/thread.h"
#include "dictation/recording/output_devices.h"

namespace quillvox::recording {
namespace {

constexpr std::uint32_t kRate = 32'000;
constexpr int kLongest = 10;  // seconds of a file of the user's

struct Sound {
  std::vector<float> samples;  // with the channels interleaved
  pa_sample_spec format{PA_SAMPLE_FLOAT32LE, kRate, 1};
};

// Ramps down over the last 320 samples, a hundredth of a second at kRate, so that the end doesn't
// click: with 160 left, the factor is 0.5.
float fade(std::size_t left) {
  return std::min(1.0f, float(left) / (0.01f * kRate));
}

// Two bars, struck one after the other: upwards to start, downwards to stop.
Sound marimba(bool start) {
  const float pitches[] = {start ? 587.33f : 880.0f, start ? 880.0f : 587.33f};
  Sound sound{std::vector<float>(start ? 5760 : 7200)};
  // The second note begins after a third of the sound: at sample 1920 of 5760 to start, which is
  // 0.06 seconds in. The first one rings on beneath it.
  const std::size_t second_note = sound.samples.size() / 3;
  for (std::size_t i = 0; i < sound.samples.size(); ++i) {
    float value = 0;
    for (std::size_t note = 0; note < 2; ++note) {
      if (i < note * second_note) continue;
      const float time = float(i - note * second_note) / kRate;
      const float attack = std::min(1.0f, time / 0.004f);
      value += attack * std::exp(-time / 0.045f) *
               std::sin(2 * std::numbers::pi_v<float> * pitches[note] * time);
    }
    // Each note stays within 1, so their sum times 0.275 stays within 0.55 and can't clip.
    sound.samples[i] = 0.275f * fade(sound.samples.size() - i) * value;
  }
  return sound;
}

// A bubble that rises to start, and sinks to stop.
Sound pop(bool start) {
  Sound sound{std::vector<float>(kRate / 10)};
  float phase = 0;
  for (std::size_t i = 0; i < sound.samples.size(); ++i) {
    const float place = float(i) / float(sound.samples.size());
    // Covers one and a half octaves, between 350 Hz and about 990 Hz.
    const float pitch = 350 * std::exp2(1.5f * (start ? place : 1 - place));
    // Added up step by step because the pitch changes with each sample. Multiplying the present
    // pitch by the whole time would bend it too far.
    phase += 2 * std::numbers::pi_v<float> * pitch / kRate;
    sound.samples[i] = 0.4f * std::min(1.0f, 20 * place) * std::exp(-4 * place) *
                       fade(sound.samples.size() - i) * std::sin(phase);
  }
  return sound;
}

std::expected<Sound, std::string> read_own(const std::filesystem::path& path) {
  SF_INFO info{};
  const std::unique_ptr<SNDFILE, int (*)(SNDFILE*)> file(sf_open(path.c_str(), SFM_READ, &info),
                                                         sf_close);
  // Without a file, libsndfile keeps the reason of the failed open under a null handle.
  if (!file) return std::unexpected(sf_strerror(nullptr));
  // Capped before the cast: 257 channels would otherwise wrap round to 1 and pass for mono.
  // PulseAudio's check below refuses 255.
  Sound sound{.format = {PA_SAMPLE_FLOAT32LE, std::uint32_t(info.samplerate),
                         std::uint8_t(std::min(info.channels, 255))}};
  if (!pa_sample_spec_valid(&sound.format)) return std::unexpected("its format isn't supported");
  // A file of 25 seconds at 44,100 Hz is cut to 441,000 frames.
  const auto frames = std::min<sf_count_t>(info.frames, sf_count_t{kLongest} * info.samplerate);
  sound.samples.resize(std::size_t(frames * info.channels));
  // Shrinks to what was really read, as a damaged file may hold fewer frames than its header says.
  sound.samples.resize(
      std::size_t(sf_readf_float(file.get(), sound.samples.data(), frames) * info.channels));
  return sound;
}

std::expected<Sound, std::string> sound_of(RecordingCue cue, settings::SoundTheme theme) {
  const bool start = cue == RecordingCue::Start;
  if (theme == settings::SoundTheme::Custom) return read_own(own_cue(cue));
  return theme == settings::SoundTheme::Pop ? pop(start) : marimba(start);
}

// None: the system's choice.
std::optional<std::string> device_called(const std::optional<std::string>& name) {
  if (!name || *name == "Default") return {};
  // The settings keep the name, but the server wants its own id. If two devices share a name, the
  // first one listed is taken.
  const auto devices = list_output_devices();
  if (devices) {
    const auto found = std::ranges::find(*devices, *name, &OutputDevice::name);
    if (found != devices->end()) return found->id;
  }
  // Reached when the list couldn't be had as well as when the name isn't in it. The cue is then
  // played on the default device.
  base::log_diagnostic(base::LogLevel::Warn,
                       "Device '" + *name + "' not found, using default device");
  return {};
}

void sound(RecordingCue cue, const CueSounds& sounds, const std::function<bool()>& wanted) {
  const auto fail = [&](const std::string& why) {
    const bool is_own = sounds.theme == settings::SoundTheme::Custom;
    base::log_diagnostic(
        base::LogLevel::Error,
        "Failed to play sound '" +
            (is_own ? own_cue(cue).string() : std::string(records::name_of(sounds.theme))) +
            "': " + why);
  };
  auto prepared = sound_of(cue, sounds.theme);
  if (!prepared) return fail(prepared.error());
  // Limited after scaling, since a volume above 1 could push samples out of range.
  for (float& sample : prepared->samples) {
    sample = std::clamp(sounds.volume * sample, -1.0f, 1.0f);
  }
  const auto device = device_called(sounds.device);
  int error = 0;
  const std::string application(base::kVisibleName);
  std::unique_ptr<pa_simple, decltype(&pa_simple_free)> output(
      pa_simple_new(nullptr, application.c_str(), PA_STREAM_PLAYBACK,
                    device ? device->c_str() : nullptr, "Recording cue", &prepared->format, nullptr,
                    nullptr, &error),
      pa_simple_free);
  // Asked again, because finding the device and connecting can take seconds, and a cue that comes
  // too late is worse than none.
  if (output && !wanted()) return;
  const auto& samples = prepared->samples;
  // Draining waits until the sound has been played. Freeing the connection straight after the
  // write would cut its end off.
  if (!output ||
      pa_simple_write(output.get(), samples.data(), samples.size() * sizeof(samples[0]), &error) <
          0 ||
      pa_simple_drain(output.get(), &error) < 0) {
    fail(pa_strerror(error));
  }
}

}  // namespace

void play(RecordingCue cue, const CueSounds& sounds, std::function<bool()> wanted) {
  // Never destroyed: the program's end must not wait for a sound server that hangs.
  static auto& player = *new base::TaskPool(1, "recording-cue");
  // Counted from the call and not from the worker's turn, so a cue that waits behind another for
  // over a second is dropped.
  const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  player.post([=, wanted = std::move(wanted)] {
    const auto still_wanted = [&] { return std::chrono::steady_clock::now() < latest && wanted(); };
    if (still_wanted()) sound(cue, sounds, still_wanted);
  });
}

void try_out(RecordingCue cue, const CueSounds& sounds) {
  sound(cue, sounds, [] { return true; });
}

// sound() reads this file anew for each cue, so a replaced one is heard from the next cue on.
std::filesystem::path own_cue(RecordingCue cue) {
  return base::data_root() / (cue == RecordingCue::Start ? "custom_start.wav" : "custom_stop.wav");
}

}  // namespace quillvox::recording
