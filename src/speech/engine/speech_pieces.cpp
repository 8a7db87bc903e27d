/*
 * Finds places to cut a recording by the loudness of its 10 ms frames. cut_at_pauses() derives a
 * pause threshold from the recording itself, cuts in the middle of long enough pauses, forces cuts
 * where none comes in time, and then trims the silence from each piece. cut_into_few() joins those
 * pieces again as far as the length limit allows, and quietest_middle() uses the same search as
 * the forced cuts. Places are frames inside and become samples on the way out.
 */
#include "speech/engine/speech_pieces.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace quillvox::engine {
namespace {

// Everything below counts in frames of 10 ms.
constexpr std::size_t kFrame = 160;
constexpr std::size_t kPause = 30;
constexpr std::size_t kLongest = 2500;
constexpr std::size_t kForcedCutFrom = 1500;
constexpr std::size_t kMargin = 20;  // stays at the ends of a piece

using Levels = std::span<const float>;

// Samples after the last whole frame are left out. The small starting energy makes digital silence
// -100 dB instead of the logarithm of zero.
std::vector<float> levels_of(std::span<const float> samples) {
  std::vector<float> levels(samples.size() / kFrame);
  for (std::size_t i = 0; i < levels.size(); ++i) {
    float energy = 1e-10f;
    for (float sample : samples.subspan(i * kFrame, kFrame)) energy += sample * sample / kFrame;
    levels[i] = 10 * std::log10(energy);
  }
  return levels;
}

// The levels must not be empty, or the size minus one wraps around. Of 101 levels, 5 percent picks
// the one at place 5 in sorted order.
float percentile(Levels levels, std::size_t percent) {
  std::vector<float> sorted(levels.begin(), levels.end());
  auto place = sorted.begin() + (sorted.size() - 1) * percent / 100;
  std::nth_element(sorted.begin(), place, sorted.end());
  return *place;
}

// The middle of the quietest pause's length between two frames.
std::size_t quietest_place(Levels levels, std::size_t from, std::size_t to) {
  auto sum_at = [&](std::size_t start) {
    return std::accumulate(levels.begin() + start, levels.begin() + start + kPause, 0.0f);
  };
  std::size_t best = from;
  // This first window is read without a look at `to`, so 30 levels must follow `from`.
  float least = sum_at(from);
  for (std::size_t start = from + 1; start + kPause <= to; ++start) {
    if (const float sum = sum_at(start); sum < least) {
      least = sum;
      best = start;
    }
  }
  return best + kPause / 2;
}

}  // namespace

std::vector<SpeechPiece> cut_at_pauses(std::span<const float> samples, std::size_t shortest) {
  const std::vector<float> levels = levels_of(samples);
  if (levels.empty()) return {};

  const float floor = percentile(levels, 5);
  // With a floor of -60 dB and loud speech at -20 dB, frames below -50 dB count as a pause. In an
  // even recording the threshold still lies 6 dB above the floor.
  const float pause_level = floor + std::max(6.0f, (percentile(levels, 95) - floor) / 4);
  std::vector<std::size_t> cuts{0};
  auto cut_at = [&](std::size_t place) {
    // A stretch of 6000 frames is first cut somewhere between 1500 and 2500 frames after the last
    // cut, and again until at most 2500 remain.
    while (place - cuts.back() > kLongest) {
      cuts.push_back(quietest_place(levels, cuts.back() + kForcedCutFrom, cuts.back() + kLongest));
    }
    cuts.push_back(place);
  };
  for (std::size_t i = 0; i < levels.size();) {
    const std::size_t start = i;
    while (i < levels.size() && levels[i] < pause_level) ++i;
    const std::size_t middle = (start + i) / 2;
    if (i - start >= kPause && (middle - cuts.back()) * kFrame >= shortest) cut_at(middle);
    // A loud frame ends the inner loop at once; without this step the outer one would stay on it
    // forever.
    if (i == start) ++i;
  }
  if (cuts.back() < levels.size()) cut_at(levels.size());

  std::vector<SpeechPiece> pieces;
  for (std::size_t i = 1; i < cuts.size(); ++i) {
    const Levels piece = Levels(levels).subspan(cuts[i - 1], cuts[i] - cuts[i - 1]);
    // Measured against the piece's own loud frames, so a quiet speaker isn't trimmed away. At
    // least one frame reaches this level, so both searches below find something.
    const float silence = percentile(piece, 95) - 30;
    auto loud = [&](float level) { return level >= silence; };
    const std::size_t first = std::find_if(piece.begin(), piece.end(), loud) - piece.begin();
    // One past the last loud frame, as the distance from a reverse iterator to rend() is the index
    // plus one.
    const std::size_t last = piece.rend() - std::find_if(piece.rbegin(), piece.rend(), loud);
    const std::size_t start = cuts[i - 1] + (first > kMargin ? first - kMargin : 0);
    const std::size_t end = cuts[i - 1] + std::min(last + kMargin, piece.size());
    pieces.push_back({start * kFrame, end * kFrame});
  }
  // What doesn't fill a frame belongs to the last piece.
  if (pieces.back().end == levels.size() * kFrame) pieces.back().end = samples.size();
  return pieces;
}

std::vector<SpeechPiece> cut_into_few(std::span<const float> samples) {
  std::vector<SpeechPiece> pieces;
  for (const SpeechPiece& piece : cut_at_pauses(samples)) {
    // Pieces of 10, 10 and 4 seconds without gaps become one of 24; 3 more would exceed 25 and
    // start a new one. Silence trimmed between joined pieces comes back, and counts.
    if (!pieces.empty() && piece.end - pieces.back().start <= kLongest * kFrame) {
      pieces.back().end = piece.end;
    } else {
      pieces.push_back(piece);
    }
  }
  return pieces;
}

std::size_t quietest_middle(std::span<const float> samples) {
  const std::vector<float> levels = levels_of(samples);
  return quietest_place(levels, levels.size() / 4, levels.size() - levels.size() / 4) * kFrame;
}

}  // namespace quillvox::engine
