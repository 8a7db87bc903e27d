#pragma once

#include <functional>

namespace quillvox::shortcut {

// What the two keys do that belong to the last text. They may take their time.
struct LastText {
  std::function<void()> copy;
  std::function<void()> insert;
};

}  // namespace quillvox::shortcut
