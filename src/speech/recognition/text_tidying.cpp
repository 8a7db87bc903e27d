/*
 * Repairs recognised text in two independent ways. Filler removal runs one regular expression per
 * word over the whole text, so each pass works on what the one before left, and a capital lost
 * with a filler is handed to the text behind it. Tidying splits at white space, shortens runs of a
 * repeated word and joins with single spaces. Strings come and go as UTF-8, while characters are
 * tested in ICU's UTF-16 strings.
 */
#include "speech/recognition/text_tidying.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>

#include "base/pattern.h"

namespace quillvox::recognition {
namespace {

using icu::UnicodeString;

UnicodeString from_utf8(std::string_view text) {
  return UnicodeString::fromUTF8(icu::StringPiece(text.data(), std::int32_t(text.size())));
}
std::string to_utf8(const UnicodeString& text) {
  std::string result;
  return text.toUTF8String(result);
}

std::vector<std::string> built_in_filler_words(std::string_view language) {
  // These go for every language, also an unknown one. "um" stands only in the English list, since
  // it is an ordinary word in German.
  std::vector<std::string> words = {"uh",  "uhm", "umm", "uhh", "uhhh", "ehh", "ehm",
                                    "ahm", "hmm", "hm",  "mmm", "хм",   "ммм"};
  // "en-US" and "en_US" both give "en"; a tag without a separator is taken whole.
  const auto primary = language.substr(0, language.find_first_of("-_"));
  if (primary == "en") words.insert(words.end(), {"um", "ah", "eh"});
  if (primary == "de") words.insert(words.end(), {"äh", "ähm"});
  if (primary == "fr") words.push_back("euh");
  return words;
}

// The word alone, in any case, with the comma or the dots behind it. "Uh-huh" is another word.
UnicodeString filler_pattern(const UnicodeString& word) {
  UnicodeString pattern = u"\\b(?<!-)";
  for (std::int32_t i = 0; i < word.length(); i = word.moveIndex32(i, 1)) {
    const UChar32 character = word.char32At(i);
    // ASCII punctuation in a user's word must match literally. Letters stay bare, because a
    // backslash would give some of them a meaning, as in \b.
    if (character < 0x80 && u_isgraph(character) && !u_isalnum(character)) pattern += '\\';
    pattern += character;
  }
  return pattern + u"\\b(?!-)(?:,|[.…]+)?";
}

bool ends_sentence(const UnicodeString& text) {
  std::int32_t end = text.length();
  while (end > 0 && u_isUWhiteSpace(text[end - 1])) --end;
  // Empty or blank text counts as an ended sentence, so a filler at the very beginning passes its
  // capital on.
  return end == 0 || UnicodeString(u".!?…").indexOf(text[end - 1]) >= 0;
}

// The first letter or digit becomes a capital, if there is one.
bool capitalise(UnicodeString& text) {
  for (std::int32_t i = 0; i < text.length(); i = text.moveIndex32(i, 1)) {
    const UChar32 character = text.char32At(i);
    // Quotes and brackets are skipped. A digit uses the capital up: in "3 people" nothing changes.
    if (!u_isUAlphabetic(character) && !u_isdigit(character)) continue;
    // The length is that of the old character; the capital may be longer, as "SS" is for "ß".
    text.replace(i, U16_LENGTH(character),
                 UnicodeString(character).toUpper(icu::Locale::getRoot()));
    return true;
  }
  return false;
}

std::string remove_word(const std::string& text, const UnicodeString& word) {
  const base::Pattern filler(("(?i)" + to_utf8(filler_pattern(word))).c_str());
  std::string result;
  std::size_t place = 0;
  // Stays set until a piece has a letter or digit. In "Uh, uh, so" the piece between the fillers
  // is only a space, so "so" becomes "So".
  bool capital_due = false;
  const auto append_until = [&](std::size_t end) {
    UnicodeString piece = from_utf8(std::string_view(text).substr(place, end - place));
    if (capital_due && capitalise(piece)) capital_due = false;
    piece.toUTF8String(result);
  };
  for (const auto& match : filler.find_all(text)) {
    append_until(match.start);
    place = match.end;
    if (u_isUUppercase(from_utf8(match.groups[0]).char32At(0)) && ends_sentence(from_utf8(result)))
      capital_due = true;
  }
  append_until(text.size());
  return result;
}

std::vector<UnicodeString> words_of(const UnicodeString& text) {
  std::vector<UnicodeString> words;
  for (std::int32_t i = 0; i < text.length();) {
    const std::int32_t start = i;
    while (i < text.length() && !u_isUWhiteSpace(text[i])) ++i;
    if (i > start) words.emplace_back(text, start, i - start);
    if (i == start) ++i;
  }
  return words;
}

bool is_alphabetic(const UnicodeString& word) {
  for (std::int32_t i = 0; i < word.length(); i = word.moveIndex32(i, 1)) {
    if (!u_isUAlphabetic(word.char32At(i))) return false;
  }
  return true;
}

}  // namespace

std::string remove_filler_words(std::string_view text, std::string_view language,
                                const std::optional<std::vector<std::string>>& custom_words) {
  std::string result(text);
  // A list that is given but empty removes nothing.
  for (const std::string& filler : custom_words.value_or(built_in_filler_words(language))) {
    const UnicodeString word = from_utf8(filler).trim();
    // A blank one would match at the end of every word and take the comma behind it.
    if (!word.isEmpty()) result = remove_word(result, word);
  }
  return result;
}

std::string tidy_transcript_text(std::string_view text) {
  const std::vector<UnicodeString> words = words_of(from_utf8(text));
  UnicodeString result;
  for (std::size_t i = 0, end = 0; i < words.size(); i = end) {
    const UnicodeString word = UnicodeString(words[i]).toLower(icu::Locale::getRoot());
    end = i + 1;
    // Only pure letters are folded: "1 1 1" stays, and so does "no, no, no,".
    if (is_alphabetic(word)) {
      while (end < words.size() &&
             UnicodeString(words[end]).toLower(icu::Locale::getRoot()) == word) {
        ++end;
      }
    }
    // "The the the" becomes "The", in the spelling of the first; "the the" stays as it is.
    const std::size_t kept = end - i >= 3 ? 1 : end - i;
    for (std::size_t k = 0; k < kept; ++k) {
      if (!result.isEmpty()) result += ' ';
      result += words[i + k];
    }
  }
  return to_utf8(result);
}

}  // namespace quillvox::recognition
