/*
 * Finds where to cut a recording longer than 40 seconds. The detector gives a speech probability
 * for each frame, these become stretches of speech, the gaps between them become pauses, and the
 * best pauses become cuts. Each step takes the sorted result of the one before.
 */
#include "speech/files/long_form_chunks.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

namespace quillvox::files {
namespace {

constexpr std::size_t kSecond = 16'000;  // samples
constexpr std::size_t kLongestChunk = 40 * kSecond;
constexpr std::size_t kHalvedBelow = 45 * kSecond;  // a rest that would leave a tiny last chunk
constexpr std::size_t kShortestChunk = 5 * kSecond;

constexpr float kSpeechBegins = 0.5f, kSpeechEnds = 0.35f;  // probabilities
constexpr std::size_t kShortestPause = kSecond / 10;
constexpr std::size_t kShortestSpeech = kSecond / 4;
constexpr std::size_t kMargin = kSecond * 30 / 1000;  // around speech, as far as there is room

// One for each frame; the last frame is filled up with silence.
engine::EngineResult<std::vector<float>> speech_probabilities(std::span<const float> samples,
                                                              const engine::VadModel& detector) {
  const std::size_t frame_size = detector.frame_size();
  auto session = detector.open_session();
  if (!session) return std::unexpected(session.error());
  // With frames of 512 samples, 1,200 samples give 1,024 in whole frames; the other 176 are padded
  // to 512, which makes three probabilities.
  const std::size_t whole = samples.size() - samples.size() % frame_size;
  auto probabilities = (*session)->feed(samples.first(whole));
  if (probabilities && whole < samples.size()) {
    std::vector<float> rest(samples.begin() + whole, samples.end());
    rest.resize(frame_size);
    auto last = (*session)->feed(rest);
    if (!last) return last;
    probabilities->push_back(last->front());
  }
  return probabilities;
}

// How well a pause suits a cut: long, and about 30 seconds after the cut before.
double score(const Pause& pause, std::size_t begin) {
  // Being late costs twice as much as being early: a pause of 0.6 seconds scores 0.4 both at 32
  // seconds and at 26. Beyond one second, length earns nothing more. The pause must not lie before
  // `begin`, or the unsigned difference wraps.
  const double late = double(pause.middle - begin) / kSecond - 30;
  return std::min(pause.seconds, 1.0) - (late > 0 ? late * 0.1 : -late * 0.05);
}

}  // namespace

std::vector<Stretch> detect_speech_segments(std::span<const float> probabilities,
                                            std::size_t frame_size, std::size_t total) {
  std::vector<Stretch> speech;
  const auto add = [&](std::size_t start, std::size_t end) {
    // Speech of a quarter of a second or less is dropped as too short.
    if (end > start + kShortestSpeech) speech.push_back({start, end});
  };
  bool in_speech = false, in_pause = false;
  std::size_t start = 0, pause = 0;
  for (std::size_t frame = 0; frame < probabilities.size(); ++frame) {
    const std::size_t position = frame * frame_size;
    // Between the two thresholds nothing changes, so a probability wavering around one value
    // doesn't chop speech up.
    if (probabilities[frame] >= kSpeechBegins) {
      if (!in_speech) start = position;
      in_speech = true;
      in_pause = false;
    } else if (probabilities[frame] < kSpeechEnds && in_speech) {
      if (!in_pause) pause = position;
      in_pause = true;
      // The pause must last 1,600 samples before speech ends, and then it ends where the pause
      // began. With frames of 512 samples, four steps after the first quiet frame, 2,048 samples,
      // are enough.
      if (position - pause < kShortestPause) continue;
      add(start, pause);
      in_speech = in_pause = false;
    }
  }
  if (in_speech) add(start, total);
  if (speech.empty()) return speech;

  speech.front().start -= std::min(kMargin, speech.front().start);
  for (std::size_t i = 1; i < speech.size(); ++i) {
    // Neighbours share the gap, so widening can't make them overlap. A gap of 600 samples gives
    // 300 to each side, one of 2,000 gives the full 480.
    const std::size_t margin = std::min(speech[i].start - speech[i - 1].end, 2 * kMargin) / 2;
    speech[i - 1].end += margin;
    speech[i].start -= margin;
  }
  speech.back().end = std::min(speech.back().end + kMargin, total);
  return speech;
}

// Expects stretches in order and without overlap. Silence at either end counts as a pause, and a
// recording without speech is one single pause.
std::vector<Pause> find_pauses(std::span<const Stretch> speech, std::size_t total) {
  std::vector<Pause> pauses;
  std::size_t end = 0;
  const auto pause_until = [&](std::size_t start) {
    if (end < start) pauses.push_back({(start + end) / 2, double(start - end) / kSecond});
  };
  for (const Stretch& stretch : speech) {
    pause_until(stretch.start);
    end = stretch.end;
  }
  pause_until(total);
  return pauses;
}

std::vector<std::size_t> choose_cut_points(std::span<const Pause> pauses, std::size_t total) {
  std::vector<std::size_t> cuts;
  // Each cut lies at least 5 seconds after the one before, so the loop comes to an end.
  for (std::size_t begin = 0; total - begin > kLongestChunk; begin = cuts.back()) {
    // The best pause of all, and the best that leaves a decent rest.
    const Pause *best = nullptr, *best_with_rest = nullptr;
    const auto keep_better = [&](const Pause*& kept, const Pause& pause) {
      if (!kept || score(pause, begin) > score(*kept, begin)) kept = &pause;
    };
    for (const Pause& pause : pauses) {
      if (pause.middle < begin + kShortestChunk || pause.middle > begin + kLongestChunk) continue;
      keep_better(best, pause);
      if (total - pause.middle >= kShortestChunk) keep_better(best_with_rest, pause);
    }
    // A pause that leaves at least 5 seconds wins even over one with a better score.
    if (best_with_rest) best = best_with_rest;
    const std::size_t rest = total - begin;
    // Without a pause, a rest of 50 seconds is cut at 40 and leaves 10. One of 42 is cut at 21,
    // since a cut at 40 would leave 2.
    cuts.push_back(best                   ? best->middle
                   : rest >= kHalvedBelow ? begin + kLongestChunk
                                          : begin + rest / 2);
  }
  return cuts;
}

std::vector<Stretch> cut_long_recording(std::span<const float> samples,
                                        const MakeDetector& make_detector) {
  std::vector<std::size_t> cuts;
  if (samples.size() > kLongestChunk) {
    const auto detector = make_detector();
    // A detector that couldn't be made passes its error on here, so both failures end in the same
    // warning and no cuts.
    const auto probabilities =
        detector ? speech_probabilities(samples, **detector) : std::unexpected(detector.error());
    if (probabilities) {
      const auto speech =
          detect_speech_segments(*probabilities, (*detector)->frame_size(), samples.size());
      cuts = choose_cut_points(find_pauses(speech, samples.size()), samples.size());
    } else {
      base::log_diagnostic(base::LogLevel::Warn,
                           "Voice activity detection failed: " + probabilities.error().text() +
                               "; decoding the recording in one piece");
    }
  }
  std::vector<Stretch> chunks;
  std::size_t start = 0;
  // exchange yields the old start and sets the new one, so the chunks join without a gap. An empty
  // recording gives no chunks at all.
  for (std::size_t cut : cuts) chunks.push_back({std::exchange(start, cut), cut});
  if (start < samples.size()) chunks.push_back({start, samples.size()});
  return chunks;
}

}  // namespace quillvox::files
