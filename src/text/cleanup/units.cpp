/*
 * Cuts text into words, spaces and marks with ICU's Unicode rules, which need no white space
 * between words. Boundaries are found first, as byte offsets, and split_at turns neighbouring
 * pairs into views of the text; words_in then drops the units without a letter or digit.
 */
#include "text/cleanup/units.h"

#include <unicode/brkiter.h>

#include <memory>
#include <stdexcept>

#include "text/cleanup/text.h"

namespace quillvox::cleanup {
namespace {

using Breaks = std::unique_ptr<icu::BreakIterator>;

struct TextCloser {
  void operator()(UText* text) const { utext_close(text); }
};

}  // namespace

std::vector<std::size_t> unit_boundaries(std::string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<UText, TextCloser> source(
      utext_openUTF8(nullptr, text.data(), static_cast<std::int64_t>(text.size()), &error));
  // Making them takes longer than most texts do.
  thread_local const Breaks words(
      icu::BreakIterator::createWordInstance(icu::Locale::getRoot(), error));
  // An iterator keeps its text and position, so each thread has a pair of its own, set to the new
  // text on every call.
  thread_local const Breaks characters(
      icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), error));
  if (U_SUCCESS(error)) words->setText(source.get(), error);
  if (U_SUCCESS(error)) characters->setText(source.get(), error);
  if (U_FAILURE(error)) throw std::runtime_error(u_errorName(error));
  std::vector<std::size_t> boundaries;
  for (auto place = words->first(); place != icu::BreakIterator::DONE; place = words->next()) {
    // A word boundary counts if it's also the edge of a visible character, so that no unit begins
    // with a combining mark torn from its letter.
    if (characters->isBoundary(place)) boundaries.push_back(static_cast<std::size_t>(place));
  }
  return boundaries;
}

std::vector<std::string_view> split_at(std::string_view text,
                                       const std::vector<std::size_t>& boundaries) {
  std::vector<std::string_view> units;
  // Boundaries 0, 2, 3 make two units, 0 to 2 and 2 to 3. A single boundary makes none.
  for (std::size_t i = 1; i < boundaries.size(); ++i) {
    units.push_back(text.substr(boundaries[i - 1], boundaries[i] - boundaries[i - 1]));
  }
  return units;
}

std::vector<std::string_view> words_in(std::string_view text) {
  auto words = split_at(text, unit_boundaries(text));
  std::erase_if(words, [](std::string_view unit) {
    return all_characters(unit, [](char32_t character) { return !is_alphanumeric(character); });
  });
  return words;
}

}  // namespace quillvox::cleanup
