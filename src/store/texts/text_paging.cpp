// Reading pieces of a stored text without cutting what a user sees as one character: an extended
// grapheme cluster of Unicode Standard Annex #29.
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "base/failure.h"
#include "store/texts/text_artifact.h"

namespace quillvox::texts {
namespace {

constexpr std::uint64_t kBlockSize = 16384;
// What is read around an offset to judge it: context before it, and the longest character after it.
constexpr std::uint64_t kContext = 4096, kLongestCharacter = 4;

UGraphemeClusterBreak break_class(UChar32 character) {
  return static_cast<UGraphemeClusterBreak>(
      u_getIntPropertyValue(character, UCHAR_GRAPHEME_CLUSTER_BREAK));
}

bool is_pictograph(UChar32 character) {
  return u_hasBinaryProperty(character, UCHAR_EXTENDED_PICTOGRAPHIC);
}

bool is_control(UGraphemeClusterBreak of) {
  return of == U_GCB_CONTROL || of == U_GCB_CR || of == U_GCB_LF;
}

// Hangul syllables are written as up to three letters.
bool is_within_syllable(UGraphemeClusterBreak before, UGraphemeClusterBreak after) {
  switch (before) {
    case U_GCB_L:
      return after == U_GCB_L || after == U_GCB_V || after == U_GCB_LV || after == U_GCB_LVT;
    case U_GCB_LV:
    case U_GCB_V:
      return after == U_GCB_V || after == U_GCB_T;
    case U_GCB_LVT:
    case U_GCB_T:
      return after == U_GCB_T;
    default:
      return false;
  }
}

}  // namespace

// Steps backwards through a text: first through the window, then through earlier text, which is
// read only when it is asked for.
class PreviousCharacters {
 public:
  using ReadSpan = std::function<TextSpan(std::uint64_t start, std::uint64_t end)>;

  PreviousCharacters(const TextSpan& window, std::uint64_t offset, ReadSpan read_span)
      : text_(window.bytes.data()),
        start_(window.start),
        place_(static_cast<std::int32_t>(offset - window.start)),
        read_span_(std::move(read_span)) {}

  // Nothing at the beginning of the text.
  std::optional<UChar32> next() {
    if (place_ == 0) {
      if (start_ == 0) return {};
      std::uint64_t end = start_;
      std::uint64_t last_character = end - std::min(end, kLongestCharacter);
      earlier_ = read_span_(last_character / kBlockSize * kBlockSize, end);
      base::require(!earlier_.bytes.empty() && earlier_.end() == end, TextArtifactError::Integrity);
      text_ = earlier_.bytes.data();
      start_ = earlier_.start;
      place_ = static_cast<std::int32_t>(earlier_.bytes.size());
    }
    UChar32 character;
    U8_PREV(text_, 0, place_, character);
    return character;
  }

 private:
  const std::uint8_t* text_;
  std::uint64_t start_;  // of `text_` in the whole text
  std::int32_t place_;
  ReadSpan read_span_;
  TextSpan earlier_;
};

std::expected<TextSpan, TextArtifactError> TextArtifact::read_span(std::uint64_t start,
                                                                   std::uint64_t end) {
  return base::answer<TextArtifactError>("Stored text", [&] {
    base::require(start <= end && end <= byte_length(), TextArtifactError::OutOfRange);
    return span(start, end);
  });
}

TextSpan TextArtifact::span(std::uint64_t start, std::uint64_t end) {
  TextSpan result{.start = start};
  result.bytes.reserve(end - start);
  while (start < end) {
    auto block = read_block(static_cast<std::int64_t>(start / kBlockSize));
    std::uint64_t first = start % kBlockSize;
    std::uint64_t last = std::min<std::uint64_t>(block.size(), first + (end - start));
    result.bytes.insert(result.bytes.end(), block.begin() + first, block.begin() + last);
    start += last - first;
  }
  auto whole = std::find_if(result.bytes.begin(), result.bytes.end(),
                            [](std::uint8_t byte) { return !U8_IS_TRAIL(byte); });
  result.start += whole - result.bytes.begin();
  result.bytes.erase(result.bytes.begin(), whole);
  auto length = static_cast<std::int64_t>(result.bytes.size());
  U8_TRUNCATE_IF_INCOMPLETE(result.bytes, 0, length);
  result.bytes.resize(length);
  return result;
}

std::expected<bool, TextArtifactError> TextArtifact::is_grapheme_boundary(std::uint64_t offset,
                                                                          const TextSpan& window) {
  return base::answer<TextArtifactError>("Stored text",
                                         [&] { return is_boundary(offset, window); });
}

bool TextArtifact::is_boundary(std::uint64_t offset, const TextSpan& window) {
  base::require(offset >= window.start && offset <= window.end(), TextArtifactError::OutOfRange);
  auto place = static_cast<std::int32_t>(offset - window.start);
  auto size = static_cast<std::int32_t>(window.bytes.size());
  base::require(place == size || !U8_IS_TRAIL(window.bytes[place]), TextArtifactError::OutOfRange);
  if (offset == 0 || offset == byte_length()) return true;
  base::require(place > 0 && place < size, TextArtifactError::Integrity);

  UChar32 next;
  U8_NEXT(window.bytes.data(), place, size, next);
  PreviousCharacters characters(
      window, offset, [this](std::uint64_t start, std::uint64_t end) { return span(start, end); });
  UChar32 previous = *characters.next();
  auto before = break_class(previous), after = break_class(next);

  if (before == U_GCB_CR && after == U_GCB_LF) return false;
  if (is_control(before) || is_control(after)) return true;
  if (is_within_syllable(before, after)) return false;
  if (after == U_GCB_EXTEND || after == U_GCB_ZWJ || after == U_GCB_SPACING_MARK) return false;
  if (before == U_GCB_PREPEND) return false;
  if (before == U_GCB_ZWJ && is_pictograph(next)) {
    // Joined pictographs are one, whatever modifies the first.
    std::optional<UChar32> joined;
    do {
      joined = characters.next();
    } while (joined && break_class(*joined) == U_GCB_EXTEND);
    return !joined || !is_pictograph(*joined);
  }
  if (before == U_GCB_REGIONAL_INDICATOR && after == U_GCB_REGIONAL_INDICATOR) {
    // Two of them are a flag; the pairs count from the first of the row.
    bool boundary = false;
    if (last_flag_ && last_flag_->offset == offset) {
      boundary = last_flag_->boundary;
    } else if (last_flag_ && last_flag_->offset + 4 == offset) {
      boundary = !last_flag_->boundary;
    } else {
      while (auto earlier = characters.next()) {
        if (break_class(*earlier) != U_GCB_REGIONAL_INDICATOR) break;
        boundary = !boundary;
      }
    }
    last_flag_ = {offset, boundary};
    return boundary;
  }
  return true;
}

std::expected<void, TextArtifactError> TextArtifact::check_range(std::uint64_t start,
                                                                 std::uint64_t end) {
  return base::answer<TextArtifactError>("Stored text", [&] {
    base::require(start <= end && end <= byte_length(), TextArtifactError::OutOfRange);
    for (std::uint64_t offset : {start, end}) {
      auto window = span(offset - std::min(offset, kContext),
                         offset + std::min(byte_length() - offset, kLongestCharacter));
      base::require(is_boundary(offset, window), TextArtifactError::OutOfRange);
    }
  });
}

}  // namespace quillvox::texts
