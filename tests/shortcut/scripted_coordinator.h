// A coordinator that only keeps count of what it is asked.
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "base/watch.h"
#include "dictation/job/dictation_control.h"
#include "keys/target_window.h"

namespace quillvox::test {

using job::DictationId;
using job::DictationStyle;
using job::Refused;

// Holds at most one live dictation and adds a word for each request it carries out to one string,
// which expect() compares and clears. The mutex lets requests come from other threads than the
// test's.
class ScriptedCoordinator final : public job::DictationControl {
 public:
  // Waits until that is all that has happened since the last call.
  void expect(const std::string& wanted) {
    EXPECT_TRUE(within(std::chrono::seconds(20), [&] { return happened() == wanted; }))
        << wanted << " is wanted, but there was: " << happened();
    // happened() locks the same mutex, which one thread can't lock twice, so this lock comes only
    // after it.
    std::lock_guard lock(mutex_);
    happened_.clear();
  }

  std::expected<DictationId, Refused> start(const job::StartRequest& request) override {
    std::lock_guard lock(mutex_);
    if (live_) return std::unexpected(Refused::CoordinationRequired);
    // The press is asked only when no dictation is live, and a refusal leaves last_start and the
    // noted words as they were.
    if (request.press && !request.press->admit()) return std::unexpected(Refused::Superseded);
    last_start = request;
    note(request.style == DictationStyle::Hold ? "hold" : "hands-free");
    live_ = DictationId{base::Uuid::random(), ++generation_};
    end_was_seen = false;
    return *live_;
  }
  bool request_original(const DictationId&) override { return false; }
  bool finish(const DictationId& dictation) override {
    std::lock_guard lock(mutex_);
    // An id that is no longer live is refused, so finishing a dictation twice notes one "end".
    if (live_ != dictation) return false;
    if (last_start.press) last_start.press->mark_stopping();
    note("end");
    live_.reset();
    return true;
  }
  std::optional<DictationId> cancel_latest() override {
    std::lock_guard lock(mutex_);
    // Only names the live dictation; retire_job() is what ends it.
    return live_;
  }
  std::expected<state::DictationOutcome, Refused> retire_job(
      const DictationId& dictation) override {
    std::lock_guard lock(mutex_);
    if (live_ != dictation) return std::unexpected(Refused::Superseded);
    // Refused attempts count too: with refusals at 3, four attempts lead to one "retire".
    attempts.push_back(std::chrono::steady_clock::now());
    if (refusals > 0) {
      --refusals;
      return std::unexpected(Refused::Storage);
    }
    note("retire");
    live_.reset();
    return state::DictationOutcome{};
  }
  bool drop_if_silent(const DictationId& dictation) override {
    std::lock_guard lock(mutex_);
    // Only answers; the dictation stays live and nothing is noted.
    return live_ == dictation && !speaks;
  }
  std::optional<DictationId> latest_live() const override {
    std::lock_guard lock(mutex_);
    end_was_seen = !live_;
    return live_;
  }
  bool absorb_cancel_press() override {
    std::lock_guard lock(mutex_);
    if (notice) note("dismiss");
    // The exchange takes the notice down, so one notice absorbs one press.
    return notice.exchange(false);
  }

  // Read them after expect().
  job::StartRequest last_start;
  std::vector<std::chrono::steady_clock::time_point> attempts;  // to retire a job
  std::atomic<int> refusals = 0;                                // of the next attempts
  std::atomic<bool> notice = false;
  std::atomic<bool> speaks = false;
  mutable std::atomic<bool> end_was_seen = false;  // somebody asked since the last dictation's end

 private:
  std::string happened() const {
    std::lock_guard lock(mutex_);
    return happened_;
  }
  // The caller holds mutex_.
  void note(const std::string& what) { happened_ += (happened_.empty() ? "" : " ") + what; }

  mutable std::mutex mutex_;
  std::string happened_;
  std::optional<DictationId> live_;
  std::uint64_t generation_ = 0;
};

}  // namespace quillvox::test
