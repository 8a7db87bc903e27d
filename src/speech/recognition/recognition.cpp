/*
 * Recognises a recording in segments, ahead while it is made and the rest at its end. follow()
 * starts a thread that loads the model and lets go_on() look at each new progress: a full window
 * or a sufficient pause becomes a segment, and a shorter pause is heard ahead in case nothing
 * follows. finish() joins that thread before it touches next_, heard_ and pause_, which therefore
 * need no lock. keep() hands a segment on and moves next_ behind it.
 */
#include "speech/recognition/recognition.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/thread.h"
#include "speech/recognition/chinese_script.h"
#include "speech/recognition/quiet_speech_gain.h"
#include "speech/recognition/segment_text.h"
#include "speech/recognition/spoken_language.h"

namespace quillvox::recognition {

using enum RecognitionError::Kind;
using recordings::kSampleRate;
using recordings::RecordingProgress;
using recordings::RecordingWindow;
using recordings::SampleTag;

namespace {

constexpr std::size_t kShortestPause = kSampleRate / 10;
// Of those that end in a long pause, and in any breath: what is left at the end stays short.
constexpr std::size_t kShortestSegment = 5 * kSampleRate, kOrdinarySegment = 10 * kSampleRate;
constexpr std::uint64_t kBehind = RecordingProgress::kPause;  // the last word
constexpr std::uint64_t kSlowestStart = kSampleRate;          // until a microphone delivers sound
constexpr int kLeastSpeed = 4;  // times that of speech, or it listens to nothing twice

// Possible speech is quiet enough to cut in, but hear() and find_silence() leave out nothing
// except pure noise.
bool is_pause(SampleTag tag) {
  return tag == SampleTag::Noise || tag == SampleTag::PossibleSpeech;
}

// Of the windows of `width` samples that begin every `step` samples in [from, to), the middle of
// the one with the least energy.
std::size_t find_quietest_position(std::span<const float> samples, std::size_t from, std::size_t to,
                                   std::size_t step, std::size_t width) {
  // `to` stands for none yet, and is the answer if no window fits.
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

bool reaches_end(const RecordingWindow& window) {
  return window.end() >= window.readable_limit;
}

Recognition::Done twice(const std::function<bool()>& wanted,
                        const std::function<Recognition::Done()>& step) {
  if (!wanted()) return std::unexpected(Stale);
  auto done = step();
  // The step must bear being repeated. Other errors, or a caller who has given up, end it after
  // the first time.
  if (!done && (done.error() == Engine || done.error() == Journal) && wanted()) done = step();
  return done;
}

}  // namespace

std::string RecognitionError::text() const {
  return std::string(records::name_of(kind)) + (reason ? ": " + *reason : "");
}

engine::RunOptions run_options(const AsrModel& model) {
  LanguagePlan wanted = plan(model.speaker.language, model.speaker.spoken, model.info.capabilities);
  engine::RunOptions options{.spoken = std::move(wanted.among)};
  // An empty language leaves the default of the options.
  if (!wanted.language.empty()) options.language = std::move(wanted.language);
  return options;
}

std::size_t plan_segment_cut(const RecordingWindow& window) {
  const std::size_t length = window.samples.size();
  // In a window of 25 seconds: pauses from 5 to 24 seconds; the quietest moment from 19 to 24.
  const std::size_t first = length / 5, last = length - length / 25;
  std::size_t cut = 0, longest = 0;
  for (std::size_t start = first; start < last;) {
    if (!is_pause(window.tags[start])) {
      ++start;
      continue;
    }
    std::size_t end = start;
    while (end < last && is_pause(window.tags[end])) ++end;
    // Among equals the earliest wins. A pause from sample 100000 to 104000 is cut at 102000, away
    // from the words on both sides.
    if (end - start > longest) {
      longest = end - start;
      cut = start + longest / 2;
    }
    start = end;
  }
  if (longest >= kShortestPause) return cut;
  // No pause lasts a tenth of a second, so the quietest tenth is sought in steps of 10 ms, late in
  // the window to keep the segment long.
  return find_quietest_position(window.samples, length - length * 6 / 25, last, kSampleRate / 100,
                                kSampleRate / 10);
}

std::expected<Silence, RecognitionError> find_silence(const RecordingReader& read) {
  bool all_zeros = true;
  for (std::uint64_t start = 0;;) {
    auto window = read(start, recordings::kLongestWindow);
    if (!window) return std::unexpected(Capture);
    const bool all_noise =
        std::ranges::all_of(window->tags, [](SampleTag tag) { return tag == SampleTag::Noise; });
    // What is missing may have been speech.
    if (!all_noise || window->end_state == recordings::RecordingWindowEnd::Incomplete) {
      return Silence::None;
    }
    all_zeros &= std::ranges::all_of(window->samples, [](float sample) { return sample == 0; });
    start = window->end();
    if (!reaches_end(*window)) continue;
    // Silence is certain only for a whole recording; more could still come.
    if (window->end_state != recordings::RecordingWindowEnd::Complete) return Silence::None;
    // Zeros alone prove little at first, as a microphone may take a second to deliver sound: half
    // a second of them is Quiet, two seconds are Muted.
    return all_zeros && start >= kSlowestStart ? Silence::Muted : Silence::Quiet;
  }
}

std::expected<std::uint64_t, RecognitionError> count_speech(const RecordingReader& read) {
  std::uint64_t speech = 0;
  for (std::uint64_t start = 0;;) {
    const auto window = read(start, recordings::kLongestWindow);
    if (!window) return std::unexpected(Capture);
    // One tag per sample, so the result is in samples.
    speech += window->tags.size() - std::ranges::count_if(window->tags, is_pause);
    if (reaches_end(*window)) return speech;
    start = window->end();
  }
}

Recognition::~Recognition() {
  parts_.recogniser.release();  // or its thread would wait for what it does at the moment
}

void Recognition::follow(const base::Watch<RecordingProgress>& progress) {
  progress_ = &progress;
  thread_ = base::start_thread("recognise-ahead", [this](std::stop_token stop) {
    parts_.recogniser.load();
    // The error isn't lost: finish() calls prepare() again and returns it.
    if (!prepare()) return;
    auto seen = progress_->get();
    // An error ends this thread without a report; finish() goes on from next_.start.
    while (go_on(seen.value, stop)) {
      auto newer = progress_->wait_newer(seen.revision, stop);
      if (!newer) return;
      seen = *newer;
    }
  });
}

Recognition::Done Recognition::finish() {
  thread_ = {};  // it is waited for, since what it hears at the moment may be the rest
  if (auto ready = prepare(); !ready) return ready;
  const auto end = progress_ ? progress_->value() : RecordingProgress();
  if (auto settled = settle(end); !settled) return settled;
  for (bool is_full = true; is_full;) {
    auto window = read(longest_window());
    if (!window) return std::unexpected(window.error());
    if (window->samples.empty()) return {};
    // A full window may have more behind it, and take() may cut it before its end; the next read
    // starts at that cut.
    is_full = window->samples.size() == longest_window();
    if (auto taken = take(std::move(*window), end); !taken) return taken;
  }
  return {};
}

Recognition::Done Recognition::prepare() {
  if (model_) return {};
  auto model = parts_.recogniser.loaded_info();
  if (!model) return std::unexpected(RecognitionError(Engine, model.error()));
  model_ = std::move(*model);
  return {};
}

Recognition::Done Recognition::go_on(const RecordingProgress& now, const std::stop_token& stop) {
  // Comes first because it may move next_, from which everything below is measured.
  if (auto settled = settle(now); !settled) return settled;
  const auto is_new = [&](const std::optional<std::uint64_t>& pause) {
    // An empty optional is less than any number, so the first comparison also guards the
    // dereference. A pause already heard ahead isn't new, and one whose last word isn't written
    // yet has to wait.
    return pause > next_.start && pause != pause_ && now.written >= *pause + kBehind;
  };
  std::uint64_t length = 0;
  // Before the pauses, since the model takes no more than this at once.
  if (now.written >= next_.start + longest_window()) {
    length = longest_window();
  } else if (is_new(now.long_pause) && ends_segment(*now.long_pause, now)) {
    length = *now.long_pause + kBehind - next_.start;
  } else if (is_new(now.breath) && ends_segment(*now.breath, now)) {
    length = *now.breath + kBehind - next_.start;
  } else if (is_new(now.pause) && !is_slow_) {
    return look_ahead(*now.pause, stop);
  } else {
    return {};
  }
  auto window = read(length);
  return window ? take(std::move(*window), now) : std::unexpected(window.error());
}

// Recognises what may be the rest. If somebody speaks on, the text isn't kept, unless the pause was
// long. But a recogniser is quicker with what it knows, so it goes on until there is more to hear.
Recognition::Done Recognition::look_ahead(std::uint64_t pause, const std::stop_token& stop) {
  auto window = read(pause + kBehind - next_.start);
  if (!window) return std::unexpected(window.error());
  // A copy, so next_ stays where it is until the text is really kept.
  heard_ = next_;
  heard_.end = window->end();
  const auto is_current = [&] {
    const auto now = progress_->value();
    const bool is_kept = now.pause == pause || ends_segment(pause, now);
    // Goes on while the pause is the current one or ends a segment. If somebody speaks on, it
    // continues until the next pause or until finish() stops the thread, as either brings
    // something newer to hear.
    return parts_.wanted() && (is_kept || (!now.pause && !stop.stop_requested()));
  };
  const auto heard = hear(*window, heard_, is_current);
  if (heard) {
    pause_ = pause;
    parts_.heard(heard_.text);
  }
  // Giving up on outdated audio is no failure, and an error here would end the thread.
  const bool is_outdated = !heard && heard.error() == Stale && parts_.wanted();
  return is_outdated ? Done() : heard;
}

// Decides on what was heard ahead, once somebody speaks on.
Recognition::Done Recognition::settle(const RecordingProgress& now) {
  // While the pause lasts, the decision stays open.
  if (!pause_ || pause_ == now.pause) return {};
  const std::uint64_t pause = *std::exchange(pause_, {});
  // Text that isn't kept is dropped; next_ hasn't moved, so the same audio is heard again with
  // what follows.
  return ends_segment(pause, now) ? keep(heard_) : Done();
}

bool Recognition::ends_segment(std::uint64_t pause, const RecordingProgress& now) const {
  // For a segment from 0, a long pause counts from 5 seconds on and a breath from 10.
  return (pause == now.long_pause && pause >= next_.start + kShortestSegment) ||
         (pause == now.breath && pause >= next_.start + kOrdinarySegment);
}

// A full window is cut where that cuts no word.
Recognition::Done Recognition::take(RecordingWindow window, const RecordingProgress& now) {
  const bool is_heard = pause_ && pause_ == now.pause;
  const bool is_full = window.samples.size() == longest_window();
  // Text heard ahead belongs to the whole stretch up to the pause, so it must not be cut.
  next_.end = is_full && !is_heard ? next_.start + plan_segment_cut(window) : window.end();
  if (is_heard) {
    next_.text = std::move(heard_.text);
    next_.language = std::move(heard_.language);
  } else if (auto heard = hear(window, next_, parts_.wanted); !heard) {
    return heard;
  }
  return keep(next_);
}

std::expected<RecordingWindow, RecognitionError> Recognition::read(std::uint64_t length) const {
  auto window = parts_.read(next_.start, length);
  if (!window) return std::unexpected(Capture);
  return std::move(*window);
}

// The segment says how much of the window, and gets the text.
Recognition::Done Recognition::hear(RecordingWindow& window, Segment& segment,
                                    const std::function<bool()>& wanted) {
  // The window may reach beyond the cut; what lies behind it is left for the next segment.
  const std::size_t length = segment.end - segment.start;
  segment.text.clear();
  const auto tags = std::span(window.tags).first(length);
  if (std::ranges::all_of(tags, [](SampleTag tag) { return tag == SampleTag::Noise; })) return {};
  const auto samples = std::span(window.samples).first(length);
  const float gain = quiet_speech_gain(samples);
  // Raised in place and outside twice(), or a second attempt would multiply the samples again.
  if (gain > 1) std::ranges::for_each(samples, [&](float& sample) { sample *= gain; });

  if (!vocabulary_) vocabulary_ = parts_.vocabulary();
  engine::RunOptions options = run_options(*model_);
  if (model_->info.supports_vocabulary) options.vocabulary = *vocabulary_;
  return twice(wanted, [&]() -> Done {
    const auto start = std::chrono::steady_clock::now();
    const auto transcript = parts_.recogniser.submit(samples, options, wanted);
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    // Less than 5 seconds count as 5, so short segments may take 1.25 seconds; one of 10 seconds
    // is slow after 2.5. go_on() then stops looking ahead.
    const bool is_slow =
        took.count() * kLeastSpeed > double(std::max(length, kShortestSegment)) / kSampleRate;
    // A quick failure says nothing about the speed and leaves the flag as it was.
    if (transcript || is_slow) is_slow_ = is_slow;
    if (!transcript) {
      // Whoever gave up gets Stale rather than an engine error.
      if (!wanted()) return std::unexpected(Stale);
      return std::unexpected(RecognitionError(Engine, transcript.error()));
    }
    segment.language = transcript->language.value_or("");
    segment.text = convert_chinese_script(std::string(trim_white_space(transcript->raw_text)),
                                          segment.language, model_->speaker.chinese_script);
    if (segment.text.find('\0') != std::string::npos) return std::unexpected(Integrity);
    return {};
  });
}

Recognition::Done Recognition::keep(const Segment& segment) {
  const auto kept = twice(parts_.wanted, [&] { return parts_.keep(*model_, segment); });
  if (!kept) return kept;
  // `segment` may be next_ itself, so its text is counted before next_ is replaced. That happens
  // after keeping succeeded; otherwise the start stays.
  languages_[segment.language] += segment.text.size();
  next_ = {.index = segment.index + 1, .start = segment.end};
  pause_.reset();
  return {};
}

std::string Recognition::language() const {
  // By the bytes of text in each language, not by the number of segments.
  const auto most =
      std::ranges::max_element(languages_, {}, [](const auto& each) { return each.second; });
  return most == languages_.end() ? "" : most->first;
}

// Longer audio than this the model doesn't take.
std::uint64_t Recognition::longest_window() const {
  const std::int64_t limit = model_->info.capabilities.max_audio_ms;
  // A limit of 20000 ms gives 320000 samples at 16 kHz. Zero, negative or longer limits fall back
  // to the longest window.
  const bool is_limited = limit >= 1 && limit <= 25'000;
  return is_limited ? std::uint64_t(limit) * (kSampleRate / 1000) : recordings::kLongestWindow;
}

}  // namespace quillvox::recognition
