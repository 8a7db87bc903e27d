#include "speech/engine/whisper_model.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <ranges>
#include <stdexcept>

#include "base/languages.h"
#include "speech/engine/hinted_text.h"
#include "speech/engine/misheard_words.h"
#include "speech/engine/onnx_runtime.h"
#include "speech/engine/whisper_tokens.h"

namespace quillvox::engine {
namespace {

constexpr std::size_t kLongest = 30 * kSampleRate;  // what it was trained with
// Silence behind the speech. With 7 seconds it begins to repeat itself; with 30 it is no better.
constexpr std::size_t kTail = 10 * kSampleRate;
constexpr std::size_t kWorthCutting = 4 * kSampleRate;
constexpr std::size_t kTelling = 2 * kSampleRate;  // its language
// How likely nobody spoke: from the first on unless the model is sure of its words, from the second
// on only if it is unsure of them.
constexpr float kNobodySpoke = 0.6f, kPerhapsNobody = 0.3f;
// A language that is less likely than this, as the only one of all that was said, isn't: somebody
// changed it in between.
constexpr float kOneLanguage = 0.9995f;
constexpr float kSure = -0.3f, kUnsure = -1;  // the mean logarithm of their probabilities

std::vector<std::string> split(const std::string& text) {
  std::vector<std::string> parts;
  for (auto part : text | std::views::split(',')) parts.emplace_back(part.begin(), part.end());
  return parts;
}

std::size_t to_number(const std::string& text) {
  std::size_t number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) {
    throw std::runtime_error("the encoder doesn't describe itself");
  }
  return number;
}

float probability(WhisperToken token, std::span<const float> scores) {
  const float most = std::ranges::max(scores);
  float all = 0;
  for (float score : scores) all += std::exp(score - most);
  return std::exp(scores[token] - most) / all;
}

// How many tokens at the end only say over and over again what stands before them.
std::size_t repetition(std::span<const WhisperToken> text) {
  for (std::size_t period = 1;; ++period) {
    const std::size_t length = std::max<std::size_t>(3 * period, 24);
    if (length + period > text.size()) return 0;
    if (std::ranges::equal(text.last(length), text.last(length + period).first(length))) {
      return length;
    }
  }
}

class WhisperModel final : public CpuModel {
 public:
  WhisperModel(const ModelFile& file, const ModelParts& parts)
      : CpuModel(file, TimestampKind::Segment),
        vocabulary_(parts.at("tokens")),
        encoder_(parts.at("encoder"), recognition_threads()),
        decoder_(parts.at("decoder"), recognition_threads()),
        features_(features_file(parts), recognition_threads()) {
    if (vocabulary_.empty()) throw std::runtime_error("there are no tokens");
    const std::size_t layers = number("n_text_layer"), width = number("n_text_state");
    nothing_.resize(layers * context_ * width);
    nothing_shape_ = {std::int64_t(layers), 1, std::int64_t(context_), std::int64_t(width)};
    list_languages();
    library = "onnxruntime " + onnx::version();
  }

  bool supports(ModelFeature) const override { return true; }

 private:
  // A piece of speech as the encoder heard it, and what the decoder remembers of the text that it
  // has read so far.
  struct Page {
    std::vector<onnx::Tensor> speech;
    std::vector<onnx::Tensor> read;
    std::stop_token stop;
    float no_speech = 0;  // how likely nobody spoke
  };
  struct Language {
    std::string code;
    float likely = 0;
  };
  struct Stretch {  // in one language
    SpeechPiece place;
    std::string language;
    std::optional<Page> page;
  };
  struct Text {
    WhisperTokens tokens;  // with the marks at its start
    bool is_complete = false;
  };

  // ---- What the encoder's file says of the model ----

  std::size_t number(const char* name) const { return to_number(encoder_.property(name)); }
  WhisperToken mark(const std::string& token) const {
    if (to_number(token) >= token_count_) throw std::runtime_error("a mark isn't among its tokens");
    return WhisperToken(to_number(token));
  }
  WhisperToken named_mark(const char* name) const { return mark(encoder_.property(name)); }

