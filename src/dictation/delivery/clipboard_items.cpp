/*
 * Turns clipboard content into one run of bytes and back. append_items() checks all items before
 * it writes the first byte, so a refusal leaves the buffer as it was; read_items() takes the run
 * apart with a Reader, which cuts pieces off the front. Both must keep the same order and widths,
 * or stored backups can't be read any more.
 */
#include "dictation/delivery/clipboard_items.h"

#include <algorithm>

namespace quillvox::delivery {
namespace {

void append(base::SecretBytes& to, base::ByteView bytes) {
  to.insert(to.end(), bytes.begin(), bytes.end());
}

void append_number(base::SecretBytes& to, std::size_t value, int size) {
  // Lowest byte first: 0x0123 in two bytes becomes 23 01. Higher bytes that don't fit are dropped,
  // so callers must bound the value.
  for (int i = 0; i < size; ++i) to.push_back(static_cast<std::uint8_t>(value >> (8 * i)));
}

void append_name(base::SecretBytes& to, std::string_view name) {
  append_number(to, name.size(), 2);
  append(to, base::as_bytes(name));
}

struct Reader {
  base::ByteView left;

  std::optional<base::ByteView> take(std::size_t count) {
    if (count > left.size()) return {};
    auto bytes = left.first(count);
    left = left.subspan(count);
    return bytes;
  }
  // At most 4 bytes, as the result has 32 bits. The bytes 10 27 (hex) give 0x2710.
  std::optional<std::uint32_t> number(std::size_t size) {
    auto bytes = take(size);
    if (!bytes) return {};
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < size; ++i) value |= std::uint32_t{(*bytes)[i]} << (8 * i);
    return value;
  }
  std::optional<std::string> name() {
    auto length = number(2);
    auto bytes = length ? take(*length) : std::nullopt;
    if (!bytes || bytes->empty()) return {};
    return std::string(base::as_text(*bytes));
  }
};

bool is_format(std::uint32_t format) {
  return format == 8 || format == 16 || format == 32;
}

}  // namespace

bool append_items(base::SecretBytes& to, const desktop::ClipboardContent& content,
                  std::size_t most_items, std::size_t most_bytes) {
  std::size_t bytes = 0, names = 0;
  for (auto& item : content) {
    if (item.target.empty() || item.target.size() > kLongestName || item.type.empty() ||
        item.type.size() > kLongestName || !is_format(item.format)) {
      return false;
    }
    bytes += item.bytes.size();
    names += item.target.size() + item.type.size();
  }
  if (content.size() > most_items || bytes > most_bytes) return false;

  // The 9 are two name lengths of 2 bytes, the format and a length of 4. One item with two names
  // of 11 bytes and 5 bytes of content takes 1 + 5 + 22 + 9 = 37.
  to.reserve(to.size() + 1 + bytes + names + content.size() * 9);
  // One byte, so most_items must not exceed 255.
  to.push_back(static_cast<std::uint8_t>(content.size()));
  for (auto& item : content) {
    append_name(to, item.target);
    append_name(to, item.type);
    to.push_back(item.format);
    append_number(to, item.bytes.size(), 4);
    append(to, item.bytes);
  }
  return true;
}

std::optional<desktop::ClipboardContent> read_items(base::ByteView bytes) {
  Reader reader{bytes};
  auto count = reader.number(1);
  if (!count) return {};
  desktop::ClipboardContent content;
  for (std::uint32_t i = 0; i < *count; ++i) {
    auto target = reader.name();
    auto type = reader.name();
    auto format = reader.number(1);
    auto length = reader.number(4);
    auto data = length ? reader.take(*length) : std::nullopt;
    // A failed read leaves the later ones at the wrong place, but nothing is used before this
    // check.
    if (!target || !type || !format || !is_format(*format) || !data ||
        data->size() % (*format / 8) != 0) {
      return {};
    }
    content.push_back({std::move(*target), std::move(*type), static_cast<std::uint8_t>(*format),
                       base::secret_copy(*data)});
  }
  // Bytes left over mean that the count and the items don't agree.
  if (!reader.left.empty()) return {};
  return content;
}

}  // namespace quillvox::delivery
