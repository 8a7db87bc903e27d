// Turns what a recogniser heard into the text that its speaker would have written: no "um", the
// corrected time instead of both, commas, capitals, figures, addresses. English and Russian. All
// functions are pure and can be called from any thread; what no rule is sure of stays as it is.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "text/cleanup/text.h"

namespace quillvox::cleanup {

enum class Level {
  Light,  // hesitations, spoken punctuation, figures, capitals and full stops
  Full    // also false starts, withdrawn requests and grammar
};

struct Span {
  std::size_t start, end;
};

// A part of a dictated text, with what stands around it.
struct Piece {
  std::string_view text;
  std::string_view before = {}, after = {};
  std::vector<Span> protected_spans = {};  // of `text`, in order: they stay as they are
  QuoteDepth quotes = {};                  // of all the text in front of `before`
  bool starts_text = true;                 // nothing stands in front of `before`
  bool ends_text = true;                   // nothing stands behind `after`
  std::string_view language = {};          // as the recogniser told it: "en"

  bool is_whole() const { return before.empty() && after.empty() && starts_text && ends_text; }
};

// English and Russian, and where nobody knows the language. Texts in others stay as they are: "um"
// is a word of German.
bool has_rules_for(std::string_view language);

// Hears which rule has changed the text, and into what.
using Observer = std::function<void(std::string_view rule, std::string_view text)>;

std::string clean(const Piece& piece, Level level, const Observer& observer = {});

// The same without regard to protected spans.
std::string run_cleanup_pipeline(const Piece& piece, Level level, const Observer& observer = {});

}  // namespace quillvox::cleanup