  // Others publish their models without this network.
  std::filesystem::path features_file(const ModelParts& parts) const {
    const auto own = parts.find("features");
    if (own != parts.end()) return own->second;
    return onnx::speech_folder() / ("features-" + encoder_.property("n_mels") + ".onnx");
  }

  // Those that the description lists, or all that the model knows.
  void list_languages() {
    const auto codes = split(encoder_.property("all_language_codes"));
    const auto marks = split(encoder_.property("all_language_tokens"));
    const auto listed = std::exchange(capabilities_.languages, {});
    for (std::size_t i = 0; i < std::min(codes.size(), marks.size()); ++i) {
      const bool is_listed =
          listed.empty() || std::ranges::count(listed, base::primary_language_subtag(codes[i]),
                                               base::primary_language_subtag) > 0;
      if (!is_listed || (!is_multilingual_ && codes[i] != "en")) continue;
      languages_[codes[i]] = mark(marks[i]);
      capabilities_.languages.push_back(codes[i]);
    }
    if (languages_.empty()) throw std::runtime_error("it knows none of the languages it lists");
    capabilities_.supports_language_detect = languages_.size() > 1;
  }

  // ---- Recognising ----

  Heard recognise(std::span<const float> speech, const RunOptions& options,
                  const std::stop_token& stop) override {
    Page page = listen(speech, stop);
    if (options.language) return transcribe(std::move(page), speech, *options.language, options);
    // A word or two say little about their language.
    const auto& candidates = options.spoken.empty() ? capabilities_.languages : options.spoken;
    if (speech.size() < kTelling && std::ranges::count(candidates, last_language_) > 0) {
      return transcribe(std::move(page), speech, last_language_, options);
    }
    const Language language = likeliest_language(page, candidates);
    if (language.likely < kOneLanguage && speech.size() >= 2 * kTelling) {
      auto stretches = cut_by_language(speech, candidates, stop);
      if (stretches.size() > 1) return transcribe_each(stretches, speech, options, stop);
    }
    return transcribe(std::move(page), speech, language.code, options);
  }

  Heard transcribe(Page page, std::span<const float> speech, const std::string& language,
                   const RunOptions& options) {
    const auto* given = options.family ? std::get_if<WhisperRunOptions>(&*options.family) : nullptr;
    const auto own = given ? *given : WhisperRunOptions();
    WhisperTokens start = {start_};
    if (is_multilingual_) start.insert(start.end(), {languages_.at(language), transcribe_});
    start.push_back(no_times_);

    const std::string before = own.initial_prompt.value_or("");
    // While somebody speaks, the same words come again and again, and some more.
    const Text plain = write(page, prompt(before, {}), start, last_text_);
    last_text_ = plain.tokens;
    if (plain.is_complete) last_text_.pop_back();  // the end: more may have been said since
    if (!plain.is_complete && speech.size() >= kWorthCutting) {
      return recognise_halves(speech, options, language, page.stop);
    }
    const float least = page.no_speech > own.no_speech_thold.value_or(kNobodySpoke)
                            ? kSure
                            : own.logprob_thold.value_or(kUnsure);
    if (page.no_speech > kPerhapsNobody && certainty(page, plain, start.size()) < least) return {};
    Heard heard{.text = words_of(plain), .words = {}, .language = language};
    if (!options.vocabulary.empty()) {
      // They mislead it a little where nobody said them, so they must earn their place.
      const WhisperTokens list = prompt(before, options.vocabulary);
      const Text hinted = write(page, list, start, last_text_);
      const auto said = [&](const std::string& text) {
        return std::ranges::count_if(options.vocabulary,
                                     [&](const std::string& word) { return text.contains(word); });
      };
      std::string text = words_of(hinted);
      if (!hinted.is_complete || said(text) <= said(heard.text)) text = heard.text;
      Rewriting rewriting(*this, page, start, list.size());
      try {
        text = put_words_right(text, options.vocabulary, rewriting);
      } catch (const onnx::Failure&) {  // of a model that takes only one token at a time there
        if (page.stop.stop_requested()) throw;
      }
      if (text != heard.text) {
        heard.text = without_list_commas(text, heard.text, options.vocabulary);
      }
    }
    if (speech.size() >= kTelling && !heard.text.empty()) last_language_ = language;
    return heard;
  }

