// Clipboard content as bytes, as backups keep it and a keeper receives it; see clipboard_backup.h.
#pragma once

#include <optional>

#include "base/bytes.h"
#include "system/desktop/clipboard.h"

namespace quillvox::delivery {

inline constexpr std::size_t kMostItems = 32;
inline constexpr std::size_t kMostItemBytes = 16 * 1024 * 1024;
// Some programs put the path of the document into the name of a form.
inline constexpr std::size_t kLongestName = 65'535;
inline constexpr std::size_t kMostBytes = kMostItemBytes + kMostItems * 2 * (kLongestName + 8);

// Appends the number of items and the items. Nothing is appended, and false answered, when they are
// more than fit.
bool append_items(base::SecretBytes& to, const desktop::ClipboardContent& content);

// Reads what append_items wrote. The bytes must end with it.
std::optional<desktop::ClipboardContent> read_items(base::ByteView bytes);

}  // namespace quillvox::delivery
