#include "text/cleanup/protected_text.h"

#include <unicode/unistr.h>

#include <set>
#include <vector>

namespace quillvox::cleanup {
namespace {

using std::string_view;

// Each span becomes one rare letter that the text doesn't have, so that the rules see a word there.
constexpr char32_t kFirstPlaceholder = 0x3400, kBehindLastPlaceholder = 0x4DC0;

bool can_be_placeholder(char32_t character) {
  return character >= kFirstPlaceholder && character < kBehindLastPlaceholder;
}

struct HiddenSpan {
  string_view text;
  std::string placeholder;  // with the last mark of the text, which the rules should see
};

// They get no full stop: it would be taken for a part of them.
bool looks_technical(string_view text) {
  return contains_protected_markup(text) || contains_any(text, "|<>./:=");
}

}  // namespace

std::optional<std::string> clean_around_protected_spans(const Piece& piece, Level level,
                                                        const Observer& observer) {
  const string_view text = piece.text;
  std::set<char32_t> taken;
  for (std::size_t place = 0; place < text.size();) {
    if (char32_t each = next_character(text, place); can_be_placeholder(each)) taken.insert(each);
  }

  std::string masked;
  std::vector<HiddenSpan> hidden;
  std::size_t copied_to = 0;
  bool ends_technically = false;
  for (char32_t placeholder = kFirstPlaceholder; const Span& span : piece.protected_spans) {
    if (span.start < copied_to || !is_range_of(text, span.start, span.end)) return {};
    const string_view kept = text.substr(span.start, span.end - span.start);
    QuoteDepth quotes;
    quotes.scan(kept);
    while (taken.contains(placeholder)) ++placeholder;
    if (!quotes.is_outside() || !can_be_placeholder(placeholder)) return {};

    HiddenSpan& span_hidden = hidden.emplace_back(kept);
    icu::UnicodeString(static_cast<UChar32>(placeholder++)).toUTF8String(span_hidden.placeholder);
    const bool has_mark = ends_with_any(kept, kMarks) || kept.ends_with('\n');
    if (has_mark) span_hidden.placeholder += kept.back();
    ends_technically = span.end == text.size() && !has_mark && looks_technical(kept);
    masked.append(text.substr(copied_to, span.start - copied_to)).append(span_hidden.placeholder);
    copied_to = span.end;
  }
  masked.append(text.substr(copied_to));

  Piece masked_piece = piece;
  masked_piece.text = masked;
  masked_piece.protected_spans.clear();
  const std::string cleaned = run_cleanup_pipeline(masked_piece, level, observer);

  string_view rest = cleaned;
  if (ends_technically && ends_with_any(rest, ".?") &&
      rest.substr(0, rest.size() - 1).ends_with(hidden.back().placeholder)) {
    rest.remove_suffix(1);
  }
  std::string result;
  auto copy = [&](string_view part) {  // false if a placeholder is out of its order in it
    result += part;
    return all_characters(
        part, [&](char32_t each) { return !can_be_placeholder(each) || taken.contains(each); });
  };
  for (const HiddenSpan& span : hidden) {
    const std::size_t found = rest.find(span.placeholder);
    if (found == rest.npos || !copy(rest.substr(0, found))) return {};
    result += span.text;
    rest.remove_prefix(found + span.placeholder.size());
  }
  if (!copy(rest)) return {};
  return result;
}

}  // namespace quillvox::cleanup
