/*
 * Turns labels into languages whose siblings are indices into the same list, and uses these
 * indices to move probability from excluded languages to permitted ones. languages_of() first
 * notes where each code stands, since a sibling can come later in the list. restrict_to() expects
 * one probability for each language, in the order of the list. Codes are compared in lower case,
 * except for "other", which has to match exactly.
 */
#include "speech/langid/languages.h"

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <numeric>
#include <optional>

namespace zembrin {
namespace {

// These have to be in lower case, as they are looked up unchanged among lower-case codes.
constexpr std::string_view kGroups[] = {"uk,ru,be", "id,ms", "bs,hr,sr", "cs,sk", "da,no,nb,nn",
                                        "hi,ur,mr", "bg,mk", "zh,yue",   "th,lo"};

// Many of these take two or three bytes in UTF-8, so trim() compares strings and not single bytes.
constexpr std::string_view kSpaces[] = {
    "\t",     "\n",     "\v",     "\f",     "\r",     " ",      "\u0085", "\u00a0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
    "\u2009", "\u200a", "\u2028", "\u2029", "\u202f", "\u205f", "\u3000"};

std::string lower_case(std::string_view code) {
  std::string result(code);
  for (char& letter : result) {
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  }
  return result;
}

std::vector<std::string_view> split(std::string_view codes) {
  std::vector<std::string_view> pieces;
  while (!codes.empty()) {
    const std::size_t comma = std::min(codes.find(','), codes.size());
    if (comma > 0) pieces.push_back(codes.substr(0, comma));
    // Behind the last piece there is no comma to drop, hence the limit. Empty pieces vanish:
    // "a,,b" gives a and b.
    codes.remove_prefix(std::min(comma + 1, codes.size()));
  }
  return pieces;
}

std::string_view trim(std::string_view text) {
  auto begins = [&](std::string_view space) { return text.starts_with(space); };
  auto ends = [&](std::string_view space) { return text.ends_with(space); };
  for (const std::string_view* space;
       (space = std::ranges::find_if(kSpaces, begins)) != std::end(kSpaces);) {
    text.remove_prefix(space->size());
  }
  for (const std::string_view* space;
       (space = std::ranges::find_if(kSpaces, ends)) != std::end(kSpaces);) {
    text.remove_suffix(space->size());
  }
  return text;
}

}  // namespace

bool is_utf8(std::string_view text) {
  for (std::size_t at = 0; at < text.size();) {
    const auto first = static_cast<unsigned char>(text[at++]);
    if (first < 0x80) continue;
    const std::size_t more = first < 0xe0 ? 1 : first < 0xf0 ? 2 : 3;
    // Lower first bytes continue a character or spell one too long, and higher ones lie beyond
    // U+10FFFF. The length is checked before the loop reads on.
    if (first < 0xc2 || first > 0xf4 || text.size() - at < more) return false;
    // Leaves 5, 4 or 3 bits of the first byte: c3 a9 gives 3, then 3 * 64 + 0x29 = 0xe9.
    std::uint32_t character = first & (0x3f >> more);
    for (std::size_t i = 0; i < more; ++i, ++at) {
      if ((text[at] & 0xc0) != 0x80) return false;
      character = character << 6 | (text[at] & 0x3f);
    }
    // Characters must not be spelt with more bytes than they need: e0 80 80 would give 0, but
    // three bytes begin at 0x800.
    constexpr std::uint32_t kLeast[] = {0, 0x80, 0x800, 0x10000};
    const bool is_surrogate = character >= 0xd800 && character < 0xe000;
    if (character < kLeast[more] || character > 0x10ffff || is_surrogate) return false;
  }
  return true;
}

std::vector<Language> languages_of(std::span<const std::string_view> labels) {
  std::vector<Language> languages;
  std::vector<std::vector<std::string_view>> siblings;
  std::map<std::string, std::size_t> places;  // of the first with each code
  for (const std::string_view label : labels) {
    const std::size_t end = std::min(label.find('\0'), label.size());
    places.try_emplace(lower_case(label.substr(0, end)), languages.size());
    languages.push_back({std::string(label.substr(0, end)), {}});
    siblings.push_back(split(label.substr(std::min(end + 1, label.size()))));
  }

  auto add_siblings = [&](std::size_t language, const std::vector<std::string_view>& codes) {
    for (const std::string_view code : codes) {
      const auto place = places.find(lower_case(code));
      // Unknown codes and the language itself are passed over.
      if (place == places.end() || place->second == language) continue;
      languages[language].siblings.push_back(place->second);
    }
  };
  // One label with siblings is enough to set the built-in groups aside.
  if (std::ranges::any_of(siblings, [](const auto& codes) { return !codes.empty(); })) {
    for (std::size_t i = 0; i < languages.size(); ++i) add_siblings(i, siblings[i]);
    return languages;
  }
  for (const std::string_view group : kGroups) {
    const std::vector<std::string_view> codes = split(group);
    for (const std::string_view code : codes) {
      const auto place = places.find(std::string(code));
      if (place != places.end()) add_siblings(place->second, codes);
    }
  }
  return languages;
}

std::vector<float> restrict_to(std::string_view codes, std::span<const Language> languages,
                               std::span<const float> probabilities) {
  std::vector<std::string> wanted;
  if (is_utf8(codes)) {
    for (const std::string_view piece : split(codes)) {
      const std::string_view code = trim(piece);
      // Of "pt-BR" and "pt_BR" the model knows the language.
      if (!code.empty()) wanted.push_back(lower_case(code.substr(0, code.find_first_of("-_"))));
    }
  }
  auto is_possible = [&](std::size_t language) {
    return std::ranges::find(wanted, lower_case(languages[language].code)) != wanted.end();
  };
  std::vector<bool> possible(languages.size());
  for (std::size_t i = 0; i < languages.size(); ++i) possible[i] = is_possible(i);
  std::vector<float> result(probabilities.begin(), probabilities.end());
  // Invalid UTF-8, an empty list and unknown codes all end here.
  if (std::ranges::find(possible, true) == possible.end()) return result;

  // Without "other" this is the number of languages, an index that the check of the heir below
  // turns away.
  const std::size_t other =
      std::ranges::find(languages, "other", &Language::code) - languages.begin();
  auto heir_of = [&](std::size_t language) {
    if (possible[language] || language == other) return language;
    std::optional<std::size_t> likeliest;
    for (const std::size_t sibling : languages[language].siblings) {
      if (!possible[sibling]) continue;
      // This order is total even with NaN, and of equally likely siblings the later one wins.
      if (!likeliest || std::strong_order(probabilities[sibling], probabilities[*likeliest]) >= 0) {
        likeliest = sibling;
      }
    }
    return likeliest.value_or(other);
  };
  std::ranges::fill(result, 0.0f);
  for (std::size_t i = 0; i < languages.size(); ++i) {
    const std::size_t heir = heir_of(i);
    if (heir < result.size()) result[heir] += probabilities[i];
  }
  const float sum = std::accumulate(result.begin(), result.end(), 0.0f);
  // What found no heir is missing from the sum, and the division makes up for it. With uk 0.5, ru
  // 0.3 and en 0.2, only ru possible and no "other", ru inherits from uk, gets 0.8 and ends at 1.
  if (sum > 0) {
    for (float& probability : result) probability /= sum;
  }
  return result;
}

}  // namespace zembrin
