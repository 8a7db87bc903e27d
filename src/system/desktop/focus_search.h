// Which of a program's elements has the focus, and whether it takes text. For this folder alone:
// others ask accessibility.h.
#pragma once

#include "system/desktop/accessibility_bus.h"

namespace quillvox::desktop {

Focus find_focus(const Bus& bus, pid_t process);

// What an element with the focus is, by its role and its states.
FocusKind classify(const Bus& bus, const AccessibleElement& element, std::uint64_t states);

}  // namespace quillvox::desktop
