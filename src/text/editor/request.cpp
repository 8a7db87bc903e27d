/*
 * Writes the JSON that the model is asked with, for a piece of dictation or of a selection. A
 * request is filled in as a record from the segment, which isn't changed, and then written with
 * the Sorted layout. Most of the work goes into places: the dictionary's replacements are told in
 * offsets of the whole texts, and a long original is sent as a list of parts.
 */
#include "text/editor/request.h"

#include "text/cleanup/units.h"

namespace quillvox::editor {
namespace {

using records::Value;

// Where the segment begins in the whole original and in the whole prepared text.
struct Place {
  std::uint64_t original_start = 0, prepared_start = 0;
};
RECORD(Place, FIELD(original_start), FIELD(prepared_start))

using Span = std::vector<std::uint64_t>;
// Each span is a start and an end, counted from the beginning of the whole text and not of the
// segment.
struct DictionarySpan {
  base::Uuid rule;
  Span original, prepared;
};
RECORD(DictionarySpan, FIELD(rule), FIELD(original), FIELD(prepared))

// The two kinds of parts that a long text with replacements is made of.
struct Unchanged {
  std::string unchanged;
};
RECORD(Unchanged, FIELD(unchanged))
struct Replaced {
  base::Uuid dictionary_rule;
  Span source_span, prepared_span;
};
RECORD(Replaced, FIELD(dictionary_rule), FIELD(source_span), FIELD(prepared_span))

struct SegmentRequest {
  std::uint64_t segment = 0;
  settings::ProductTextStyle style{};
  Place owner;
  // Either a text or a list of parts, hence no plain string.
  Value original;
  std::string prepared;
  std::vector<std::string> units;
  std::string left_context, right_context;
  std::vector<DictionarySpan> dictionary_spans;
};
RECORD(SegmentRequest, FIELD(segment), FIELD(style), FIELD(owner), FIELD(original), FIELD(prepared),
       FIELD(units), FIELD(left_context), FIELD(right_context), FIELD(dictionary_spans))

struct SelectionRequest {
  std::uint64_t segment = 0;
  std::string selection, instruction, left_context, right_context;
};
RECORD(SelectionRequest, FIELD(segment), FIELD(selection), FIELD(instruction), FIELD(left_context),
       FIELD(right_context))

constexpr std::size_t kLongestOriginal = 4096;  // with replacements; their sources are left out

}  // namespace

std::string build_segment_request(const Segment& segment, std::uint64_t number,
                                  settings::ProductTextStyle style) {
  SegmentRequest request{
      .segment = number,
      .style = style,
      .owner = {segment.start, segment.prepared_start},
      .original = {.kind = Value::Kind::Text, .text = std::string(segment.source)},
      .prepared = segment.prepared,
      .units = {},
      .left_context = std::string(segment.before),
      .right_context = std::string(segment.after),
      .dictionary_spans = {}};
  // These must be the same boundaries that Proposal counts by, in the same prepared text;
  // otherwise the model's numbers would point at other words.
  for (std::string_view unit :
       cleanup::split_at(segment.prepared, cleanup::unit_boundaries(segment.prepared))) {
    request.units.emplace_back(unit);
  }
  // replacements and replaced run in parallel: entry i of both is the same replacement, before and
  // after. The second counts from the segment, so with prepared_start 100 a place of 5 to 9 is
  // sent as 105 to 109.
  for (std::size_t i = 0; i < segment.replacements.size(); ++i) {
    const Replacement& each = segment.replacements[i];
    const cleanup::Span& place = segment.replaced[i];
    request.dictionary_spans.push_back(
        {each.rule,
         {each.start, each.end},
         {segment.prepared_start + place.start, segment.prepared_start + place.end}});
  }
  if (segment.source.size() > kLongestOriginal && !segment.replacements.empty()) {
    request.original = {.kind = Value::Kind::List};
    const auto add = [&](const auto& part) {
      request.original.members.push_back({.value = records::to_value(part)});
    };
    // Bytes of the source that are dealt with. With a segment at 1000 and a replacement at 1010 to
    // 1020, the first 10 bytes go out unchanged and copied becomes 20. Replacements must be in
    // order and not overlap, or the subtraction would wrap.
    std::size_t copied = 0;
    for (const DictionarySpan& each : request.dictionary_spans) {
      add(Unchanged{
          std::string(segment.source.substr(copied, each.original[0] - segment.start - copied))});
      add(Replaced{each.rule, each.original, each.prepared});
      copied = each.original[1] - segment.start;
    }
    // The rest after the last replacement, which may be empty.
    add(Unchanged{std::string(segment.source.substr(copied))});
  }
  return records::to_json(request, records::Layout::Sorted);
}

// Sends the source, not the prepared text, and keeps the user's words in a field apart from the
// selection.
std::string build_selection_request(const Segment& segment, std::uint64_t number,
                                    std::string_view said) {
  return records::to_json(SelectionRequest{.segment = number,
                                           .selection = std::string(segment.source),
                                           .instruction = std::string(said),
                                           .left_context = std::string(segment.before),
                                           .right_context = std::string(segment.after)},
                          records::Layout::Sorted);
}

}  // namespace quillvox::editor
