// The problems that the user is told about right now.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "dictation/state/notices.h"

namespace quillvox::state {

NoticeLevel level_of(NoticeCode code);

// The problems that the user is told about right now: one for each source, newest first. Any thread
// may call it.
class NoticeStore {
 public:
  // `changed` is told of every change, in order, while the store is locked: it must only pass the
  // event on.
  explicit NoticeStore(std::function<void(const NoticesChanged&)> changed);

  // Replaces the source's notice. One of an older dictation than the last is ignored.
  void raise(NoticeCode code, NoticeSource source, std::optional<std::string> detail = {},
             std::optional<recordings::DictationId> token = {},
             std::optional<SavedAudio> saved_audio = {});
  // Only the one with this code, if a code is given: a newer one of the same source stays.
  void clear(NoticeSource source, std::optional<NoticeCode> code = {});
  std::vector<Notice> active() const;

 private:
  const std::function<void(const NoticesChanged&)> changed_;
  mutable std::mutex mutex_;
  std::vector<Notice> notices_;
  std::map<NoticeSource, records::Counter> generations_;  // the newest dictation heard of
};

}  // namespace quillvox::state
