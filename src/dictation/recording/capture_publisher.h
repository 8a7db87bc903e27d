// Tells the pages how the live dictation goes, and ends one whose microphone gave out.
#pragma once

#include <functional>
#include <optional>
#include <thread>

#include "dictation/recording/capture_control.h"
#include "dictation/state/notice_store.h"

namespace quillvox::recording {

// Made by the shell when the job coordinator stands, and gone before it. It has a thread of its
// own, on which it also calls the audience.
class CapturePublisher {
 public:
  // Neither call may wait.
  struct Audience {
    std::function<void(const state::CaptureView&)> state;  // after every change, and once at first
    std::function<void(const state::CaptureSignal&)>
        signal;  // 25 times a second while somebody records
  };
  CapturePublisher(CaptureOwner& owner, state::NoticeStore& notices, Audience audience);

 private:
  void run(std::stop_token stop);
  void publish(const CaptureReport& report);
  void interrupt(const CaptureToken& token, state::NoticeCode notice);

  CaptureOwner& owner_;
  state::NoticeStore& notices_;
  const Audience audience_;
  std::optional<std::uint64_t> published_;  // the revision
  std::jthread thread_;                     // last member: it ends before what it uses
};

}  // namespace quillvox::recording
