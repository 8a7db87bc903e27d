// Cuts a recording into pieces that a recogniser takes one by one.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace quillvox::engine {

struct SpeechPiece {
  std::size_t start = 0;  // samples
  std::size_t end = 0;
};

// Cuts in pauses, in pieces of `shortest` (3 seconds) to 25 seconds where the speaker allows it,
// and leaves the silence at the ends of each piece out. Measured against feeding the whole
// recording this costs no words and keeps their times right: decoders drop silence from their count
// of time. For audio at 16 kHz.
std::vector<SpeechPiece> cut_at_pauses(std::span<const float> samples,
                                       std::size_t shortest = 48'000);

// The same in as few pieces of up to 25 seconds as possible: what stands around a word helps most
// models to understand it.
std::vector<SpeechPiece> cut_into_few(std::span<const float> samples);

// The quietest place in the middle half of at least two seconds.
std::size_t quietest_middle(std::span<const float> samples);

}  // namespace quillvox::engine
