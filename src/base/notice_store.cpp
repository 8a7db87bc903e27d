/*
 * Keeps the current notices, newest first and at most one for each source, and reports each change
 * with the whole list. A token's generation keeps late news of an older operation from replacing
 * that of a newer one.
 */
#include "base/notice_store.h"

#include <charconv>

#include "base/log.h"

namespace quillvox::base {
namespace {

std::optional<std::uint64_t> parse_generation(std::string_view text) {
  // from_chars takes no plus sign. The number must fill the rest of the text: "12x", an empty text
  // or an overflow give nothing.
  if (text.starts_with('+')) text.remove_prefix(1);
  std::uint64_t number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

}  // namespace

NoticeLevel level_of(NoticeCode code) {
  bool result_came =
      code == NoticeCode::PostProcessFailed || code == NoticeCode::FilePostProcessFailed;
  return result_came ? NoticeLevel::Warning : NoticeLevel::Error;
}

NoticeToken notice_token(const Uuid& operation_id, std::uint64_t generation) {
  return {operation_id.text(), std::to_string(generation)};
}

NoticeStore::NoticeStore(std::function<void(const NoticesChanged&)> changed)
    : changed_(std::move(changed)) {}

void NoticeStore::raise(NoticeCode code, NoticeSource source, std::optional<std::string> detail,
                        std::optional<NoticeToken> token) {
  log_diagnostic(LogLevel::Warn, "notice code=" + std::string(records::name_of(code)));
  std::lock_guard lock(mutex_);
  if (token) {
    auto generation = parse_generation(token->generation);
    auto& newest = generations_[source];
    // With 5 as the newest, 4 is dropped while 5 and 6 pass. `clear` leaves the generations alone,
    // so older news stays out afterwards too.
    if (!generation || *generation < newest) return;
    newest = *generation;
  }
  std::erase_if(notices_, [&](const Notice& notice) { return notice.source == source; });
  notices_.insert(notices_.begin(),
                  Notice{code, level_of(code), source, std::move(detail), std::move(token)});
  // Called under the lock, so the listener hears of changes in the order in which they were made.
  if (changed_) changed_({notices_, notices_.front()});
}

void NoticeStore::clear(NoticeSource source, std::optional<NoticeCode> code) {
  std::lock_guard lock(mutex_);
  auto removed = std::erase_if(notices_, [&](const Notice& notice) {
    return notice.source == source && (!code || notice.code == *code);
  });
  // Silent when nothing matched. The empty second value says that no notice was added.
  if (removed && changed_) changed_({notices_, std::nullopt});
}

std::vector<Notice> NoticeStore::active() const {
  std::lock_guard lock(mutex_);
  return notices_;
}

}  // namespace quillvox::base
