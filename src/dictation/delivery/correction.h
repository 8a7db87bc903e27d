// Sees what the user corrects in a text after it was pasted, so that words can be learned from it.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "base/budget.h"
#include "base/bytes.h"
#include "system/desktop/accessibility.h"

namespace quillvox::delivery {

struct PastedText {
  desktop::AccessibleElement field;
  int start = 0;  // where it begins in the field
  base::SecretBytes text;
};

// Waits until the user has changed the text and left it alone for a moment, and answers how it
// reads then. Nothing when the budget, which has a deadline, ends or `goes_on` says no, when the
// text isn't found, or when anything around it changes.
std::optional<base::SecretBytes> await_correction(desktop::Accessibility& fields,
                                                  const PastedText& pasted,
                                                  const base::OperationBudget& budget,
                                                  const std::function<bool()>& goes_on);

}  // namespace quillvox::delivery
