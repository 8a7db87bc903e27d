#pragma once

#include <string_view>

namespace quillvox::desktop {

std::string_view built_pages();  // a GResource bundle; "/index.html" and so on

}  // namespace quillvox::desktop
