// A regular expression over UTF-8, compiled once: make constant ones static.
#pragma once

#include <unicode/uversion.h>

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

U_NAMESPACE_BEGIN
class RegexPattern;
U_NAMESPACE_END

namespace quillvox::base {

class Pattern {
 public:
  struct Match {
    std::size_t start, end;
    // Parts of the text. The first one is the whole match; one that took no part is empty.
    std::vector<std::string_view> groups;
  };

  // Throws std::logic_error for a text that is no pattern.
  explicit Pattern(const char* text);

  std::vector<Match> find_all(std::string_view text) const;
  bool is_in(std::string_view text) const;
  // For the whole text.
  std::optional<Match> match(std::string_view text) const;
  bool matches(std::string_view text) const { return match(text).has_value(); }

 private:
  class Search;
  std::shared_ptr<const icu::RegexPattern> pattern_;
};

}  // namespace quillvox::base