  // For more words than it can write at once, and for those that it can't stop repeating.
  Heard recognise_halves(std::span<const float> speech, RunOptions options,
                         const std::string& language, const std::stop_token& stop) {
    options.language = language;
    const std::size_t middle = quietest_middle(speech);
    Heard heard = recognise(speech.first(middle), options, stop);
    const Heard rest = recognise(speech.subspan(middle), options, stop);
    if (!heard.text.empty() && !rest.text.empty()) heard.text += ' ';
    heard.text += rest.text;
    heard.language = language;
    return heard;
  }

  // ---- Languages ----

  Language likeliest_language(const Page& page, const std::vector<std::string>& candidates) const {
    const auto scores = page.read[0].numbers();
    const auto score = [&](const std::string& code) { return scores[languages_.at(code)]; };
    const std::string& best = std::ranges::max(candidates, {}, score);
    float all = 0;
    for (const std::string& code : candidates) all += std::exp(score(code) - score(best));
    return {best, 1 / all};
  }

  // The model writes all that it hears at once in one language, and leaves out what was said in
  // another. People change it in a pause.
  std::vector<Stretch> cut_by_language(std::span<const float> speech,
                                       const std::vector<std::string>& candidates,
                                       const std::stop_token& stop) const {
    std::vector<Stretch> stretches;
    for (const SpeechPiece& piece : cut_at_pauses(speech, kTelling)) {
      const std::size_t length = piece.end - piece.start;
      if (length >= kTelling || stretches.empty()) {
        Page page = listen(speech.subspan(piece.start, length), stop);
        std::string language = likeliest_language(page, candidates).code;
        if (stretches.empty() || stretches.back().language != language) {
          stretches.push_back({piece, std::move(language), std::move(page)});
          continue;
        }
      }
      stretches.back().place.end = piece.end;
      stretches.back().page.reset();
    }
    return stretches;
  }

  Heard transcribe_each(std::vector<Stretch>& stretches, std::span<const float> speech,
                        const RunOptions& options, const std::stop_token& stop) {
    Heard all;
    std::size_t longest = 0;
    for (Stretch& stretch : stretches) {
      const auto part =
          speech.subspan(stretch.place.start, stretch.place.end - stretch.place.start);
      Page page = stretch.page ? std::move(*stretch.page) : listen(part, stop);
      const Heard heard = transcribe(std::move(page), part, stretch.language, options);
      if (heard.text.size() > longest) all.language = heard.language;
      longest = std::max(longest, heard.text.size());
      if (!all.text.empty() && !heard.text.empty()) all.text += ' ';
      all.text += heard.text;
    }
    return all;
  }

  std::string words_of(const Text& text) const {
    const std::string words = vocabulary_.text(text.tokens);
    const auto first = words.find_first_not_of(' ');
    return first == words.npos ? "" : words.substr(first, words.find_last_not_of(' ') + 1 - first);
  }

  // What the model is to know before it writes: what was said earlier, and the user's words.
  WhisperTokens prompt(const std::string& before, const std::vector<std::string>& words) const {
    // Backwards, so that a name and a surname don't get the comma between them from here.
    std::string glossary;
    for (const std::string& word : words | std::views::reverse) {
      glossary += (glossary.empty() ? " Glossary: " : ", ") + word;
    }
    if (!glossary.empty()) glossary += '.';
    const std::size_t room = context_ / 2 - 1;
    WhisperTokens hint = vocabulary_.tokens(glossary);
    hint.resize(std::min(hint.size(), room));
    WhisperTokens tokens = vocabulary_.tokens(before.empty() ? "" : ' ' + before);
    tokens.erase(tokens.begin(), tokens.end() - std::min(tokens.size(), room - hint.size()));
    tokens.insert(tokens.end(), hint.begin(), hint.end());
    if (!tokens.empty()) tokens.insert(tokens.begin(), previous_);
    return tokens;
  }

