/*
 * Walks a recording window by window and hands each piece of text on before reading further.
 * `recognise` reads from the last cut, lets `plan_segment_cut` choose where the segment ends
 * unless the window reaches the end of the recording, and gives those samples to the recogniser.
 * The next read begins at that cut, so segments touch without gap or overlap, and the audio behind
 * a cut is read a second time. `is_silent` makes a similar walk over full windows, but looks at
 * their tags alone.
 */
#include "transcription/recognition.h"

#include <algorithm>

#include "transcription/chinese_script.h"
#include "transcription/quiet_speech_gain.h"
#include "transcription/segment_text.h"

namespace quillvox::transcription {

using enum RecognitionError::Kind;
using spool::CaptureWindow;
using spool::SampleTag;

namespace {

// A tenth of a second, in samples. With no pause as long as this, the cut goes to the quietest
// moment instead.
constexpr std::size_t kShortestPause = spool::kSampleRate / 10;

bool is_pause(SampleTag tag) {
  return tag == SampleTag::Noise || tag == SampleTag::PossibleSpeech;
}

// Of the windows of `width` samples that begin every `step` samples in [from, to), the middle of
// the one with the least energy.
std::size_t find_quietest_position(std::span<const float> samples, std::size_t from, std::size_t to,
                                   std::size_t step, std::size_t width) {
  // `to` doubles as "none yet", since the middle of a window lies before it. It is also the answer
  // when the range is shorter than `width`. Of equal energies the earliest stays.
  std::size_t quietest = to;
  double least = 0;
  for (std::size_t start = from; start + width <= to; start += step) {
    double energy = 0;
    for (float sample : samples.subspan(start, width)) energy += double(sample) * sample;
    if (quietest == to || energy < least) {
      quietest = start + width / 2;
      least = energy;
    }
  }
  return quietest;
}

// Longer audio than this the model doesn't take.
std::uint64_t longest_window(const audio::AsrModel& model) {
  const std::int64_t limit = model.info.capabilities.max_audio_ms;
  // Zero, a negative number or more than 25 seconds counts as no usable limit, and the spool's
  // longest window holds. A limit of 20'000 gives 20 seconds of samples.
  const bool is_limited = limit >= 1 && limit <= 25'000;
  return is_limited ? std::uint64_t(limit) * (spool::kSampleRate / 1000) : spool::kLongestWindow;
}

bool reaches_end(const CaptureWindow& window) {
  return window.end() >= window.readable_limit;
}

}  // namespace

std::string RecognitionError::text() const {
  // Indexed by Kind, so the names must keep the order of the enum's numbers.
  constexpr const char* kKinds[] = {"integrity", "admission", "stale",   "journal",
                                    "engine",    "capture",   "artifact"};
  return kKinds[kind] + (reason ? ": " + *reason : "");
}

engine::RunOptions run_options(const audio::AsrModel& model) {
  engine::RunOptions options;
  if (model.speaker.language == "auto") {
    options.spoken = model.speaker.spoken;
  } else {
    options.language = model.speaker.language;
  }
  return options;
}

std::size_t plan_segment_cut(const CaptureWindow& window) {
  const std::size_t length = window.samples.size();
  // In a window of 25 seconds: pauses from 5 to 24 seconds; the quietest moment from 19 to 24.
  const std::size_t first = length / 5, last = length - length / 25;
  std::size_t cut = 0, longest = 0;
  // A pause that crosses a bound counts only with its part inside: in 25 seconds, one from 4 to 6
  // is taken as 5 to 6 and cut at 5.5. Of equally long ones the first wins.
  for (std::size_t start = first; start < last;) {
    if (!is_pause(window.tags[start])) {
      ++start;
      continue;
    }
    std::size_t end = start;
    while (end < last && is_pause(window.tags[end])) ++end;
    if (end - start > longest) {
      longest = end - start;
      cut = start + longest / 2;
    }
    start = end;
  }
  if (longest >= kShortestPause) return cut;
  return find_quietest_position(window.samples, length - length * 6 / 25, last,
                                spool::kSampleRate / 100, spool::kSampleRate / 10);
}

std::expected<bool, RecognitionError> is_silent(const RecordingReader& read) {
  for (std::uint64_t start = 0;;) {
    auto window = read(start, spool::kLongestWindow);
    if (!window) return std::unexpected(Capture);
    const bool all_noise =
        std::ranges::all_of(window->tags, [](SampleTag tag) { return tag == SampleTag::Noise; });
    // What is missing may have been speech.
    if (!all_noise || window->end_state == spool::CaptureWindowEnd::Incomplete) return false;
    // A window without samples passes `all_of`, so an empty recording that ended properly is
    // silent.
    if (reaches_end(*window)) return window->end_state == spool::CaptureWindowEnd::Complete;
    start = window->end();
  }
}

std::expected<void, RecognitionError> recognise(
    const RecordingReader& read, audio::AsrSession& recogniser, const audio::AsrModel& model,
    const std::function<bool()>& wanted,
    const std::function<std::expected<void, RecognitionError>(const Segment&)>& keep) {
  const auto twice = [&](auto step) -> std::expected<void, RecognitionError> {
    if (!wanted()) return std::unexpected(Stale);
    auto done = step();
    // Only a failing recogniser or profile is worth a second try. Any other error, or a second
    // failure, goes back as it is.
    if (!done && (done.error() == Engine || done.error() == Journal) && wanted()) done = step();
    return done;
  };

  const engine::RunOptions options = run_options(model);
  Segment segment;
  for (;; ++segment.index, segment.start = segment.end) {
    auto window = read(segment.start, longest_window(model));
    if (!window) return std::unexpected(Capture);
    // With nothing left to read this is success; for an empty recording `keep` is never called.
    if (window->samples.empty()) return {};
    const bool is_last = reaches_end(*window);
    const std::size_t length = is_last ? window->samples.size() : plan_segment_cut(*window);
    segment.end = segment.start + length;
    segment.text.clear();

    const auto tags = std::span(window->tags).first(length);
    // Noise alone skips the recogniser, but the segment still goes to `keep` with an empty text,
    // so that indices and sample ranges have no hole.
    if (!std::ranges::all_of(tags, [](SampleTag tag) { return tag == SampleTag::Noise; })) {
      const auto samples = std::span(window->samples).first(length);
      const float gain = quiet_speech_gain(samples);
      // In place and outside `twice`: a second try gets the same louder samples, not samples
      // amplified twice.
      if (gain > 1) std::ranges::for_each(samples, [&](float& sample) { sample *= gain; });
      auto recognised = twice([&]() -> std::expected<void, RecognitionError> {
        auto transcript =
            recogniser.submit(std::span(window->samples).first(length), options, wanted);
        if (!transcript) {
          // `wanted` can also end the recogniser's work. Such a failure must count as Stale, or it
          // would be reported as the engine's.
          if (!wanted()) return std::unexpected(Stale);
          return std::unexpected(RecognitionError(Engine, transcript.error()));
        }
        segment.text =
            convert_chinese_script(std::string(trim_white_space(transcript->raw_text)),
                                   transcript->language.value_or(""), model.speaker.chinese_script);
        if (segment.text.find('\0') != std::string::npos) return std::unexpected(Integrity);
        return {};
      });
      if (!recognised) return recognised;
    }
    // Apart from the recogniser's tries, so a failing `keep` is repeated with the finished text
    // and costs no new recognition.
    if (auto kept = twice([&] { return keep(segment); }); !kept) return kept;
    if (is_last) return {};
  }
}

}  // namespace quillvox::transcription
