/*
 * Runs ICU regular expressions directly over UTF-8 bytes, so the places it reports are byte
 * offsets. The constructor compiles once; each query then builds a short-lived Search, which holds
 * ICU's view of the text, the matcher and one error code for all its calls. Matches hold views
 * into the caller's text, which must outlive them.
 */
#include "base/pattern.h"

#include <unicode/regex.h>
#include <unicode/utext.h>

#include <stdexcept>

namespace quillvox::base {

// One pass over one text. Its places are byte offsets.
class Pattern::Search {
 public:
  Search(const Pattern& pattern, std::string_view text) : text_(text) {
    utext_openUTF8(&input_, text.data(), static_cast<std::int64_t>(text.size()), &error_);
    matcher_.reset(pattern.pattern_->matcher(error_));
    if (U_SUCCESS(error_)) matcher_->reset(&input_);
  }
  ~Search() {
    // The matcher reads through input_, so it has to go before input_ is closed; left to member
    // destruction it would go after.
    matcher_.reset();
    utext_close(&input_);
  }
  Search(const Search&) = delete;

  // A failed set-up or an earlier failure ends the search as if nothing more matched.
  bool next() { return U_SUCCESS(error_) && matcher_->find(error_); }
  bool all() { return U_SUCCESS(error_) && matcher_->matches(error_); }

  Match found() {
    auto start_of = [&](int group) { return matcher_->start64(group, error_); };
    auto end_of = [&](int group) { return matcher_->end64(group, error_); };
    Match match{static_cast<std::size_t>(start_of(0)), static_cast<std::size_t>(end_of(0)), {}};
    for (int group = 0; group <= matcher_->groupCount(); ++group) {
      // ICU gives -1 for a group that took no part.
      const auto start = start_of(group);
      match.groups.push_back(start < 0
                                 ? std::string_view()
                                 : text_.substr(static_cast<std::size_t>(start),
                                                static_cast<std::size_t>(end_of(group) - start)));
    }
    return match;
  }

 private:
  const std::string_view text_;
  UErrorCode error_ = U_ZERO_ERROR;
  UText input_ = UTEXT_INITIALIZER;
  std::unique_ptr<icu::RegexMatcher> matcher_;
};

Pattern::Pattern(const char* text) {
  UErrorCode error = U_ZERO_ERROR;
  UParseError place;
  pattern_.reset(icu::RegexPattern::compile(icu::UnicodeString::fromUTF8(text), place, error));
  if (U_FAILURE(error)) throw std::logic_error(u_errorName(error));
}

std::vector<Pattern::Match> Pattern::find_all(std::string_view text) const {
  std::vector<Match> matches;
  for (Search search(*this, text); search.next();) matches.push_back(search.found());
  return matches;
}

bool Pattern::is_in(std::string_view text) const {
  return Search(*this, text).next();
}

std::optional<Pattern::Match> Pattern::match(std::string_view text) const {
  Search search(*this, text);
  if (!search.all()) return {};
  return search.found();
}

}  // namespace quillvox::base
