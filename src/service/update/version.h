// "0.12.16", which compares as its three numbers do.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quillvox::update {

using Version = std::array<std::uint32_t, 3>;

// Nothing for any other form, such as "0.12", "0.012.16" or "+0.12.16".
std::optional<Version> parse_version(std::string_view text);
std::string to_text(const Version& version);

}  // namespace quillvox::update
