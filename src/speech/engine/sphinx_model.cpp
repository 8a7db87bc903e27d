/*
 * Recognises speech with PocketSphinx and reports its words with their times. load_sphinx_model()
 * reads the names of the model's parts from a GGUF header, checks that they exist and builds the
 * decoder, which the model then owns. For each piece of audio the decoder gets 16-bit samples,
 * runs one whole utterance and is then asked for its segments, of which the real words are kept.
 * The library's messages go through one log for the whole process, set by set_sphinx_log().
 */
#include "speech/engine/sphinx_model.h"

#include <pocketsphinx.h>
#include <sphinxbase/err.h>

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <stdexcept>

#include "speech/models/gguf.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;

template <class T>
using Owned = std::unique_ptr<T, int (*)(T*)>;

// A sample of 0.5 becomes 16384. Full scale, 1.0, would be 32768, one more than 16 bits hold, so
// the value is limited before the cast.
std::vector<std::int16_t> to_pcm(std::span<const float> samples) {
  std::vector<std::int16_t> pcm(samples.size());
  std::ranges::transform(samples, pcm.begin(), [](float sample) {
    return static_cast<std::int16_t>(
        std::lrint(std::clamp(sample * 32'768, -32'768.0f, 32'767.0f)));
  });
  return pcm;
}

// "read(2)" is the second way to say "read"; "<sil>", "[NOISE]" and "++UM++" are no words.
std::optional<std::string> spoken_word(std::string_view entry) {
  if (entry.empty() || entry[0] == '<' || entry[0] == '[' || entry[0] == '+') return {};
  // Without a bracket find() gives npos, and the whole entry is the word.
  return std::string(entry.substr(0, entry.find('(')));
}

class SphinxModel final : public CpuModel {
 public:
  SphinxModel(const ModelFile& file, Owned<ps_decoder_t> decoder)
      : CpuModel(file, TimestampKind::Word),
        is_english_(file.languages == std::vector<std::string>{"en"}),
        decoder_(std::move(decoder)) {
    library = "pocketsphinx 5prealpha";
  }

 private:
  // Short pieces keep the times of its words right.
  std::vector<SpeechPiece> cut(std::span<const float> samples) const override {
    return cut_at_pauses(samples);
  }

  // Times count from the start of this piece. The stop token isn't looked at, so a piece that has
  // begun is decoded to its end.
  Heard recognise(std::span<const float> piece, const RunOptions&,
                  const std::stop_token&) override {
    if (!decode(to_pcm(piece))) throw std::runtime_error("it gave up");
    Heard heard;
    constexpr int kFrameMs = 10;
    // ps_seg_next() frees the iterator when it reaches the end, so leaving this loop early would
    // need ps_seg_free().
    for (ps_seg_t* entry = ps_seg_iter(decoder_.get()); entry; entry = ps_seg_next(entry)) {
      auto text = spoken_word(ps_seg_word(entry));
      if (!text) continue;
      // Its words are lower-case, names too; this one is wrong wherever it stands.
      if (is_english_ && (*text == "i" || text->starts_with("i'"))) text->front() = 'I';
      int first = 0, last = 0;
      ps_seg_frames(entry, &first, &last);
      if (!heard.text.empty()) heard.text += ' ';
      heard.text += *text;
      Word word;
      word.t0_ms = first * kFrameMs;
      // The library's last frame still belongs to the word, hence the one more: frames 10 to 24
      // are 100 to 250 ms.
      word.t1_ms = (last + 1) * kFrameMs;
      // The text is moved from here, so it must already have been added to the whole text above.
      word.text = std::move(*text);
      heard.words.push_back(std::move(word));
    }
    return heard;
  }

  bool decode(std::span<const std::int16_t> pcm) {
    ps_decoder_t* decoder = decoder_.get();
    // Forgets the noise and the times of the piece before. What it was fed in small parts would
    // leave it adapting to the speaker for good; the whole piece is at hand, which is better.
    ps_start_stream(decoder);
    ps_get_feat(decoder)->cmn = CMN_BATCH;
    // FALSE asks for the search to run now, and TRUE says that this is the whole utterance, over
    // which batch mode takes its mean. The segments can be read once the utterance has ended.
    return ps_start_utt(decoder) == 0 &&
           ps_process_raw(decoder, pcm.data(), pcm.size(), FALSE, TRUE) >= 0 &&
           ps_end_utt(decoder) == 0;
  }

  const bool is_english_;
  Owned<ps_decoder_t> decoder_;
};

SpeechEngine::Log& current_log() {
  static SpeechEngine::Log log;
  return log;
}

// Has the C signature that the library calls back. Messages of more than 1023 characters are cut
// off.
void forward(void*, err_lvl_t level, const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  // The library's levels rise with severity, so fatal messages count as errors too. What isn't
  // named here, such as a continued info line, becomes Info.
  const auto log_level = level >= ERR_ERROR   ? base::LogLevel::Error
                         : level == ERR_WARN  ? base::LogLevel::Warn
                         : level == ERR_DEBUG ? base::LogLevel::Debug
                                              : base::LogLevel::Info;
  current_log()(log_level, text);
}

}  // namespace

void set_sphinx_log(SpeechEngine::Log log) {
  // Stored before the callback is set, since forward() calls it without checking for an empty one.
  // An empty log switches the messages off altogether.
  current_log() = std::move(log);
  err_set_logfp(nullptr);
  err_set_callback(current_log() ? &forward : nullptr, nullptr);
}

LoadedModel load_sphinx_model(const ModelFile& file) {
  static constexpr std::string_view kWanted[] = {"sphinx.hmm", "sphinx.dict", "sphinx.lm",
                                                 "sphinx.jsgf"};
  const auto metadata = models::read_gguf_file(file.path, kWanted);
  if (!metadata) return std::unexpected("not a model file");

  Owned<cmd_ln_t> config(cmd_ln_init(nullptr, ps_args(), TRUE, "-maxhmmpf", "3000", nullptr),
                         cmd_ln_free_r);
  bool has_language = false;
  // A part that the header doesn't name is skipped here. Only the language model or grammar is
  // insisted on below; whether the rest suffices is left to ps_init().
  for (const char* part : {"hmm", "dict", "lm", "jsgf"}) {
    const auto name = models::gguf_text(*metadata, "sphinx." + std::string(part));
    if (!name) continue;
    const fs::path place = file.path.parent_path() / *name;  // an absolute name stays as it is
    std::error_code error;
    if (!fs::exists(place, error)) {
      return std::unexpected("its part '" + std::string(part) + "' is missing");
    }
    cmd_ln_set_str_r(config.get(), ("-" + std::string(part)).c_str(), place.c_str());
    // `part` is a plain pointer, so one side must be a string_view: otherwise addresses would be
    // compared, not letters.
    has_language |= part == std::string_view("lm") || part == std::string_view("jsgf");
  }
  if (!has_language) return std::unexpected("it has no language model");
  // The decoder keeps its own reference to the configuration, so ours may go when this function
  // returns.
  Owned<ps_decoder_t> decoder(ps_init(config.get()), ps_free);
  if (!decoder) return std::unexpected("its parts don't fit together");
  return std::make_unique<SphinxModel>(file, std::move(decoder));
}

}  // namespace quillvox::engine
