#include "speech/engine/misheard_words.h"

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

namespace quillvox::engine {
namespace {

using std::string_view;

constexpr std::size_t kMostWords = 4;  // that one is written as
constexpr float kAlike = 0.8f;         // of 1: less is another word
constexpr float kHardly = 2;           // as a logarithm

// Letters that stand for much the same sound.
constexpr std::u16string_view kSounds[] = {
    u"aeiouyh",     u"bp", u"dt", u"gkcqx", u"szj",     u"fvw",  //
    u"аеиоуыэюяьъ", u"бп", u"дт", u"гкх",   u"зсцшщжч", u"вф"};

// Without accents, blanks and marks. Each sound once in a row.
std::u16string sounds_of(string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::UnicodeString letters = icu::Normalizer2::getNFDInstance(error)->normalize(
      icu::UnicodeString::fromUTF8(text).foldCase(), error);
  std::u16string sounds;
  for (int i = 0; i < letters.length(); ++i) {
    char16_t letter = letters[i];
    if (!u_isalnum(letter)) continue;
    for (const auto& sound : kSounds) {
      if (sound.contains(letter)) letter = sound[0];
    }
    if (!sounds.ends_with(letter)) sounds += letter;
  }
  return sounds;
}

// How much of both they have in common, in the same order.
float likeness(const std::u16string& one, const std::u16string& other) {
  std::vector<std::size_t> common(other.size() + 1);  // with each beginning of the other
  for (char16_t sound : one) {
    std::size_t before = 0;
    for (std::size_t i = 0; i < other.size(); ++i) {
      const std::size_t more = sound == other[i] ? before + 1 : std::max(common[i], common[i + 1]);
      before = std::exchange(common[i + 1], more);
    }
  }
  return 2.f * common.back() / std::max<std::size_t>(one.size() + other.size(), 1);
}

std::vector<string_view> split(string_view text) {
  constexpr string_view kBetween = " -,.!?:;\"()";
  std::vector<string_view> words;
  for (std::size_t start = 0; (start = text.find_first_not_of(kBetween, start)) != text.npos;) {
    const std::size_t end = std::min(text.find_first_of(kBetween, start), text.size());
    words.push_back(text.substr(start, end - start));
    start = end;
  }
  return words;
}

struct Candidate {
  float likeness;
  std::string text;
};

// The texts that have one of the words more, in place of some that sound like it. The likest first.
std::vector<Candidate> with_one_more(const std::string& text, std::span<const std::string> words) {
  std::vector<std::u16string> sounds;
  for (const std::string& word : words) sounds.push_back(sounds_of(word));
  const auto written = split(text);
  std::vector<Candidate> others;
  for (std::size_t i = 0; i < written.size(); ++i) {
    const std::size_t start = written[i].data() - text.data();
    for (std::size_t k = i; k < std::min(i + kMostWords, written.size()); ++k) {
      const auto part = string_view(text).substr(start, written[k].end() - written[i].begin());
      const auto is_there = [&](const std::string& word) { return part.contains(word); };
      if (part.find_first_of(".!?") != part.npos || std::ranges::any_of(words, is_there)) break;
      const std::u16string heard = sounds_of(part);
      for (std::size_t word = 0; word < words.size(); ++word) {
        const float alike = likeness(heard, sounds[word]);
        if (alike < kAlike) continue;
        others.push_back({alike, std::string(text).replace(start, part.size(), words[word])});
      }
    }
  }
  std::ranges::stable_sort(others, std::greater(), &Candidate::likeness);
  return others;
}

}  // namespace

std::string put_words_right(std::string text, std::span<const std::string> words,
                            const std::function<float(const std::string& text)>& likelihood) {
  std::optional<float> least;
  while (true) {
    auto others = with_one_more(text, words);
    if (others.empty()) return text;
    if (!least) least = likelihood(text) - kHardly;
    const auto better = std::ranges::find_if(
        others, [&](const Candidate& other) { return likelihood(other.text) >= *least; });
    if (better == others.end()) return text;
    text = std::move(better->text);
  }
}

}  // namespace quillvox::engine
