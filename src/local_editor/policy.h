// How far anything but the rules of the clean-up may change a dictated text.
#pragma once

#include "cleanup/cleanup.h"

namespace quillvox::local_editor {

// The text names two days to choose from, or forbids something: "в среду или пятницу", "открывать
// нельзя закрывать". A misplaced comma would turn its meaning around, so that no one may edit it.
bool has_protected_wording(const cleanup::Piece& piece);

}  // namespace quillvox::local_editor
