// The languages that a model knows, and what becomes of its answer when only some of them are
// possible.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zembrin {

struct Language {
  std::string code;
  std::vector<std::size_t> siblings;  // those that it is easily taken for
};

// The bytes of a label: a code and, behind a zero byte, the codes of its siblings with commas
// between them. Without any siblings in the labels, well-known ones are found by the codes.
std::vector<Language> languages_of(std::span<const std::string_view> labels);

bool is_utf8(std::string_view text);

// Gives each impossible language's probability to the likeliest possible sibling or, without one,
// to the language "other". `codes` names the possible ones, with commas between them; when that is
// none of them, nothing changes.
std::vector<float> restrict_to(std::string_view codes, std::span<const Language> languages,
                               std::span<const float> probabilities);

}  // namespace zembrin
