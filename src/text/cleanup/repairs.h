// "Meet at five, no, at six": a correction that was spoken takes the place of what it corrects.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "text/cleanup/cleanup.h"

namespace quillvox::cleanup {

// For one sentence with one correction. Nothing where it isn't sure what is corrected. The light
// level knows fewer words that announce a correction, and fewer things that can be corrected.
std::optional<std::string> apply_self_repair(std::string_view text, Level level);

}  // namespace quillvox::cleanup
