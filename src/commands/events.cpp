#include "commands/events.h"

#include <algorithm>

#include "base/product.h"

namespace quillvox::commands {
namespace {

// The rest goes to the main window alone.
constexpr std::string_view kOnIndicatorToo[] = {"product-state", "capture-state", "notices-changed",
                                                "theme-changed"};
constexpr std::string_view kOnIndicatorAlone[] = {"capture-signal"};

}  // namespace

void Events::emit(std::string_view event, const std::string& payload) const {
  const bool indicator_alone =
      std::ranges::find(kOnIndicatorAlone, event) != std::ranges::end(kOnIndicatorAlone);
  const bool both = std::ranges::find(kOnIndicatorToo, event) != std::ranges::end(kOnIndicatorToo);
  if (indicator_alone || both) send_(base::kIndicatorWindow, event, payload);
  if (!indicator_alone) send_(base::kMainWindow, event, payload);
}

}  // namespace quillvox::commands
