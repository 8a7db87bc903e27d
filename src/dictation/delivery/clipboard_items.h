// Clipboard content as bytes, as backups keep it and a keeper receives it; see clipboard_backup.h.
#pragma once

#include <optional>

#include "base/bytes.h"
#include "system/desktop/clipboard.h"

namespace quillvox::delivery {

// Some programs put the path of the document into the name of a form.
inline constexpr std::size_t kLongestName = 65'535;
// The longest that so many items can become, with so many bytes in all.
constexpr std::size_t longest_form(std::size_t items, std::size_t bytes) {
  return 1 + bytes + items * 2 * (kLongestName + 8);
}

// Appends the number of items and the items. Nothing is appended, and false answered, when they are
// more than this, or can't be written so.
bool append_items(base::SecretBytes& to, const desktop::ClipboardContent& content,
                  std::size_t most_items, std::size_t most_bytes);

// Reads what append_items wrote. The bytes must end with it.
std::optional<desktop::ClipboardContent> read_items(base::ByteView bytes);

}  // namespace quillvox::delivery
