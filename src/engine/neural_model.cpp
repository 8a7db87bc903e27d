/*
 * Runs speech models made of separate network files through sherpa-onnx. Loading reads which parts
 * a model file names, finds the first form in a table that those parts satisfy, writes their paths
 * into the library's configuration and has it build a recogniser. The model then owns both, since
 * a language is written into the same configuration before decoding. Speech is cut at pauses and
 * joined into longer pieces; a piece goes through recognise to decode, which turns the library's
 * result into text, words with times and a language. What the library throws, prints or leaves out
 * while decoding comes back as an error text.
 */
#include "engine/neural_model.h"

#include <algorithm>
#include <exception>
#include <thread>

#include "engine/sherpa_onnx.h"
#include "models/gguf.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;
using sherpa::Number;
using sherpa::Text;

// Pairs a part's name in the model file, without its "onnx." prefix, with the slot of the
// configuration that takes its path: the file named by onnx.joiner goes to TransducerJoiner.
struct Part {
  std::string_view key;
  Text place;
};

// A family's models, in one of the forms in which they are published.
struct Form {
  std::string_view architecture;
  std::vector<Part> parts;
  // The transducer forms fill the same three slots whatever their family, so this text is what
  // tells "nemo_transducer" from "transducer".
  std::string_view model_type = "";
  std::optional<Text> language = {};  // where the user's language goes; others only know their own
};

// The order of the rows counts. load_neural_model takes the first form whose parts are all named,
// so a gigaam file that names onnx.model as well as the three transducer parts runs as the single
// model. neural_kinds skips a row only if the one just before has the same architecture, so rows
// of one family must stay together.
const std::vector<Form>& forms() {
  static const std::vector<Part> kTransducer = {{"encoder", Text::TransducerEncoder},
                                                {"decoder", Text::TransducerDecoder},
                                                {"joiner", Text::TransducerJoiner}};
  static const std::vector<Form> kForms = {
      {"gigaam", {{"model", Text::NemoCtc}}},
      {"gigaam", kTransducer, "nemo_transducer"},
      {"parakeet", {{"model", Text::NemoCtc}}},
      {"parakeet", kTransducer, "nemo_transducer"},
      {"moonshine",
       {{"encoder", Text::MoonshineEncoder}, {"merged_decoder", Text::MoonshineMergedDecoder}}},
      {"moonshine",
       {{"preprocessor", Text::MoonshinePreprocessor},
        {"encoder", Text::MoonshineEncoder},
        {"uncached_decoder", Text::MoonshineUncachedDecoder},
        {"cached_decoder", Text::MoonshineCachedDecoder}}},
      {"sensevoice", {{"model", Text::SenseVoice}}, "", Text::SenseVoiceLanguage},
      {"whisper",
       {{"encoder", Text::WhisperEncoder}, {"decoder", Text::WhisperDecoder}},
       "",
       Text::WhisperLanguage},
      {"zipformer", {{"model", Text::ZipformerCtc}}},
      {"zipformer", kTransducer, "transducer"},
  };
  return kForms;
}

// What a model of this kind must name. Empty: there is no such kind.
std::string parts_of(std::string_view architecture) {
  std::string parts;
  for (const Form& form : forms()) {
    if (form.architecture != architecture) continue;
    if (!parts.empty()) parts += ", or ";
    for (const Part& part : form.parts) {
      // The address tells the first part from the others, which works because part refers into the
      // vector instead of being a copy. For zipformer the whole text is "onnx.model, or
      // onnx.encoder + onnx.decoder + onnx.joiner".
      if (&part != &form.parts.front()) parts += " + ";
      parts += "onnx." + std::string(part.key);
    }
  }
  return parts;
}

