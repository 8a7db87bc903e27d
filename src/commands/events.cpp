/*
 * Sends each event to the main window, to the indicator or to both, as the two lists of names
 * decide; a name in neither list goes to the main window alone. A settings update is first split
 * into one event for each changed setting.
 */
#include "commands/events.h"

#include <algorithm>

#include "base/product.h"

namespace quillvox::commands {
namespace {

// The rest goes to the main window alone.
constexpr std::string_view kOnIndicatorToo[] = {"product-state", "capture-state", "notices-changed",
                                                "theme-changed", "settings-changed"};
constexpr std::string_view kOnIndicatorAlone[] = {"capture-signal"};

}  // namespace

void Events::emit(std::string_view event, const std::string& payload) const {
  const bool indicator_alone =
      std::ranges::find(kOnIndicatorAlone, event) != std::ranges::end(kOnIndicatorAlone);
  const bool both = std::ranges::find(kOnIndicatorToo, event) != std::ranges::end(kOnIndicatorToo);
  if (indicator_alone || both) send_(base::kIndicatorWindow, event, payload);
  if (!indicator_alone) send_(base::kMainWindow, event, payload);
}

void Events::emit(const settings::SettingsUpdate& update) const {
  for (const auto& change : settings::changes_between(*update.before, *update.now)) {
    // A new theme goes out twice: first as the bare value under its own name, then as a change
    // like any other.
    if (change.setting == "theme") emit("theme-changed", records::to_json(change.value));
    emit(change);
  }
}

}  // namespace quillvox::commands
