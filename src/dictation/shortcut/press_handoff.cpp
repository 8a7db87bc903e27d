#include "dictation/shortcut/press_handoff.h"

#include <string>

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::shortcut {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

PressHandoff::PressHandoff(DictationControl& control, std::function<void()> key_lost)
    : control_(control), key_lost_(std::move(key_lost)) {
  thread_ = base::start_thread("press-handoff", [this](const std::stop_token& stop) { run(stop); });
}

void PressHandoff::stop() {
  thread_.request_stop();
  messages_.close();
  if (thread_.joinable()) thread_.join();
}

void PressHandoff::run(const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    try {
      if (running_ && is_over(*running_)) running_.reset();
      // A dictation may also end without the key; the next press must then begin a new one.
      const auto message = messages_.receive(running_ ? 50ms : 1h);
      if (message && !stop.stop_requested()) handle(*message);
    } catch (const std::exception& error) {
      base::log_diagnostic(base::LogLevel::Error, std::string("dictation key: ") + error.what());
    }
  }
  if (running_) control_.finish(running_->dictation);
}

void PressHandoff::handle(const PressMessage& message) {
  if (message.kind == PressMessage::Start) {
    start(message.press);
  } else if (message.kind == PressMessage::KeyLost) {
    key_lost_();
  } else if (!running_ || running_->press != message.press ||
             running_->wanted_end == PressMessage::Abort) {
    return;  // it is over, or will be
  } else if (message.kind != PressMessage::AbortIfSilent) {
    running_->wanted_end = message.kind;
  } else if (control_.drop_if_silent(running_->dictation)) {
    running_->wanted_end = PressMessage::Abort;
  }
}

void PressHandoff::start(const std::shared_ptr<StartedPress>& press) {
  const auto dictation = control_.start(press->request);
  if (dictation) {
    running_ = Running{*dictation, press};
    return;
  }
  if (press->request.press) press->request.press->mark_terminal();
  press->over = true;
  base::log_diagnostic(base::LogLevel::Debug,
                       "Physical dictation reservation ended: " +
                           std::string(profile::refusal_code(dictation.error().kind)));
}

bool PressHandoff::is_over(Running& running) {
  if (control_.latest_live() != running.dictation) {
    running.press->over = true;
    return true;
  }
  const auto now = steady_clock::now();
  if (!running.wanted_end || now < running.next_attempt) return false;
  running.next_attempt = now + 250ms;
  if (running.wanted_end == PressMessage::End) {
    control_.finish(running.dictation);
  } else if (auto retired = control_.retire_job(running.dictation); !retired) {
    base::log_diagnostic(base::LogLevel::Debug,
                         "Exact physical termination pending: " +
                             std::string(profile::refusal_code(retired.error().kind)));
    return false;
  }
  running.wanted_end.reset();
  return false;
}

}  // namespace quillvox::shortcut
