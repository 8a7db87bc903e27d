// The forms by which the dictionary compares texts.
#pragma once

#include <string>
#include <string_view>

namespace quillvox::dictionary {

// Unicode's composed form: what looks the same has the same bytes.
std::string to_nfc(std::string_view text);

}  // namespace quillvox::dictionary
