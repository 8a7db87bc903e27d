/*
 * Runs speech models on the processor. load_model() reads a few metadata entries, and the
 * architecture among them decides which loader makes the model. CpuModel::run() then cuts the
 * samples into pieces, has recognise() hear them one after another and joins the results with
 * append() into a transcript whose times count from the first sample. begin_stream() hands the
 * same model to a CpuStream.
 */
#include "speech/engine/cpu_engine.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <exception>
#include <fstream>

#include "base/languages.h"
#include "speech/engine/cpu_stream.h"
#include "speech/engine/neural_model.h"
#include "speech/engine/sphinx_model.h"
#include "speech/models/gguf.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

Figure milliseconds_since(Clock::time_point start) {
  return {std::chrono::duration<float, std::milli>(Clock::now() - start).count()};
}

std::string processor_name() {
  std::ifstream file("/proc/cpuinfo");
  for (std::string line; std::getline(file, line);) {
    // In "model name\t: X" the colon is at 11, so the name starts at 13. Without ": " the smaller
    // value is size - 2, and substr() starts at the very end and gives an empty name instead of
    // throwing.
    if (line.starts_with("model name"))
      return line.substr(std::min(line.find(": "), line.size() - 2) + 2);
  }
  return "";
}

// Its words have their times from the beginning of the piece.
void append(Transcript& transcript, const SpeechPiece& piece, std::string text,
            std::vector<Word> words) {
  // Multiplied before the division to keep the fraction: a start at half of kSampleRate gives 500
  // ms, not 0.
  const auto start_ms = static_cast<std::int64_t>(piece.start * 1000 / kSampleRate);
  Segment segment;
  segment.t0_ms = start_ms;
  segment.t1_ms = static_cast<std::int64_t>(piece.end * 1000 / kSampleRate);
  // Taken before the new words are added: with 5 words there and 3 new ones, this segment begins
  // at 5 and the next at 8. seg_index below likewise relies on the segment not being in the list
  // yet.
  segment.first_word = static_cast<std::int32_t>(transcript.words.size());
  segment.n_words = static_cast<std::int32_t>(words.size());
  for (Word& word : words) {
    word.t0_ms += start_ms;
    word.t1_ms += start_ms;
    word.seg_index = static_cast<std::int32_t>(transcript.segments.size());
  }
  // Words narrow the segment to what was spoken. Without them it keeps the bounds of the whole
  // piece.
  if (!words.empty()) {
    segment.t0_ms = words.front().t0_ms;
    segment.t1_ms = words.back().t1_ms;
  }
  std::ranges::move(words, std::back_inserter(transcript.words));
  if (!transcript.text.empty()) transcript.text += ' ';
  // Copied here first, because the next line moves the text away.
  transcript.text += text;
  segment.text = std::move(text);
  transcript.segments.push_back(std::move(segment));
}

class CpuEngine final : public SpeechEngine {
 public:
  CpuEngine() { set_sphinx_log({}); }

  void set_log(Log log) override { set_sphinx_log(std::move(log)); }
  std::string version() const override { return version_; }
  EngineResult<void> init_backends(bool) override { return {}; }

  std::vector<DeviceInfo> devices() override {
    DeviceInfo processor;
    processor.name = "CPU";
    processor.description = processor_name();
    processor.kind = "cpu";
    processor.device_type = DeviceType::Cpu;
    // The first factor is widened to 64 bits, so the product in bytes doesn't overflow where long
    // is shorter.
    processor.memory_total = std::uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    return {processor};
  }

  EngineResult<std::unique_ptr<SpeechModel>> load_model(
      const fs::path& path, EngineBackend backend, std::optional<std::size_t> device) override {
    auto failed = [&](EngineStatus status, std::string reason) {
      return std::unexpected(EngineError{status, "load " + path.string(), std::move(reason)});
    };
    const auto start = Clock::now();
    if (backend != EngineBackend::Auto && backend != EngineBackend::Cpu &&
        backend != EngineBackend::CpuAccel) {
      return failed(EngineStatus::Unsupported, "this engine runs on the CPU only");
    }
    // No device and device 0 both mean the single one that devices() lists.
    if (device.value_or(0) != 0) return failed(EngineStatus::Unsupported, "no such device");
    std::error_code error;
    // With the error code exists() doesn't throw; a path that can't be examined counts as missing.
    if (!fs::exists(path, error)) return failed(EngineStatus::FileNotFound, "no such file");

    static constexpr std::string_view kWanted[] = {"general.architecture", "general.languages",
                                                   "stt.variant"};
    const auto metadata = models::read_gguf_file(path, kWanted);
    if (!metadata) return failed(EngineStatus::LoadFailed, "not a model file");
    // Missing entries become empty rather than errors. Without an architecture the neural loader
    // gets the file, and without languages run() accepts whichever one is asked for.
    const ModelFile file{
        .path = path,
        .architecture = models::gguf_text(*metadata, "general.architecture").value_or(""),
        .variant = models::gguf_text(*metadata, "stt.variant").value_or(""),
        .languages = models::gguf_text_list(*metadata, "general.languages")
                         .value_or(std::vector<std::string>())};

    auto model =
        file.architecture == "pocketsphinx" ? load_sphinx_model(file) : load_neural_model(file);
    if (!model) return failed(EngineStatus::LoadFailed, std::move(model.error()));
    // Set after a successful load, so a failed one leaves the former version in place.
    version_ = (*model)->library;
    (*model)->load_time = milliseconds_since(start);
    return std::move(*model);
  }