  // ---- Running the networks ----

  Page listen(std::span<const float> speech, const std::stop_token& stop) const {
    std::vector<float> samples(speech.begin(), speech.end());
    samples.resize(std::min(samples.size() + kTail, kLongest));
    const auto features = features_.run(
        {{"samples", onnx::Tensor(samples, {1, std::ssize(samples)})}}, {"mel"}, stop);
    Page page{encoder_.run({{"mel", features[0]}}, {"n_layer_cross_k", "n_layer_cross_v"}, stop),
              {},
              stop};
    for (int i = 0; i < 3; ++i) page.read.emplace_back(nothing_, nothing_shape_);
    page.no_speech = probability(no_speech_, read(page, {start_}, 0));
    return page;
  }

  // The scores of all tokens to come after each of these, which stand at `place`. The decoder heeds
  // only what it has read before that.
  std::span<const float> read(Page& page, const WhisperTokens& tokens, std::size_t place) const {
    const WhisperToken offset[] = {WhisperToken(place)};
    page.read =
        decoder_.run({{"tokens", onnx::Tensor(tokens, {1, std::ssize(tokens)})},
                      {"in_n_layer_self_k_cache", page.read[1]},
                      {"in_n_layer_self_v_cache", page.read[2]},
                      {"n_layer_cross_k", page.speech[0]},
                      {"n_layer_cross_v", page.speech[1]},
                      {"offset", onnx::Tensor(offset, {1})}},
                     {"logits", "out_n_layer_self_k_cache", "out_n_layer_self_v_cache"}, page.stop);
    const auto scores = page.read[0].numbers();
    if (scores.size() != tokens.size() * token_count_) {
      throw std::runtime_error("encoder and decoder are of different models");
    }
    return scores;
  }

  // Writes word by word until the model ends the text. Where it goes like `other`, all the rest of
  // that is read at once, and kept as far as the model would have written the same.
  Text write(Page& page, const WhisperTokens& prompt, const WhisperTokens& start,
             const WhisperTokens& other, std::size_t place = 0) {
    const std::size_t longest = start.size() + context_ / 2;
    Text text{start};
    WhisperTokens next = prompt;
    next.insert(next.end(), start.begin(), start.end());
    while (place + next.size() < context_) {
      std::size_t sure = next.size();
      if (place == 0 || reads_ahead_) {
        const auto same = std::ranges::search(other, std::span(text.tokens).last(2));
        const std::size_t room = context_ - place - sure;
        const std::size_t rest = std::min<std::size_t>(other.end() - same.end(), room);
        next.insert(next.end(), same.end(), same.end() + rest);
      }
      std::span<const float> scores;
      try {
        scores = read(page, next, place);
      } catch (const onnx::Failure&) {
        // Models in the form of others take several tokens only at the beginning.
        if (place == 0 || next.size() == sure || page.stop.stop_requested()) throw;
        reads_ahead_ = false;
        next.resize(sure);
        continue;
      }
      for (scores = scores.subspan((sure - 1) * token_count_);; ++sure) {
        const auto row = scores.first(token_count_);
        text.tokens.push_back(std::ranges::max_element(row) - row.begin());
        if (text.tokens.back() == end_) {
          text.is_complete = true;
          return text;
        }
        if (const std::size_t again = repetition(text.tokens)) {
          text.tokens.resize(text.tokens.size() - again);
          return text;
        }
        if (text.tokens.size() == longest) return text;
        if (sure == next.size() || next[sure] != text.tokens.back()) break;
        scores = scores.subspan(token_count_);
      }
      place += sure;
      next = {text.tokens.back()};
    }
    return text;
  }

