/*
 * Cuts a recognised text into consecutive segments and prepares each for editing, with the
 * dictionary's replacements put in. cut_into_segments walks the text once: find_cut proposes an
 * end, a replacement that lies across it moves it, and find_context picks what is shown in front.
 * The quote depth is carried along to where that context begins. One iterator over the
 * replacements serves all segments, so they have to come in order and without overlaps. The views
 * in a segment point into the caller's text, which must outlive them.
 */
#include "text/editor/segments.h"

#include <algorithm>

namespace quillvox::editor {
namespace {

using cleanup::is_space;
using std::string_view;

// In bytes: a Cyrillic letter takes two, so 2800 are about 1400 of them. A cut behind a sentence
// is allowed from 700, one between two words from 1400.
constexpr std::size_t kShortest = 700, kLongest = 2800;
constexpr std::size_t kShortestWithinSentence = 1400;
constexpr std::size_t kContext = 384;

// It may announce a correction, or be a part of one.
bool is_correction_cue(string_view word) {
  // Asked before the marks are taken off, which would remove an ellipsis at the end of the word.
  if (word.contains("…")) return true;
  const auto is_mark = [](char32_t each) { return !cleanup::is_alphanumeric(each); };
  // Marks go from both ends, so "(нет," is compared as "нет", while the hyphen in "э-э" stays. A
  // word of nothing but marks becomes empty and matches none.
  while (!word.empty() && is_mark(cleanup::first_character(word))) {
    std::size_t place = 0;
    cleanup::next_character(word, place);
    word.remove_prefix(place);
  }
  while (!word.empty() && is_mark(cleanup::last_character(word))) {
    std::size_t place = word.size();
    cleanup::previous_character(word, place);
    word = word.substr(0, place);
  }
  return cleanup::is_one_of(cleanup::lower_case(word),
                            {"ой", "э-э", "э-э-э", "нет", "или", "либо", "точнее", "нельзя",
                             "поправка", "sorry", "mean", "actually", "correction"});
}

// The place, or the next one where a character begins.
std::size_t at_character(string_view text, std::size_t place) {
  while (place < text.size() && (text[place] & 0xC0) == 0x80) ++place;
  // A place beyond the end becomes the text's size, so callers may add to a place without a check.
  return std::min(place, text.size());
}

// Keeps the nearest words: the last nine before the place and the first nine after it. The limit
// in bytes bounds the work where there are few spaces.
bool may_be_within_correction(string_view text, std::size_t place) {
  constexpr std::size_t kWords = 9, kBytes = 400;  // on each side
  // Without std::min the subtraction would wrap around for a place below 400.
  const std::size_t start = at_character(text, place - std::min(place, kBytes));
  const std::size_t end = at_character(text, place + kBytes);
  auto before = cleanup::split_words(text.substr(start, place - start));
  auto after = cleanup::split_words(text.substr(place, end - place));
  if (before.size() > kWords) before.erase(before.begin(), before.end() - kWords);
  if (after.size() > kWords) after.resize(kWords);
  return std::ranges::any_of(before, is_correction_cue) ||
         std::ranges::any_of(after, is_correction_cue);
}

// How much of the text the next segment takes: to the end of a sentence, or else of a word. 0:
// there is no such place.
std::size_t find_cut(string_view text) {
  // A rest that is short enough is taken whole, so only the last segment can have fewer than 700
  // bytes.
  if (text.size() <= kLongest) return text.size();
  std::size_t within_sentence = 0;
  bool after_space = false;
  // The first sentence end from 700 on wins at once; a place between words is merely remembered.
  // With a word at 1500 and a sentence end at 2000 the cut is at 2000. If no sentence ends by
  // 2800, it is at 1500.
  for (std::size_t place = 0; place <= kLongest;) {
    const std::size_t here = place;
    const bool is_word = !is_space(cleanup::next_character(text, place));
    // The cut stands in front of a word's first character, so the spaces before it stay with the
    // segment that ends there.
    if (is_word && after_space && here >= kShortest) {
      if (cleanup::ends_sentence(text.substr(0, here)) || text[here - 1] == '\n') return here;
      if (!within_sentence && here >= kShortestWithinSentence &&
          !may_be_within_correction(text, here)) {
        within_sentence = here;
      }
    }
    after_space = !is_word;
  }
  return within_sentence;
}

// Where what stands before a segment begins: at a word, if one begins there.
std::size_t find_context(string_view text, std::size_t end) {
  if (end <= kContext) return 0;
  const std::size_t place = at_character(text, end - kContext);
  const std::size_t space = text.find(' ', place);
  // A space right before the segment doesn't count, since it would leave no context at all. Then,
  // or without a space, the context begins at `place`, even within a word.
  return space < end - 1 ? space + 1 : place;
}

// "Um, could you": where the request begins. 0: the text begins with none, or without a hesitation.
std::size_t find_request(string_view text) {
  using Openings = std::initializer_list<string_view>;
  const auto length_of = [](string_view rest, Openings openings) {
    const auto opening = std::ranges::find_if(openings, [&](string_view each) {
      return rest.starts_with(each) || rest.starts_with(cleanup::with_upper_first(each));
    });
    return opening == openings.end() ? 0 : opening->size();
  };
  const auto find = [&](Openings hesitations, Openings requests) {
    const std::size_t place = length_of(text, hesitations);
    return place > 0 && length_of(text.substr(place), requests) > 0 ? place : 0;
  };
  const std::size_t english =
      find({"um, ", "uh, ", "um ", "uh "},
           {"could you ", "can you ", "would you ", "will you ", "please "});
  return english > 0 ? english
                     : find({"э, ", "э-э, ", "э-э-э, "},
                            {"передай ", "принеси ", "оставь ", "запиши ", "проверь ", "сообщи "});
}

}  // namespace

cleanup::Piece Segment::piece() const {
  return {.text = prepared,
          .before = before,
          .after = after,
          .protected_spans = replaced,
          .quotes = quotes,
          .starts_text = starts_text,
          .ends_text = ends_text};
}

std::expected<std::vector<Segment>, Failure> cut_into_segments(
    string_view text, const std::vector<Replacement>& replacements) {
  std::vector<Segment> segments;
  auto next = replacements.begin();
  // `quotes` has taken in the text up to `context`. prepared_start counts in the prepared texts,
  // `start` in the recognised one.
  std::size_t prepared_start = 0, context = 0;
  cleanup::QuoteDepth quotes;
  for (std::size_t start = 0; start < text.size();) {
    std::size_t end = start + find_cut(text.substr(start));
    for (const Replacement& each : replacements) {
      const bool is_across = each.start < end && each.end > end;
      // No cut was found, but a replacement that covers the 1400th byte offers its end: with start
      // 0, one from 1000 to 1500 cuts at 1500.
      const bool is_only_place = end == start && each.start < start + kShortestWithinSentence &&
                                 each.end >= start + kShortestWithinSentence;
      if (!is_across && !is_only_place) continue;
      end = each.end;
      break;
    }
    // A segment without length would leave `start` where it is, and the loop would never end.
    if (end == start) return std::unexpected(Failure::Inconsistent);

    const std::size_t new_context = find_context(text, start);
    // find_context doesn't go back as `start` grows, so this length can't be negative and no byte
    // is scanned twice.
    quotes.scan(text.substr(context, new_context - context));
    context = new_context;
    Segment& segment = segments.emplace_back();
    segment.source = text.substr(start, end - start);
    segment.start = start;
    segment.prepared_start = prepared_start;
    segment.before = text.substr(context, start - context);
    segment.after = text.substr(end, at_character(text, end + kContext) - end);
    segment.quotes = quotes;
    segment.starts_text = context == 0;
    segment.ends_text = end + segment.after.size() == text.size();
    std::size_t copied = start;
    const std::size_t request = start == 0 ? find_request(segment.source) : 0;
    // A replacement that begins at the request or before it keeps the hesitation in: it would
    // start in front of `copied` and fail the check below.
    if (request > 0 && (next == replacements.end() || next->start > request)) {
      // The first letter is copied alone to get its capital: "C" from "Um, could you", and "ould
      // you" follows later.
      copied = request;
      cleanup::next_character(text, copied);
      segment.prepared = cleanup::with_upper_first(text.substr(request, copied - request));
    }
    for (; next != replacements.end() && next->start < end; ++next) {
      // A start before `copied` means that two replacements overlap or are out of order.
      if (next->start < copied || !cleanup::is_range_of(text, next->start, next->end)) {
        return std::unexpected(Failure::Inconsistent);
      }
      segment.prepared += text.substr(copied, next->start - copied);
      const std::size_t place = segment.prepared.size();
      segment.prepared += next->text;
      segment.replacements.push_back(*next);
      segment.replaced.push_back({place, segment.prepared.size()});
      copied = next->end;
    }
    // What stands behind the last replacement, or the whole segment if there was none and no
    // hesitation was dropped.
    segment.prepared += text.substr(copied, end - copied);
    prepared_start += segment.prepared.size();
    start = end;
  }
  return segments;
}

}  // namespace quillvox::editor
