/*
 * Pairs a field with the dictation begun for it: expect sets the pair, target hands it out while
 * the field has the focus and the main window is in front, and take uses it up.
 */
#include "windows/commands/draft_fields.h"

namespace quillvox::commands {

void DraftFields::focus(const base::Uuid& field) {
  std::lock_guard lock(mutex_);
  focused_ = field;
}

void DraftFields::blur(const base::Uuid& field) {
  std::lock_guard lock(mutex_);
  if (focused_ != field) return;
  focused_.reset();
  // Losing the focus also drops the dictation expected for this field.
  if (target_ && target_->field == field) target_.reset();
}

void DraftFields::expect(const base::Uuid& field, const recordings::DictationId& dictation) {
  std::lock_guard lock(mutex_);
  target_ = {field, dictation};
}

std::optional<recordings::DictationId> DraftFields::target(const base::Uuid& field,
                                                           const base::Uuid& result_id) const {
  if (!main_in_front_()) return {};
  std::lock_guard lock(mutex_);
  const bool is_meant =
      target_ && focused_ == field && target_->field == field && target_->dictation.id == result_id;
  return is_meant ? std::optional(target_->dictation) : std::nullopt;
}

bool DraftFields::take(const recordings::DictationId& dictation) {
  {
    // The lock ends before inserted_ is called, so that function may call this object again
    // without a deadlock.
    std::lock_guard lock(mutex_);
    if (!target_ || target_->dictation != dictation) return false;
    target_.reset();
  }
  inserted_(dictation);
  return true;
}

}  // namespace quillvox::commands