// Deletes an object of the library.
struct Release {
  const sherpa::Functions* library;
  void operator()(sherpa::Recogniser* object) const { library->destroy_recogniser(object); }
  void operator()(sherpa::Stream* object) const { library->destroy_stream(object); }
  void operator()(const sherpa::Result* object) const { library->destroy_result(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

// Removes blanks only, not tabs or line breaks. The result points into the caller's text and must
// not outlive it.
std::string_view trim(std::string_view text) {
  const auto first = text.find_first_not_of(' ');
  return first == text.npos ? "" : text.substr(first, text.find_last_not_of(' ') - first + 1);
}

// Tokens are parts of words; a blank stands before each that begins one. A word lasts until the
// next begins, unless the model says how long.
std::vector<Word> words_of(const sherpa::Result& result, std::size_t piece_length) {
  std::vector<Word> words;
  if (!result.starts || !result.tokens) return words;
  // The half makes the cast round to the nearest millisecond. The float nearest to 1.28 lies just
  // below it and would otherwise become 1279.
  const auto milliseconds = [](double seconds) { return std::int64_t(seconds * 1000 + 0.5); };
  // Take " hel", "lo" and " you" at 0.5, 0.7 and 1.0 seconds, without durations, in a piece of 3
  // seconds. The first opens a word at 500 ms, the second joins it, and the third ends "hello" at
  // 1000 ms and opens a word that lasts until 3000 ms.
  for (std::int32_t i = 0; i < result.token_count; ++i) {
    const std::string_view token = result.tokens[i];
    const std::int64_t start = milliseconds(result.starts[i]);
    if (words.empty() || token.starts_with(' ')) {
      if (!words.empty() && !result.durations) words.back().t1_ms = start;
      words.push_back({.t0_ms = start, .text = ""});
    }
    // Trims for as long as the word is empty, so a token that is nothing but a blank opens a word
    // and the next one supplies its letters.
    words.back().text += words.back().text.empty() ? trim(token) : token;
    words.back().t1_ms = result.durations
                             ? milliseconds(double(result.starts[i]) + result.durations[i])
                             : std::int64_t(piece_length * 1000 / kSampleRate);
  }
  return words;
}

// Calls must come one at a time: recognise changes the shared configuration, and decode redirects
// the standard error of the whole process. The recogniser is declared after the configuration and
// is therefore destroyed before it.
class NeuralModel final : public CpuModel {
 public:
  NeuralModel(const ModelFile& file, const Form& form, std::unique_ptr<sherpa::Config> config,
              Owned<sherpa::Recogniser> recogniser)
      : CpuModel(file, has_times(form) ? TimestampKind::Word : TimestampKind::Segment),
        library_(*recogniser.get_deleter().library),
        language_(form.language),
        config_(std::move(config)),
        recogniser_(std::move(recogniser)) {
    capabilities_.supports_language_detect = form.language.has_value();
  }

 private:
  // Models of these two families are timed by segment, and decode makes no words for them.
  static bool has_times(const Form& form) {
    return form.architecture != "whisper" && form.architecture != "moonshine";
  }

  // As few pieces as possible: what stands around a word helps these models to understand it.
  std::vector<SpeechPiece> cut(std::span<const float> samples) const override {
    std::vector<SpeechPiece> pieces;
    for (const SpeechPiece& piece : cut_at_pauses(samples)) {
      // The length runs from the start of the joined piece to the end of the new one, pauses
      // included. Speech at 0-10, 12-20 and 21-30 seconds becomes 0-20 and 21-30, since 0-30 would
      // exceed 25. A single piece that is longer already stays whole.
      if (!pieces.empty() && piece.end - pieces.back().start <= 25 * kSampleRate) {
        pieces.back().end = piece.end;
      } else {
        pieces.push_back(piece);
      }
    }
    return pieces;
  }

  std::expected<Heard, std::string> recognise(std::span<const float> piece,
                                              const std::optional<std::string>& language) override {
    // The configuration outlasts the call, so without a requested language the slot must be
    // cleared, or the language of an earlier call would stay in it. Forms without such a slot
    // ignore the request.
    if (language_) {
      if (language) {
        config_->set(*language_, *language);
      } else {
        config_->clear(*language_);
      }
      library_.set_config(recogniser_.get(), config_->data());
    }
    // An exception leaves through decode, which releases the stream and restores standard error on
    // the way.
    try {
      return decode(piece);
    } catch (const std::exception& error) {
      return std::unexpected(std::string("the model's parts don't fit together: ") + error.what());
    }
  }

  std::expected<Heard, std::string> decode(std::span<const float> piece) {
    // Some families crash over next to nothing.
    if (piece.size() < kSampleRate / 10) return Heard();
    const Release release{&library_};
    const Owned<sherpa::Stream> stream(library_.create_stream(recogniser_.get()), release);
    // Whisper would stop at 6 tokens a second, which cuts fast speech and other scripts off.
    library_.set_option(stream.get(), "max_tokens_per_second", "20");
    library_.accept_waveform(stream.get(), kSampleRate, piece.data(),
                             static_cast<std::int32_t>(piece.size()));
    {
      // The block ends the watch before the recursion below, where each half opens its own.
      const sherpa::FailureWatch watch;
      library_.decode(recogniser_.get(), stream.get());
      if (auto failure = watch.failure()) return std::unexpected("the model failed: " + *failure);
    }
    const Owned<const sherpa::Result> result(library_.result(stream.get()), release);
    if (!result || !result->text) return std::unexpected("the model gave no result");

    // Whisper writes no more than this at once, and drops the rest.
    constexpr std::int32_t kMostTokens = 224;
    // A text at the limit may be cut short, so it is dropped and both halves are decoded anew,
    // each with the full limit to itself. Pieces under 4 seconds are kept as they are, which
    // bounds the splitting.
    if (arch() == "whisper" && result->token_count >= kMostTokens &&
        piece.size() >= 4 * kSampleRate) {
      const std::size_t middle = quietest_middle(piece);
      auto heard = decode(piece.first(middle));
      // If the first half failed, the second isn't tried, and a failure of either fails the whole
      // piece. The language reported is that of the first half.
      const auto rest = heard ? decode(piece.subspan(middle)) : heard;
      if (!rest) return rest;
      heard->text += ' ' + rest->text;
      return heard;
    }

    Heard heard;
    heard.text = trim(result->text);
    if (capabilities_.max_timestamp_kind == TimestampKind::Word) {
      heard.words = words_of(*result, piece.size());
    }
    // "ru" or "<|ru|>"
    std::string_view told = result->language ? result->language : "";
    if (told.starts_with("<|") && told.ends_with("|>")) told = told.substr(2, told.size() - 4);
    if (!told.empty()) heard.language = told;
    return heard;
  }

  const sherpa::Functions& library_;
  const std::optional<Text> language_;
  const std::unique_ptr<sherpa::Config> config_;
  const Owned<sherpa::Recogniser> recogniser_;
};

}  // namespace

// Loads and checks the library if nothing has done so yet; a failure gives an empty text.
std::string neural_version() {
  const auto& library = sherpa::functions();
  return library ? std::string("sherpa-onnx ") + library->version() : "";
}

std::string neural_kinds() {
  std::string lines;
  std::string_view last;
  for (const Form& form : forms()) {
    if (form.architecture == last) continue;
    last = form.architecture;
    // Pads the names to a column of 12, so "gigaam" gets 6 blanks. A name in the table must not be
    // longer than that, because the subtraction is unsigned.
    lines += "  " + std::string(last) + std::string(12 - last.size(), ' ') + parts_of(last) + '\n';
  }
  return lines;
}

// The checks run from cheap to costly: header, named parts, library, files on disk, and last the
// recogniser. A model file that names too little is thus reported even where the library isn't
// installed.
LoadedModel load_neural_model(const ModelFile& file) {
  // These are the keys asked of the header, so a part added to a form must be added here too.
  static constexpr std::string_view kWanted[] = {
      "onnx.tokens",        "onnx.model",        "onnx.encoder",        "onnx.decoder",
      "onnx.joiner",        "onnx.preprocessor", "onnx.cached_decoder", "onnx.uncached_decoder",
      "onnx.merged_decoder"};
  const auto metadata = models::read_gguf_file(file.path, kWanted);
  if (!metadata) return std::unexpected("not a model file");
  const auto named = [&](std::string_view part) {
    return models::gguf_text(*metadata, "onnx." + std::string(part));
  };

  const std::string wanted = parts_of(file.architecture);
  if (wanted.empty()) {
    return std::unexpected("there is no engine for models of the kind '" + file.architecture + "'");
  }
  const auto form = std::ranges::find_if(forms(), [&](const Form& candidate) {
    return candidate.architecture == file.architecture &&
           std::ranges::all_of(candidate.parts,
                               [&](const Part& part) { return named(part.key).has_value(); });
  });
  if (form == forms().end() || !named("tokens")) {
    return std::unexpected("a model of the kind '" + file.architecture +
                           "' must name onnx.tokens and " + wanted);
  }

  const auto& library = sherpa::functions();
  if (!library) return std::unexpected(library.error());
  // It lives on the heap because it can't be copied or moved; handing the pointer to the model
  // leaves the block and its texts where they are.
  auto config = std::make_unique<sherpa::Config>();
  std::vector<Part> parts = form->parts;
  parts.push_back({"tokens", Text::Tokens});
  for (const Part& part : parts) {
    const fs::path place = file.path.parent_path() / *named(part.key);  // absolute ones stay
    std::error_code error;
    if (!fs::is_regular_file(place, error)) {
      return std::unexpected("its part '" + std::string(part.key) + "' is missing");
    }
    config->set(part.place, place);
  }
  const int processors = static_cast<int>(std::thread::hardware_concurrency());
  config->set(Number::SampleRate, kSampleRate);
  config->set(Number::Features, 80);
  // Six processors give 3 threads and sixteen give 4. hardware_concurrency may answer 0 when it
  // doesn't know, which becomes 1 here.
  config->set(Number::Threads, std::clamp(processors / 2, 1, 4));
  config->set(Number::SenseVoiceDigits, 1);
  config->set(Text::Provider, "cpu");
  config->set(Text::DecodingMethod, "greedy_search");
  config->set(Text::ModelType, std::string(form->model_type));
  try {
    Owned<sherpa::Recogniser> recogniser(library->create_recogniser(config->data()), {&*library});
    if (!recogniser) return std::unexpected("its parts are damaged, or of another kind of model");
    return std::make_unique<NeuralModel>(file, *form, std::move(config), std::move(recogniser));
  } catch (const std::exception& error) {
    return std::unexpected(std::string("its parts can't be read: ") + error.what());
  }
}

}  // namespace quillvox::engine
