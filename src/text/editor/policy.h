// How far anything but the rules of the clean-up may change a dictated text.
#pragma once

#include <string_view>

#include "store/settings/product_settings.h"
#include "text/editor/segments.h"

namespace quillvox::editor {

// The text names two days to choose from, or forbids something: "в среду или пятницу", "открывать
// нельзя закрывать". A misplaced comma would turn its meaning around, so that no one may edit it.
bool has_protected_wording(const Segment& segment);

// Makes the edits that the language model proposes for the segment with this number. It can't
// rewrite what the user said: each edit must have one of few known shapes. False: one of them
// hasn't, or the answer isn't one; then none is made.
bool apply_reply(Segment& segment, std::uint64_t number, settings::ProductTextStyle style,
                 std::string_view reply);

}  // namespace quillvox::editor
