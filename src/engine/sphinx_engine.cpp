/*
 * Recognises speech with PocketSphinx behind the common SpeechEngine and SpeechModel interfaces.
 * The engine checks a GGUF header, turns the parts it names into decoder options and hands the
 * finished decoder to a model. A run converts the samples to 16-bit PCM, cuts them at pauses,
 * decodes piece after piece and joins the words into one transcript. The pieces share a single
 * decoder, so the words of one must be read out before the next is decoded.
 */
#include "engine/sphinx_engine.h"

#include <pocketsphinx.h>
#include <sphinxbase/err.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <fstream>

#include "engine/speech_pieces.h"
#include "models/gguf.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;

// The library's free functions return an int, hence this deleter type. It must be given along with
// the object; unique_ptr doesn't call it on null, which covers a failed ps_init.
template <class T>
using Owned = std::unique_ptr<T, int (*)(T*)>;

using Clock = std::chrono::steady_clock;

Figure milliseconds_since(Clock::time_point start) {
  return {std::chrono::duration<float, std::milli>(Clock::now() - start).count()};
}

// "en-US" and "en_GB" both give "en". Without a separator the search yields npos, and substr keeps
// the whole text. The result points into the argument.
std::string_view primary_language(std::string_view language) {
  return language.substr(0, language.find_first_of("-_"));
}

std::string processor_name() {
  std::ifstream file("/proc/cpuinfo");
  for (std::string line; std::getline(file, line);) {
    // Without ": " find gives npos, so min picks size - 2 and the cut starts at the end: an empty
    // name instead of an exception.
    if (line.starts_with("model name"))
      return line.substr(std::min(line.find(": "), line.size() - 2) + 2);
  }
  return "";
}

