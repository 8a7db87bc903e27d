/*
 * Runs a thread that asks the owner for a report, passes it to the audience and interrupts a
 * dictation whose stream failed or whose microphone permission was withdrawn. While a dictation is
 * under way and not yet stopping it turns about every 40 ms; otherwise it waits for the revision
 * in the report to change.
 */
#include "dictation/recording/dictation_reporter.h"

#include <chrono>

#include "base/log.h"
#include "base/thread.h"
#include "system/microphone/microphone_access.h"

namespace quillvox::recording {
namespace {

using namespace std::chrono_literals;

constexpr auto kTick = 40ms;
constexpr auto kPermissionCheck = 500ms;

}  // namespace

DictationReporter::DictationReporter(RecordingOwner& owner, state::NoticeStore& notices,
                                     Audience audience)
    : owner_(owner), notices_(notices), audience_(std::move(audience)) {
  thread_ = base::start_thread("capture-state", [this](std::stop_token stop) { run(stop); });
}

void DictationReporter::run(std::stop_token stop) {
  auto next_tick = std::chrono::steady_clock::now();
  auto next_check = next_tick;
  while (!stop.stop_requested()) {
    const DictationReport report = owner_.drive_status();
    tell(report);

    const auto now = std::chrono::steady_clock::now();
    if (now >= next_check) {
      next_check = now + kPermissionCheck;
      // A stream that is open goes on after the user has forbidden the microphone.
      if (report.signal && !microphone::microphone_allowed()) {
        interrupt(report.signal->token, state::NoticeCode::MicPermissionDenied);
      }
    }
    if (report.failed) interrupt(*report.failed, state::NoticeCode::RecordingFailed);

    const auto phase = report.view.phase;
    // The comparison relies on the order of the phases: Stopping and whatever follows it need no
    // ticks.
    if (phase == state::DictationPhase::Idle || phase >= state::DictationPhase::Stopping) {
      owner_.await_change(report.view.revision.value, stop);
    } else {
      // Keeps a steady pace without catching up in a burst. With the last tick at 40 ms and now at
      // 100, the next is max(80, 100) = 100, so it goes on at once.
      next_tick = std::max(next_tick + kTick, now);
      std::this_thread::sleep_until(next_tick);
    }
  }
}

void DictationReporter::tell(const DictationReport& report) {
  if (told_ != report.view.revision.value) {
    told_ = report.view.revision.value;
    audience_.state(report.view);
  }
  if (report.signal) audience_.signal(*report.signal);
}

void DictationReporter::interrupt(const DictationId& dictation, state::NoticeCode notice) {
  // If the owner declines, no notice is raised and finish() isn't called.
  if (!owner_.interrupt(dictation)) return;
  base::log_diagnostic(base::LogLevel::Warn, "Capture interruption requested: notice=" +
                                                 std::string(records::name_of(notice)));
  notices_.raise(notice, state::NoticeSource::Dictation, {}, dictation);
  owner_.finish(dictation);
}

}  // namespace quillvox::recording
