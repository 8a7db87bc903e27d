// heard-recordings FOLDER: records spoken clips, every other one quietly and the rest in noise, and
// as many times silence or noise alone, and prints which of it goes to the recogniser. FOLDER holds
// the clips as 32-bit float samples at 16 kHz. Fails when speech is thrown away, or when the
// recogniser has to listen to much noise.
#include <cstdio>

#include "recording/studio.h"
#include "speech/recognition/recognition.h"
#include "support/sounds.h"

namespace {

using namespace quillvox;
using namespace quillvox::recording;
using tests::Audio;
using tests::Color;

Audio speech(const Audio& clip, int number) {
  const bool quiet = number % 2 == 0;  // a twentieth of the level in a still room
  Audio audio = tests::noise(Color(number % 3), clip.size() + 16'000, quiet ? -70 : -35, number);
  for (std::size_t i = 0; i < clip.size(); ++i) audio[i + 8000] += (quiet ? 0.05f : 1) * clip[i];
  return audio;
}

// From digital silence up to -40 dBFS.
Audio no_speech(int number, int count) {
  if (number == 0) return Audio(5 * 16'000);
  const double level = -90 + 50.0 * number / (count - 1);
  return tests::noise(Color(number % 3), 5 * 16'000, level, 1000 + number);
}

bool is_recognised(Studio& studio, const Audio& audio) {
  const auto dictation = studio.record();
  studio.microphone.hear(audio);  // all at once: the recorder has room for ten seconds
  const auto closed = dictation.end();
  if (!closed || !closed->gaps.empty()) throw std::runtime_error("the recording failed");
  const auto silence = recognition::find_silence(
      [&](std::uint64_t start, std::uint64_t) { return studio.read(dictation, start); });
  return silence.value() == recognition::Silence::None;
}

}  // namespace

int main(int, char** arguments) {
  const auto clips = tests::read_clips(arguments[1]);
  const int count = clips.size();
  Studio studio;
  bool good = count > 1;
  for (auto detector : {settings::VadBackend::Silero, settings::VadBackend::Earshot}) {
    if (!studio.settings.update([&](auto& all) { all.vad_backend = detector; })) return 1;
    int missed = 0, noises = 0;
    for (int i = 0; i < count; ++i) {
      missed += !is_recognised(studio, speech(clips[i], i));
      noises += is_recognised(studio, no_speech(i, count));
    }
    std::printf("%-8s %d of %d recordings with speech dropped, %d of %d without any recognised\n",
                records::name_of(detector).data(), missed, count, noises, count);
    good &= missed == 0;
    // The lighter detector can't tell loud noise from a voice.
    if (detector == settings::VadBackend::Silero) good &= noises <= 3 * count / 50;
  }
  return good ? 0 : 1;
}
