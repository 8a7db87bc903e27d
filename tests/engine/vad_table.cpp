// vad-table FOLDER: how much speech the voice detectors miss, and how much noise they take for
// speech. FOLDER holds spoken clips, each 32-bit float samples at 16 kHz. Prints a table and fails
// when a detector misses too much.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "../support/sounds.h"
#include "speech/engine/voice_activity.h"

namespace {

using namespace quillvox::engine;
using namespace quillvox::tests;

// The threshold belongs to the detector, since the scores of the two aren't on a common scale. It
// also tells them apart in the check of the noise rows.
struct Detector {
  const char* name;
  std::shared_ptr<const VadModel> model;
  float threshold;
};

// One frame above the threshold is enough to count the whole clip as speech. A detector that can't
// run aborts the program, so that a failure isn't counted as silence.
bool hears_speech(const Detector& detector, Audio audio) {
  const std::size_t frame = detector.model->frame_size();
  // Rounds up to whole frames and fills with zeros, so the end of a clip isn't lost: with frames
  // of 512, 80000 samples become 157 frames, or 80384 samples.
  audio.resize((audio.size() + frame - 1) / frame * frame);
  // A new session for each clip, so nothing heard in the last one affects this one.
  auto session = detector.model->open_session();
  if (!session) std::abort();
  auto probabilities = (*session)->feed(audio);
  if (!probabilities) std::abort();
  return std::ranges::any_of(*probabilities, [&](float p) { return p > detector.threshold; });
}

}  // namespace

int main(int, char** arguments) {
  const auto clips = read_clips(arguments[1]);
  auto silero = load_vad(default_vad_weights());
  if (!silero) {
    std::printf("%s\n", silero.error().text().c_str());
    return 1;
  }
  const std::vector<Detector> detectors = {
      {"silero", *silero, 0.3f},
      {"earshot", spectral_vad(), 0.5f},
  };
  std::printf("%zu spoken clips\n%-28s", clips.size(), "% judged speech");
  for (const auto& detector : detectors) std::printf("%10s", detector.name);
  std::printf("\n");

  // With missing weights or 100 clips or fewer the table is still printed, but the program fails
  // whatever the shares are.
  bool good = std::filesystem::exists(default_vad_weights()) && clips.size() > 100;
  // Prints one line with the share of sounds each detector took for speech. A share that isn't
  // accepted gets a "!" and makes the program fail at the end.
  auto row = [&](const std::string& title, std::size_t count,
                 const std::function<Audio(std::size_t)>& audio,
                 const std::function<bool(const Detector&, double)>& accepts) {
    std::printf("%-28s", title.c_str());
    for (const auto& detector : detectors) {
      std::size_t heard = 0;
      for (std::size_t i = 0; i < count; ++i) heard += hears_speech(detector, audio(i));
      const double share = 100.0 * heard / count;
      const bool accepted = accepts(detector, share);
      good &= accepted;
      std::printf("%9.1f%c", share, accepted ? ' ' : '!');
    }
    std::printf("\n");
    std::fflush(stdout);
  };

  struct Level {
    int percent;
    int noise;
  };
  // Speech must be found in 99.5 % of the clips: of 200 clips, one may be missed, but two give
  // 99.0 % and fail.
  for (auto [percent, floor] : {Level{100, -75}, {5, -65}, {5, -55}, {1, -75}}) {
    row(
        "speech " + std::to_string(percent) + " %, noise " + std::to_string(floor) + " dB",
        clips.size(),
        [&](std::size_t i) {
          Audio audio = noise(Color::Pink, clips[i].size(), floor, i);
          // Scales the clip before adding it to the noise: at 5 %, a sample of 0.8 adds 0.04.
          for (std::size_t s = 0; s < audio.size(); ++s) audio[s] += percent * clips[i][s] / 100;
          return audio;
        },
        [](const Detector&, double share) { return share >= 99.5; });
  }
  for (int level : {-75, -65, -55, -50, -40, -30}) {
    row(
        "noise " + std::to_string(level) + " dB", 60,
        [&](std::size_t i) { return noise(Color(i % 3), 5 * 16'000, level, 1000 + i); },
        [](const Detector& detector, double share) {
          // The detector with the threshold 0.5 is exempt: its false alarms are printed but never
          // fail the table. The other one may have none.
          return share == 0 || detector.threshold == 0.5f;
        });
  }
  row(
      "digital silence", 1, [](std::size_t) { return Audio(5 * 16'000); },
      [](const Detector&, double share) { return share == 0; });
  return good ? 0 : 1;
}
