#include "speech/engine/misheard_words.h"

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

namespace quillvox::engine {
namespace {

using std::string_view;

constexpr std::size_t kMostWords = 4;  // that one is written as
// Of 1: less is another word. Much else is like a short one.
constexpr float kAlike = 0.8f, kAlikeIfShort = 0.87f;
constexpr std::size_t kShort = 4;  // sounds
constexpr float kSameRest = 0.6f;  // of 1, too
constexpr float kHardly = 2;       // as a logarithm

constexpr std::u16string_view kSilent = u"hьъ";
// Letters that stand for much the same sound.
constexpr std::u16string_view kSounds[] = {
    u"aeiouy",    u"bp", u"dt", u"gkcqx", u"szj",     u"fvw",  //
    u"аеиоуыэюя", u"бп", u"дт", u"гкх",   u"зсцшщжч", u"вф"};

// Without accents, blanks and marks. Each sound once in a row.
std::u16string sounds_of(string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::UnicodeString letters = icu::Normalizer2::getNFDInstance(error)->normalize(
      icu::UnicodeString::fromUTF8(text).foldCase(), error);
  std::u16string sounds;
  for (int i = 0; i < letters.length(); ++i) {
    char16_t letter = letters[i];
    if (!u_isalnum(letter) || kSilent.contains(letter)) continue;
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

// What follows a word may be heard better, but the word's own sounds don't come again in it.
bool is_same_rest(string_view heard, string_view written) {
  const auto one = sounds_of(heard), other = sounds_of(written);
  const bool comes_again = other.size() >= one.size() && one.substr(0, 1) != other.substr(0, 1);
  return one == other || (!comes_again && likeness(one, other) >= kSameRest);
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
  std::string beginning;  // with the word at its end
  string_view rest;       // as it was heard
};

// Where one of the words may take the place of some that sound like it. The likest first.
std::vector<Candidate> find_misheard(string_view text, std::span<const std::string> words) {
  std::vector<std::u16string> sounds;
  for (const std::string& word : words) sounds.push_back(sounds_of(word));
  const auto written = split(text);
  std::vector<Candidate> found;
  for (std::size_t i = 0; i < written.size(); ++i) {
    const std::size_t start = written[i].data() - text.data();
    for (std::size_t k = i; k < std::min(i + kMostWords, written.size()); ++k) {
      const auto part = text.substr(start, written[k].end() - written[i].begin());
      const auto is_there = [&](const std::string& word) { return part.contains(word); };
      if (part.find_first_of(".!?") != part.npos || std::ranges::any_of(words, is_there)) break;
      const std::u16string heard = sounds_of(part);
      for (std::size_t word = 0; word < words.size(); ++word) {
        const float alike = likeness(heard, sounds[word]);
        if (alike < (sounds[word].size() > kShort ? kAlike : kAlikeIfShort)) continue;
        found.push_back({alike, std::string(text.substr(0, start)) + words[word],
                         text.substr(start + part.size())});
      }
    }
  }
  std::ranges::stable_sort(found, std::greater(), &Candidate::likeness);
  return found;
}

}  // namespace

std::string put_words_right(std::string text, std::span<const std::string> words, Writer& writer) {
  std::optional<float> least;
  for (bool is_new = true; std::exchange(is_new, false);) {
    for (const auto& [_, beginning, rest] : find_misheard(text, words)) {
      if (!least) least = writer.judge(text) - kHardly;
      auto other = writer.write_on(beginning, *least);
      if (!other || !is_same_rest(rest, string_view(*other).substr(beginning.size()))) continue;
      text = std::move(*other);
      is_new = true;
      break;
    }
  }
  return text;
}

}  // namespace quillvox::engine
