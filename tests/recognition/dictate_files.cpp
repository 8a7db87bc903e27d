// dictate-files [--spoken LANGUAGE]... MODEL FILE...: recognises recordings of 32-bit float samples
// at 16 kHz as if somebody who speaks English and Russian, or these languages, were speaking them,
// whose pauses are as long as the recogniser needs. Prints a line for each, with tabs in between:
// the seconds from the end of the recording to the text, the text, the language of most of it.
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <thread>

#include "dictation/recording/recording_sink.h"
#include "recordings/spoken.h"
#include "speech/engine/supervisor.h"
#include "speech/engine/worker.h"
#include "speech/recognition/recognition.h"
#include "speech/recognition/segment_text.h"
#include "support/sounds.h"
#include "support/temporary_folder.h"

namespace {

using namespace quillvox;
using Clock = std::chrono::steady_clock;

// Lends one engine with its loaded model to the recordings in turn, so load, retain and release
// have nothing to do. It holds the engine by reference and must not outlive it.
class Recogniser final : public recognition::AsrSession {
 public:
  Recogniser(engine::EngineSupervisor& engine, const engine::LoadedInfo& info,
             std::vector<std::string> spoken)
      : engine_(engine), info_(info), spoken_(std::move(spoken)) {}
  void load() override {}
  std::expected<recognition::AsrModel, std::string> loaded_info() override {
    return recognition::AsrModel{.info = info_, .speaker = {.spoken = spoken_}};
  }
  std::expected<engine::Transcript, std::string> submit(
      std::span<const float> samples, const engine::RunOptions& options,
      const std::function<bool()>& wanted) override {
    // Set before the call and cleared after it, whether it succeeds or fails, so that dictate can
    // see from its own thread when the recogniser is done.
    is_busy = true;
    auto heard = engine_.transcribe({.samples = samples, .options = options, .wanted = wanted});
    is_busy = false;
    if (!heard) return std::unexpected(heard.error().text());
    return std::move(heard->transcript);
  }
  void retain() override {}
  void release() override {}

  std::atomic<bool> is_busy = false;

 private:
  engine::EngineSupervisor& engine_;
  const engine::LoadedInfo info_;
  const std::vector<std::string> spoken_;
};

// If recognition fails, text holds the error's and the rest keep their defaults; if the recording
// can't be closed, the texts are empty and the wait is 0.
struct Dictated {
  std::string text, language;
  double wait = 0;
};

// Delivers the speech as fast as it can rather than in real time, but stops at each new pause
// until the recogniser is idle. So the recogniser has its chance to listen ahead, and the wait at
// the end is only for what is left.
Dictated dictate(const tests::Audio& speech, const engine::VadModel& detector,
                 Recogniser& recogniser) {
  const test::TemporaryFolder folder;
  const auto job = test::new_job();
  const auto owner = test::owner_of(job);
  const auto& [key, holder, token] = job.identity;
  auto signals = std::make_shared<recording::RecordingSignals>();
  recording::RecordingSessionSink sink(*recording::SpeechGate::open(detector),
                                       *recordings::start_recording(folder.path(), job, owner),
                                       signals,
                                       {.started = [] {}, .continuous = [] { return true; }});
  recordings::RecordingWindowCache cache;
  std::string text;
  // Reads back from the folder what the sink writes there. Its callbacks refer to cache and text,
  // so it comes after them and is destroyed before them.
  recognition::Recognition recognition(
      {.read =
           [&](std::uint64_t start, std::uint64_t length) {
             return recordings::read_window(folder.path(), owner, key, token, cache, start, length);
           },
       .recogniser = recogniser,
       .wanted = [] { return true; },
       .keep =
           [&](const auto&, const recognition::Segment& segment) {
             recognition::join_text(text, segment.text);
             return recognition::Recognition::Done();
           }});
  recognition.follow(signals->progress);

  const std::size_t frame = detector.frame_size();
  std::optional<std::uint64_t> pause;
  for (std::size_t start = 0; start < speech.size(); start += frame) {
    tests::Audio samples(speech.begin() + start,
                         speech.begin() + std::min(start + frame, speech.size()));
    const std::size_t count = samples.size();
    // Fills up the last frame with zeros, so that the sink gets frames of one size; count says how
    // many samples are real.
    samples.resize(frame);
    sink.deliver({samples, count});
    // exchange returns the old pause and stores the new one; optional's == takes pause by
    // reference and so sees the new. From none to 16000 it waits; from 16000 to none, or without a
    // change, it goes on.
    if (std::exchange(pause, signals->progress.value().pause) == pause || !pause) continue;
    // For the disk, and then for the recogniser.
    do {
      // Sleeps before it looks, since is_busy is still false until the recogniser has been given
      // the sound.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    } while (recogniser.is_busy);
  }
  if (!recordings::close_recording(std::move(sink.files()), recordings::RecordingEnd::Stopped))
    return {};
  // The clock starts once the recording is closed, so closing it isn't counted.
  const auto released = Clock::now();
  if (auto done = recognition.finish(); !done) return {.text = done.error().text()};
  const std::chrono::duration<double> wait = Clock::now() - released;
  return {text, recognition.language(), wait.count()};
}

}  // namespace

int main(int count, char** arguments) {
  // Comes before all else: as a worker the program must not start a supervisor of its own.
  if (count > 1 && arguments[1] == std::string_view("--transcribe-worker")) {
    return engine::run_transcribe_worker();
  }
  // Writing to a pipe whose reader is gone then returns an error instead of ending the program.
  std::signal(SIGPIPE, SIG_IGN);
  base::set_console_log_level(base::LogLevel::Error);
  std::vector<std::string> spoken;
  int next = 1;
  // Takes options in pairs, and only if a value follows. After --spoken de MODEL FILE, next is 3,
  // the model, and the files begin at 4.
  for (; next + 1 < count && arguments[next] == std::string_view("--spoken"); next += 2) {
    spoken.push_back(arguments[next + 1]);
  }
  if (spoken.empty()) spoken = {"en", "ru"};
  const auto engine = engine::EngineSupervisor::start({});
  const auto detector = engine::load_vad(engine::default_vad_weights());
  const auto loaded = (*engine)->load({.path = arguments[next]});
  if (!detector || !loaded) return 1;
  Recogniser recogniser(**engine, *loaded, std::move(spoken));
  for (int i = next + 1; i < count; ++i) {
    const auto [text, language, wait] =
        dictate(tests::read_clip(arguments[i]), **detector, recogniser);
    std::printf("%.3f\t%s\t%s\n", wait, text.c_str(), language.c_str());
    std::fflush(stdout);
  }
  return 0;
}
