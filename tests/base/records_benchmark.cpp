// Reads and writes a transcript of 2 MB, with our tables and with nlohmann-json and its macros.
// Fails when ours are slower.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

#include "base/records.h"

namespace benchmark {

struct Word {
  std::string text;
  double start = 0, end = 0;
  float confidence = 0;
};
struct Segment {
  std::string text;
  double start = 0, end = 0;
  std::vector<Word> words;
};
struct Transcript {
  std::string text;
  std::string language;
  bool is_final = false;
  std::vector<Segment> segments;
};

// Both sets of macros list the same fields for the same three structs, so the two libraries
// convert identical C++ data and the timings differ through their own code alone.
RECORD(Word, FIELD(text), FIELD(start), FIELD(end), FIELD(confidence))
RECORD(Segment, FIELD(text), FIELD(start), FIELD(end), FIELD(words))
RECORD(Transcript, FIELD(text), FIELD(language), FIELD(is_final), FIELD(segments))

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Word, text, start, end, confidence)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Segment, text, start, end, words)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Transcript, text, language, is_final, segments)

Transcript long_dictation() {
  Transcript transcript{.text = {}, .language = "ru", .is_final = true, .segments = {}};
  // Cyrillic letters take two bytes each in UTF-8 and the quotes must be escaped, so neither
  // library is timed on plain ASCII alone.
  constexpr const char* kWords[] = {"сегодня", "we", "\"quote\"", "встретимся", "at", "noon"};
  for (int i = 0; i < 3000; ++i) {
    Segment segment{.text = {}, .start = i * 2.5, .end = i * 2.5 + 2.4, .words = {}};
    for (int k = 0; k < 8; ++k) {
      // The first word moves on by one per segment: segment 0 starts with kWords[0], segment 1
      // with kWords[1]. With 8 words out of 6, the first two come twice.
      const char* text = kWords[(i + k) % 6];
      // The last word, k = 7, starts 2.1 after its segment and ends at 2.37, just inside the
      // segment's length of 2.4.
      const double start = segment.start + k * 0.3;
      segment.words.push_back({text, start, start + 0.27, 0.9f - 0.01f * float(k)});
      segment.text.append(text).append(" ");
    }
    transcript.text += segment.text;
    // The move empties the segment, so its text has to be appended to the transcript before this.
    transcript.segments.push_back(std::move(segment));
  }
  return transcript;
}

// The fastest of 15, in milliseconds.
template <class F>
double measure(F&& work) {
  // Any real run is far below 1e9 ms, so the first pass replaces this value.
  double best = 1e9;
  for (int i = 0; i < 15; ++i) {
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best;
}

}  // namespace benchmark

int main() {
  using namespace benchmark;
  using quillvox::records::from_json;
  using quillvox::records::to_json;
  const Transcript transcript = long_dictation();
  const std::string text = to_json(transcript);
  // Each library later reads the text it wrote itself, so neither depends on how the other formats
  // numbers or orders keys.
  const std::string other_text = nlohmann::json(transcript).dump();
  std::size_t sum = 0;  // so that no work is left out

  const double our_write = measure([&] { sum += to_json(transcript).size(); });
  // The time for nlohmann-json includes building its json tree from the structs, because dump()
  // works on that tree.
  const double other_write = measure([&] { sum += nlohmann::json(transcript).dump().size(); });
  const double our_read = measure([&] { sum += from_json<Transcript>(text)->segments.size(); });
  const double other_read =
      measure([&] { sum += nlohmann::json::parse(other_text).get<Transcript>().segments.size(); });

  std::printf(
      "%.1f MB   read %.1f ms, nlohmann-json %.1f ms   write %.1f ms, nlohmann-json %.1f ms\n",
      double(text.size()) / 1e6, our_read, other_read, our_write, other_write);
  // The exit code is 0 only when ours are at least as fast both ways; a tie passes. Testing sum
  // here makes the sizes gathered in the timed lambdas count.
  return our_read <= other_read && our_write <= other_write && sum > 0 ? 0 : 1;
}
