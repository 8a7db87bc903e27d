/*
 * Keeps the active notices in one list, newest first, and passes the whole list on after a change.
 * Raising a notice removes the one its source had and puts the new one in front; clearing reports
 * only if something was removed. List, generations and the callback share one lock, so the reports
 * arrive in the order of the changes.
 */
#include "dictation/state/notice_store.h"

#include "base/log.h"

namespace quillvox::state {
NoticeLevel level_of(NoticeCode code) {
  using enum NoticeCode;
  const bool result_comes = code == PostProcessFailed || code == FilePostProcessFailed ||
                            code == OwnModelFailed || code == UpdateFailed;
  return result_comes ? NoticeLevel::Warning : NoticeLevel::Error;
}

NoticeStore::NoticeStore(std::function<void(const NoticesChanged&)> changed)
    : changed_(std::move(changed)) {}

void NoticeStore::raise(NoticeCode code, NoticeSource source, std::optional<std::string> detail,
                        std::optional<recordings::DictationId> token,
                        std::optional<SavedAudio> saved_audio) {
  // Comes before the check for age, so an ignored notice is logged too. The detail isn't.
  log_diagnostic(base::LogLevel::Warn, "notice code=" + std::string(records::name_of(code)));
  std::lock_guard lock(mutex_);
  if (token) {
    auto& newest = generations_[source];
    // Equal generations pass: after 7, a notice of 6 is dropped, while 7 or 8 replaces the old
    // one. Clearing doesn't reset this mark, so a late 6 stays out even when the list is empty.
    if (token->generation < newest) return;
    newest = token->generation;
  }
  std::erase_if(notices_, [&](const Notice& notice) { return notice.source == source; });
  notices_.insert(notices_.begin(), Notice{code, level_of(code), source, std::move(detail),
                                           std::move(token), saved_audio});
  if (changed_) changed_({notices_, notices_.front()});
}

void NoticeStore::clear(NoticeSource source, std::optional<NoticeCode> code) {
  std::lock_guard lock(mutex_);
  auto removed = std::erase_if(notices_, [&](const Notice& notice) {
    return notice.source == source && (!code || notice.code == *code);
  });
  if (removed && changed_) changed_({notices_, std::nullopt});
}

std::vector<Notice> NoticeStore::active() const {
  std::lock_guard lock(mutex_);
  return notices_;
}

}  // namespace quillvox::state