std::vector<std::int16_t> to_pcm(std::span<const float> samples) {
  std::vector<std::int16_t> pcm(samples.size());
  // Full scale doesn't fit on the positive side: 1.0 becomes 32,768 and is clamped to 32,767,
  // while -1.0 gives -32,768 and 0.5 gives 16,384. The clamp has to come before the narrowing
  // cast.
  std::ranges::transform(samples, pcm.begin(), [](float sample) {
    return static_cast<std::int16_t>(
        std::lrint(std::clamp(sample * 32'768, -32'768.0f, 32'767.0f)));
  });
  return pcm;
}

// "read(2)" is the second way to say "read"; "<sil>", "[NOISE]" and "++UM++" are no words.
std::optional<std::string> spoken_word(std::string_view entry) {
  if (entry.empty() || entry[0] == '<' || entry[0] == '[' || entry[0] == '+') return {};
  return std::string(entry.substr(0, entry.find('(')));
}

class SphinxModel final : public SpeechModel {
 public:
  SphinxModel(Owned<ps_decoder_t> decoder, std::string variant, std::vector<std::string> languages,
              Figure load_time)
      : decoder_(std::move(decoder)),
        variant_(std::move(variant)),
        languages_(std::move(languages)),
        load_time_(load_time) {}

  std::string arch() const override { return "pocketsphinx"; }
  std::string variant() const override { return variant_; }
  std::string backend() const override { return "cpu"; }
  std::optional<std::size_t> device() const override { return 0; }
  EngineResult<Capabilities> capabilities() const override {
    Capabilities result;
    result.native_sample_rate = kSampleRate;
    result.languages = languages_;
    result.max_timestamp_kind = TimestampKind::Word;
    return result;
  }
  bool supports(ModelFeature feature) const override { return feature == ModelFeature::LongForm; }

  EngineResult<Transcript> run(const RunOptions& options, std::span<const float> samples) override {
    auto unsupported = [](std::string reason) {
      return std::unexpected(EngineError{EngineStatus::Unsupported, "run", std::move(reason)});
    };
    if (options.task != Task::Transcribe) return unsupported("this model only transcribes");
    // Both sides are reduced to the primary language, so a model that lists "en_GB" accepts
    // "en-US". Without a requested language the test is skipped; a model that lists none refuses a
    // request that names one.
    if (options.language && std::ranges::find(languages_, primary_language(*options.language),
                                              primary_language) == languages_.end()) {
      return unsupported("the model doesn't know the language");
    }

    const auto start = Clock::now();
    Transcript transcript;
    transcript.timestamp_kind = TimestampKind::Word;
    const auto pcm = to_pcm(samples);
    for (const SpeechPiece& piece : cut_at_pauses(samples)) {
      // Converting keeps one value per sample, so places found in the floats hold for the PCM too.
      const auto part = std::span(pcm).subspan(piece.start, piece.end - piece.start);
      if (!decode(part)) {
        return std::unexpected(EngineError{EngineStatus::Aborted, "run", "the decoder gave up"});
      }
      // Multiplied before dividing, to keep the milliseconds: at 16,000 samples a second, a start
      // of 24,000 gives 1500.
      add_result(transcript, static_cast<std::int64_t>(piece.start * 1000 / kSampleRate));
    }
    transcript.raw_text = transcript.text;
    transcript.timings = {.load_ms = load_time_,
                          .mel_ms = {},
                          .encode_ms = {},
                          .decode_ms = milliseconds_since(start)};
    return transcript;
  }

 private:
  bool decode(std::span<const std::int16_t> pcm) {
    ps_decoder_t* decoder = decoder_.get();
    // Forgets the noise and the times of the piece before. What it was fed in small parts would
    // leave it adapting to the speaker for good; the whole piece is at hand, which is better.
    ps_start_stream(decoder);
    ps_get_feat(decoder)->cmn = CMN_BATCH;
    // The order matters. FALSE lets the search run during this call, and TRUE says that the
    // samples are the complete utterance, which batch normalisation needs for its mean.
    // ps_process_raw returns a number of frames, so zero is no error there.
    return ps_start_utt(decoder) == 0 &&
           ps_process_raw(decoder, pcm.data(), pcm.size(), FALSE, TRUE) >= 0 &&
           ps_end_utt(decoder) == 0;
  }

  // Reads the result that decode() left in the decoder, so it must run before the next piece.
  // Frames count from the start of the piece, and start_ms moves them to their place in the
  // recording.
  void add_result(Transcript& transcript, std::int64_t start_ms) {
    Segment segment;
    segment.first_word = static_cast<std::int32_t>(transcript.words.size());
    constexpr int kFrameMs = 10;
    // ps_seg_next frees the iterator when it reaches the end. Leaving the loop early would need
    // ps_seg_free.
    for (ps_seg_t* entry = ps_seg_iter(decoder_.get()); entry; entry = ps_seg_next(entry)) {
      auto text = spoken_word(ps_seg_word(entry));
      if (!text) continue;
      int first = 0, last = 0;
      ps_seg_frames(entry, &first, &last);
      Word word;
      word.t0_ms = start_ms + first * kFrameMs;
      // The last frame belongs to the word, hence the + 1. With start_ms 1500, frames 20 to 49
      // give 1700 to 2000.
      word.t1_ms = start_ms + (last + 1) * kFrameMs;
      word.seg_index = static_cast<std::int32_t>(transcript.segments.size());
      word.text = *text;
      if (!segment.text.empty()) segment.text += ' ';
      segment.text += *text;
      transcript.words.push_back(std::move(word));
    }
    segment.n_words = static_cast<std::int32_t>(transcript.words.size()) - segment.first_word;
    // A piece with nothing but silence or noise leaves no segment, and the lines below may count
    // on a last word.
    if (segment.n_words == 0) return;
    segment.t0_ms = transcript.words[segment.first_word].t0_ms;
    segment.t1_ms = transcript.words.back().t1_ms;
    if (!transcript.text.empty()) transcript.text += ' ';
    transcript.text += segment.text;
    transcript.segments.push_back(std::move(segment));
  }

  Owned<ps_decoder_t> decoder_;
  const std::string variant_;
  const std::vector<std::string> languages_;
  const Figure load_time_;
};

class SphinxEngine final : public SpeechEngine {
 public:
  SphinxEngine() {
    err_set_callback(nullptr, nullptr);
    err_set_logfp(nullptr);
  }

  void set_log(Log log) override {
    // Stored before the callback is set, because forward() uses log_. An empty log unhooks the
    // callback. The library keeps the pointer to this engine, which must therefore outlive the
    // hook.
    log_ = std::move(log);
    err_set_callback(log_ ? &forward : nullptr, this);
  }

  std::string version() const override { return "pocketsphinx 5prealpha"; }
  EngineResult<void> init_backends(bool) override { return {}; }

  std::vector<DeviceInfo> devices() override {
    DeviceInfo processor;
    processor.name = "CPU";
    processor.description = processor_name();
    processor.kind = "cpu";
    processor.device_type = DeviceType::Cpu;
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
    if (device.value_or(0) != 0) return failed(EngineStatus::Unsupported, "no such device");
    std::error_code error;
    if (!fs::exists(path, error)) return failed(EngineStatus::FileNotFound, "no such file");

    static constexpr std::string_view kWanted[] = {
        "general.architecture", "general.languages", "stt.variant", "sphinx.hmm",
        "sphinx.dict",          "sphinx.lm",         "sphinx.jsgf"};
    const auto metadata = models::read_gguf_file(path, kWanted);
    if (!metadata || models::gguf_text(*metadata, "general.architecture") != "pocketsphinx") {
      return failed(EngineStatus::LoadFailed, "not a model of this engine");
    }

    Owned<cmd_ln_t> config(cmd_ln_init(nullptr, ps_args(), TRUE, "-maxhmmpf", "3000", nullptr),
                           cmd_ln_free_r);
    bool has_language = false;
    for (const char* part : {"hmm", "dict", "lm", "jsgf"}) {
      const auto name = models::gguf_text(*metadata, "sphinx." + std::string(part));
      // Absent parts are passed over. The lack of both lm and jsgf is caught below; a missing hmm
      // or dict is left to ps_init.
      if (!name) continue;
      const fs::path file = path.parent_path() / *name;  // an absolute name stays as it is
      if (!fs::exists(file, error)) {
        return failed(EngineStatus::LoadFailed, "its part '" + std::string(part) + "' is missing");
      }
      cmd_ln_set_str_r(config.get(), ("-" + std::string(part)).c_str(), file.c_str());
      // part is a char pointer; string_view makes this compare the letters instead of the
      // addresses.
      has_language |= part == std::string_view("lm") || part == std::string_view("jsgf");
    }
    if (!has_language) return failed(EngineStatus::LoadFailed, "it has no language model");
    // The decoder holds its own reference to the config, so ours can be dropped on return.
    Owned<ps_decoder_t> decoder(ps_init(config.get()), ps_free);
    if (!decoder) return failed(EngineStatus::LoadFailed, "its parts don't fit together");
    return std::make_unique<SphinxModel>(
        std::move(decoder), models::gguf_text(*metadata, "stt.variant").value_or(""),
        models::gguf_text_list(*metadata, "general.languages").value_or(std::vector<std::string>()),
        milliseconds_since(start));
  }

 private:
  static void forward(void* engine, err_lvl_t level, const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    // The levels ascend, so >= takes in ERR_FATAL; what is left, the information levels, becomes
    // Info.
    const auto log_level = level >= ERR_ERROR   ? base::LogLevel::Error
                           : level == ERR_WARN  ? base::LogLevel::Warn
                           : level == ERR_DEBUG ? base::LogLevel::Debug
                                                : base::LogLevel::Info;
    static_cast<SphinxEngine*>(engine)->log_(log_level, text);
  }

  Log log_;
};

}  // namespace

std::unique_ptr<SpeechEngine> make_sphinx_engine() {
  return std::make_unique<SphinxEngine>();
}

}  // namespace quillvox::engine
