// Cleans a text around what must stay as it is: code, paths, quotations.
#pragma once

#include <optional>
#include <string>

#include "text/cleanup/cleanup.h"

namespace quillvox::cleanup {

// Nothing if the spans don't fit the text, or if a rule would have moved or dropped one of them.
std::optional<std::string> clean_around_protected_spans(const Piece& piece, Level level,
                                                        const Observer& observer = {});

}  // namespace quillvox::cleanup