  float certainty(Page& page, const Text& text, std::size_t start) const {
    const auto scores = read(page, text.tokens, 0);
    return likelihoods(scores, text.tokens, start).back() / (text.tokens.size() - start);
  }
  // How likely the model takes each beginning of the text for what was said, from `start` on; the
  // last one is all of it. Logarithms.
  std::vector<float> likelihoods(std::span<const float> scores, const WhisperTokens& text,
                                 std::size_t start) const {
    std::vector<float> until(text.size() + 1);
    for (std::size_t i = start; i < text.size(); ++i) {
      until[i + 1] = until[i] + likelihood(scores, text[i], i);
    }
    return until;
  }
  float likelihood(std::span<const float> scores, WhisperToken token, std::size_t place) const {
    return std::log(probability(token, scores.subspan((place - 1) * token_count_, token_count_)));
  }

  // On a page that has read the user's words.
  class Rewriting final : public Writer {
   public:
    Rewriting(WhisperModel& model, Page& page, const WhisperTokens& start, std::size_t place)
        : model_(model), page_(page), start_(start), place_(place) {}

    float judge(const std::string& text) override {
      text_ = tokens_of(text);
      text_.push_back(model_.end_);
      (void)model_.read(page_, text_, place_);
      scores_ = std::move(page_.read[0]);
      until_ = model_.likelihoods(scores_->numbers(), text_, start_.size());
      return until_.back();
    }
    std::optional<std::string> write_on(const std::string& beginning, float least) override {
      const WhisperTokens tokens = tokens_of(beginning);
      // Most are out of the question by the first token that differs.
      const std::size_t i = std::ranges::mismatch(text_, tokens).in2 - tokens.begin();
      if (i < tokens.size() &&
          until_[i] + model_.likelihood(scores_->numbers(), tokens[i], i) < least) {
        return {};
      }
      const Text text = model_.write(page_, {}, tokens, text_, place_);
      if (!text.is_complete) return {};
      const auto scores = model_.read(page_, text.tokens, place_);
      if (model_.likelihoods(scores, text.tokens, start_.size()).back() < least) return {};
      return model_.words_of(text);
    }

   private:
    WhisperTokens tokens_of(const std::string& text) const {
      WhisperTokens tokens = start_;
      std::ranges::copy(model_.vocabulary_.tokens(' ' + text), std::back_inserter(tokens));
      return tokens;
    }

    WhisperModel& model_;
    Page& page_;
    const WhisperTokens& start_;
    const std::size_t place_;  // in what the page has read
    // The text that was judged.
    WhisperTokens text_;
    std::vector<float> until_;
    std::optional<onnx::Tensor> scores_;
  };

  const WhisperVocabulary vocabulary_;
  const onnx::Network encoder_, decoder_, features_;
  const std::size_t token_count_ = number("n_vocab");
  const std::size_t context_ = number("n_text_ctx");  // tokens
  const bool is_multilingual_ = number("is_multilingual") != 0;
  const WhisperToken start_ = named_mark("sot"), end_ = named_mark("eot"),
                     previous_ = named_mark("sot_prev"), transcribe_ = named_mark("transcribe"),
                     no_times_ = named_mark("no_timestamps"), no_speech_ = named_mark("no_speech");
  std::map<std::string, WhisperToken> languages_;
  std::vector<float> nothing_;  // what the decoder remembers at first
  std::vector<std::int64_t> nothing_shape_;
  bool reads_ahead_ = true;
  std::string last_language_;  // of the last text that was long enough to tell
  WhisperTokens last_text_;    // what was written last, with the marks at its start only
};

}  // namespace

LoadedModel load_whisper_model(const ModelFile& file, const ModelParts& parts) {
  if (!onnx::version().empty()) return std::make_unique<WhisperModel>(file, parts);
  return std::unexpected(
      "it needs the library onnxruntime, which isn't installed beside the program");
}

}  // namespace quillvox::engine
