/*
 * Puts a dictated text into the clipboard and later brings back what stood there, with every
 * replacement tied to a stamp. offer() succeeds only if the stamp from save() is still current,
 * and the new stamp it gets in return lets the later calls tell whether the text still stands. The
 * order is save(), offer(), then give_back() or keep_text(); without an offered stamp, give_back()
 * answers Nothing.
 */
#include "dictation/delivery/borrowed_selection.h"

#include <algorithm>

namespace quillvox::delivery {

using desktop::ClipboardContent;
using desktop::WindowOwner;

namespace {

constexpr std::string_view kText = "UTF8_STRING";
// A program that copies by itself what it was given does so at once. Later it was the user.
constexpr std::chrono::milliseconds kOwnDoing{200};

}  // namespace

std::expected<desktop::ClipboardSnapshot, desktop::ClipboardError> BorrowedSelection::save(
    std::optional<desktop::ClipboardSnapshot> early) {
  std::expected<desktop::ClipboardSnapshot, desktop::ClipboardError> saved;
  if (early && selection_.stamp() == early->stamp) {
    saved = std::move(*early);
  } else {
    saved = selection_.save();
  }
  // While an earlier text still stands, the snapshot holds that text. Swapping in users_ keeps a
  // second dictation from taking the first for the user's content; the stamp stays, as offer()
  // compares it.
  if (saved && saved->stamp == offered_ && users_) saved->content = users_;
  return saved;
}

bool BorrowedSelection::offer(std::shared_ptr<const ClipboardContent> text,
                              const std::optional<desktop::ClipboardSnapshot>& users) {
  const auto before = users ? std::optional(users->stamp) : selection_.stamp();
  const auto offered = before ? selection_.replace(*before, text) : std::nullopt;
  if (!offered) return false;
  offered_ = offered;
  text_ = std::move(text);
  users_ = users ? users->content : nullptr;
  return true;
}

bool BorrowedSelection::holds_text() {
  return offered_ && selection_.stamp() == offered_;
}

std::optional<base::MonotonicTime> BorrowedSelection::last_taken(const WindowOwner& program) {
  if (!offered_) return {};
  return selection_.last_taken(*offered_, program);
}

bool BorrowedSelection::wait_until_replaced(const std::stop_token& stop) {
  return offered_ && selection_.wait_until_changed(*offered_, stop);
}

BorrowedSelection::Return BorrowedSelection::give_back(const WindowOwner& target) {
  if (!offered_ || !users_) return Return::Nothing;
  auto now = selection_.stamp();
  // Without an owner the clipboard is empty: whoever took the text over has ended since.
  const bool ours = now && (now == offered_ || now->owner == 0 || was_taken_over(target));
  if (now && !ours) return Return::Replaced;
  if (now && selection_.replace(*now, users_)) return Return::Done;
  // A different stamp now means that somebody copied between the check and replace(); the same one
  // means that replacing itself failed.
  return now && selection_.stamp() != now ? Return::Replaced : Return::Failed;
}

void BorrowedSelection::keep_text() {
  offered_.reset();
}

// Some editors copy what was pasted into them, and some clipboard managers what anybody copied.
bool BorrowedSelection::was_taken_over(const WindowOwner& target) {
  const auto owner = selection_.owner();
  if (!desktop::same_program(owner, target) &&
      !desktop::same_program(owner, selection_.manager())) {
    return false;
  }
  const auto taken = last_taken(owner);
  // Taken at 1000 ms, a change at 1150 may be the program's own doing, one at 1250 counts as the
  // user's. Timing isn't enough, so the bytes are compared too.
  if (!taken || selection_.last_change() > *taken + kOwnDoing) return false;
  const auto copied = selection_.read(kText);
  const auto text = std::ranges::find(*text_, kText, &desktop::ClipboardItem::target);
  return copied && text != text_->end() && copied->bytes == text->bytes;
}

}  // namespace quillvox::delivery
