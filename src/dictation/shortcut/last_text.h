// What the two keys do that belong to the last text. They may take their time.
#pragma once

#include <functional>

namespace quillvox::shortcut {

struct LastText {
  std::function<void()> copy;
  std::function<void()> insert;
};

}  // namespace quillvox::shortcut
