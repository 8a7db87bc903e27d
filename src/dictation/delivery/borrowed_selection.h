// The clipboard, or what the user has marked, while a dictated text stands there in place of what
// the user had copied. One thread at a time may use it.
#pragma once

#include "system/desktop/clipboard.h"

namespace quillvox::delivery {

class BorrowedSelection {
 public:
  // It must outlive this.
  explicit BorrowedSelection(desktop::Clipboard& selection) : selection_(selection) {}

  // What is the user's: where an earlier text still stands, that is what the text has replaced.
  // `early` may have been saved some time ago, and is used if nobody has copied since.
  std::expected<desktop::ClipboardSnapshot, desktop::ClipboardError> save(
      std::optional<desktop::ClipboardSnapshot> early = {});

  // Offers the text to all programs, unless somebody has copied since the user's content was saved.
  // Nothing: it can't be saved, and is lost.
  bool offer(std::shared_ptr<const desktop::ClipboardContent> text,
             const std::optional<desktop::ClipboardSnapshot>& users);

  bool holds_text();  // nobody has copied since the text was offered

  // When the program last took the text.
  std::optional<base::MonotonicTime> last_taken(const desktop::WindowOwner& program);

  // Returns true when somebody copied after the text was offered, false when asked to stop before.
  bool wait_until_replaced(const std::stop_token& stop);

  enum class Return : std::uint8_t {
    Done,
    Replaced,  // somebody copied meanwhile, and keeps that
    Failed,
    Nothing,  // the user's content could not be saved
  };
  // `target` is the program that the text was for.
  Return give_back(const desktop::WindowOwner& target);
  void keep_text();  // it is the user's own now

 private:
  bool was_taken_over(const desktop::WindowOwner& target);

  desktop::Clipboard& selection_;
  std::optional<desktop::ClipboardStamp> offered_;
  std::shared_ptr<const desktop::ClipboardContent> text_, users_;
};

}  // namespace quillvox::delivery