 private:
  std::string version_;  // of the library that read the last model
};

}  // namespace

CpuModel::CpuModel(const ModelFile& file, TimestampKind timestamps)
    : arch_(file.architecture), variant_(file.variant) {
  capabilities_.native_sample_rate = kSampleRate;
  capabilities_.languages = file.languages;
  capabilities_.max_timestamp_kind = timestamps;
  capabilities_.supports_streaming = true;
}

EngineResult<Transcript> CpuModel::run(const RunOptions& options, std::span<const float> samples,
                                       const std::stop_token& stop) {
  auto failed = [](EngineStatus status, std::string reason) {
    return std::unexpected(EngineError{status, "run", std::move(reason)});
  };
  if (options.task != Task::Transcribe) {
    return failed(EngineStatus::Unsupported, "this model only transcribes");
  }
  // A language as the model calls it. One that doesn't say what it knows may know any.
  const auto& languages = capabilities_.languages;
  // Compares primary subtags but answers in the model's own spelling: if the model lists "pt-BR",
  // then "pt-PT" finds it and gives "pt".
  const auto known = [&](const std::string& tag) -> std::optional<std::string> {
    const std::string wanted = base::primary_language_subtag(tag);
    if (languages.empty()) return wanted;
    const auto found = std::ranges::find(languages, wanted, base::primary_language_subtag);
    if (found == languages.end()) return {};
    return found->substr(0, found->find_first_of("-_"));
  };
  RunOptions wanted = options;
  // Assigns and tests at once: a language that was asked for must be known. If none was asked for,
  // this is skipped.
  if (options.language && !(wanted.language = known(*options.language))) {
    return failed(EngineStatus::Unsupported,
                  "the model doesn't know the language '" + *options.language + "'");
  }
  wanted.spoken.clear();
  // These are hints, so an unknown one is left out instead of failing the run.
  for (const std::string& tag : options.spoken) {
    if (auto language = known(tag)) wanted.spoken.push_back(std::move(*language));
  }

  const auto start = Clock::now();
  Transcript transcript;
  transcript.timestamp_kind = capabilities_.max_timestamp_kind;
  for (const SpeechPiece& piece : cut(samples)) {
    // A tenth of a second. A piece of exactly this length is still recognised.
    constexpr std::size_t kLeast = kSampleRate / 10;  // no word; some models crash over less
    if (piece.end - piece.start < kLeast) continue;
    // A stop drops the pieces already heard too: the caller gets the error, not half a transcript.
    if (stop.stop_requested()) return failed(EngineStatus::Aborted, "stopped");
    Heard heard;
    try {
      heard = recognise(samples.subspan(piece.start, piece.end - piece.start), wanted, stop);
    } catch (const std::exception& error) {
      // Exceptions of a model end here and become an EngineError, as callers expect one in the
      // result.
      return failed(EngineStatus::Aborted, std::string("the model failed: ") + error.what());
    }
    // A piece without text leaves no segment, and its language isn't considered either.
    if (heard.text.empty()) continue;
    // The first source that has a language wins: what the model heard, then what was asked for,
    // then the model's sole language. Later pieces don't change it.
    if (!transcript.language) transcript.language = std::move(heard.language);
    if (!transcript.language) transcript.language = wanted.language;
    if (!transcript.language && languages.size() == 1) transcript.language = languages.front();

    append(transcript, piece, std::move(heard.text), std::move(heard.words));
  }
  transcript.raw_text = transcript.text;
  // load_ms repeats the time measured by load_model(). decode_ms covers the whole loop with the
  // cutting, as the stages aren't timed apart.
  transcript.timings = {
      .load_ms = load_time, .mel_ms = {}, .encode_ms = {}, .decode_ms = milliseconds_since(start)};
  return transcript;
}

EngineResult<std::unique_ptr<SpeechStream>> CpuModel::begin_stream(const RunOptions& run,
                                                                   const StreamOptions& options) {
  // Options with a family are refused; of the others, commit_policy is what the stream gets.
  if (!options.family) return std::make_unique<CpuStream>(*this, run, options.commit_policy);
  return std::unexpected(
      EngineError{EngineStatus::Unsupported, "stream begin", "these options are for other models"});
}

int recognition_threads() {
  cpu_set_t usable;
  // Counts the processors this process may use, not those of the machine. If the call fails it
  // counts 1. The result below is 1 for 1 or 2 processors, 3 for 4, and 4 for 16.
  const int processors = sched_getaffinity(0, sizeof usable, &usable) == 0 ? CPU_COUNT(&usable) : 1;
  // They wait for each other at every step. So one processor is left to the rest of the desktop:
  // with a busy one among its own, a recognition takes twice as long.
  return std::clamp(processors - 1, 1, 4);
}

std::unique_ptr<SpeechEngine> make_cpu_engine() {
  return std::make_unique<CpuEngine>();
}

}  // namespace quillvox::engine
