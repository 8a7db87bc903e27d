// Tells the pages how the live dictation goes, and ends one whose microphone gave out.
#pragma once

#include <functional>
#include <optional>
#include <thread>

#include "dictation/recording/recording_session.h"
#include "dictation/state/notice_store.h"

namespace quillvox::recording {

// Made at the start when the job coordinator stands, and gone before it. It has a thread of its
// own, on which it also calls the audience.
class DictationReporter {
 public:
  // Neither call may wait.
  struct Audience {
    std::function<void(const state::DictationView&)>
        state;  // after every change, and once at first
    std::function<void(const state::DictationSignal&)>
        signal;  // 25 times a second while somebody records
  };
  DictationReporter(RecordingOwner& owner, state::NoticeStore& notices, Audience audience);

 private:
  void run(std::stop_token stop);
  void tell(const DictationReport& report);
  void interrupt(const DictationId& dictation, state::NoticeCode notice);

  RecordingOwner& owner_;
  state::NoticeStore& notices_;
  const Audience audience_;
  std::optional<std::uint64_t> told_;  // the revision
  std::jthread thread_;                // last member: it ends before what it uses
};

}  // namespace quillvox::recording
