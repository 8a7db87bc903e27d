// Turns the text that was recognised into the one that is pasted and kept.
#pragma once

#include "base/budget.h"
#include "local_editor/edit.h"
#include "settings/product_settings.h"

namespace quillvox::local_editor {

// Start-up makes one; the settings must outlive it. Any thread may call it.
class Editor {
 public:
  explicit Editor(settings::ProductSettingsOwner& settings) : settings_(settings) {}

  // In the style that the settings ask for. A long text may take longer than a short one, but ends
  // with its budget.
  Edit edit(std::string_view text, const base::OperationBudget& budget);

 private:
  settings::ProductSettingsOwner& settings_;
};

}  // namespace quillvox::local_editor
