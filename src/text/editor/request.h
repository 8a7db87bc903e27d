// How a part of a dictation is shown to the language model.
#pragma once

#include <cstdint>
#include <string>

#include "store/settings/product_settings.h"
#include "text/editor/segments.h"

namespace quillvox::editor {

// As JSON with sorted keys. The answer counts the boundaries of the "units".
std::string build_segment_request(const Segment& segment, std::uint64_t number,
                                  settings::ProductTextStyle style);

// For a text that the user has selected, and what they have said of it.
std::string build_selection_request(const Segment& segment, std::uint64_t number,
                                    std::string_view said);

}  // namespace quillvox::editor
