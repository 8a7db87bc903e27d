// How reports on the program name what becomes of newer versions of it, and of its speech pack.
#pragma once

#include <string_view>

#include "service/update/update_view.h"
#include "speech/pack/preparation_view.h"

namespace quillvox::program {

// Each is empty where there is nothing to tell.
std::string_view step_of(const pack::PreparationView& view);
std::string_view step_of(const update::UpdateView& view);

// Calls back with each new step of a watch that lives as long as the subscription.
template <class View, class Tell>
[[nodiscard]] base::Subscription follow_steps(base::Watch<View>& watch, Tell tell) {
  return watch.subscribe(
      [tell, last = step_of(watch.value())](const View& view, std::uint64_t) mutable {
        const std::string_view step = step_of(view);
        if (step != std::exchange(last, step) && !step.empty()) tell(step);
      });
}

}  // namespace quillvox::program
