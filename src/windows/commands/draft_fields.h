// The text fields of the main window's own pages that a dictation may be meant for. No other
// program pastes there: the page asks for the text and inserts it where the caret is.
#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "store/recordings/dictation_id.h"

namespace quillvox::commands {

// Any thread may call it.
class DraftFields {
 public:
  // `inserted` is told of each text that stands in its field.
  DraftFields(std::function<bool()> main_in_front,
              std::function<void(const recordings::DictationId&)> inserted)
      : main_in_front_(std::move(main_in_front)), inserted_(std::move(inserted)) {}

  // The page names a field anew each time that it gets the focus.
  void focus(const base::Uuid& field);
  void blur(const base::Uuid& field);  // nothing happens if another one has the focus by now
  // A dictation began for this field.
  void expect(const base::Uuid& field, const recordings::DictationId& dictation);

  // The dictation that this result came of, if its text may go into this field now.
  std::optional<recordings::DictationId> target(const base::Uuid& field,
                                                const base::Uuid& result_id) const;
  // The text stands in its field. False: it wasn't meant for one, or it stood there before.
  bool take(const recordings::DictationId& dictation);

 private:
  struct Target {
    base::Uuid field;
    recordings::DictationId dictation;
  };

  const std::function<bool()> main_in_front_;
  const std::function<void(const recordings::DictationId&)> inserted_;
  mutable std::mutex mutex_;
  std::optional<base::Uuid> focused_;
  std::optional<Target> target_;
};

}  // namespace quillvox::commands
