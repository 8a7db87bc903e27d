/*
 * Tells work whether it may go on, from a stop source and an optional deadline that copies of a
 * budget share. A child registers a callback with its parent's stop source, so a stop runs
 * downwards and never up. The deadline wakes nobody: it is noticed when status, next_wait or
 * sleep_for reads the clock.
 */
#include "base/budget.h"

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>

namespace quillvox::base {

struct OperationBudget::State {
  const Clock& clock;
  std::optional<MonotonicTime> deadline;
  std::stop_source source;
  // Stops this budget with its parent. Last member: it must go before what it uses.
  std::optional<std::stop_callback<std::function<void()>>> with_parent;
};

OperationBudget::OperationBudget() : state_(new State{Clock::system(), {}, {}, {}}) {}

OperationBudget::OperationBudget(MonotonicTime deadline, const Clock& clock)
    : state_(new State{clock, deadline, {}, {}}) {}

OperationBudget OperationBudget::lasting(std::chrono::nanoseconds time, const Clock& clock) {
  return OperationBudget(clock.monotonic() + time, clock);
}

OperationBudget OperationBudget::child(std::optional<MonotonicTime> deadline) const {
  auto earliest = state_->deadline;
  // The earlier deadline wins: a parent with 10 s left makes a child that asks for 15 s end after
  // 10.
  if (deadline) earliest = earliest ? std::min(*earliest, *deadline) : *deadline;
  std::shared_ptr<State> child(new State{state_->clock, earliest, {}, {}});
  // The callback holds the child's stop source, not its state, so it doesn't keep the child alive.
  // If the parent has stopped already, it runs right here and the child begins stopped.
  child->with_parent.emplace(state_->source.get_token(),
                             [source = child->source]() mutable { source.request_stop(); });
  return OperationBudget(std::move(child));
}

void OperationBudget::stop() const noexcept {
  state_->source.request_stop();
}

BudgetStatus OperationBudget::status() const {
  if (state_->source.stop_requested()) return BudgetStatus::Stop;
  if (state_->deadline && state_->clock.monotonic() >= *state_->deadline) {
    return BudgetStatus::Expired;
  }
  return BudgetStatus::Continue;
}

std::expected<std::chrono::nanoseconds, BudgetStatus> OperationBudget::next_wait() const {
  constexpr std::chrono::nanoseconds kLongest = std::chrono::milliseconds(100);
  if (state_->source.stop_requested()) return std::unexpected(BudgetStatus::Stop);
  if (!state_->deadline) return kLongest;
  std::chrono::nanoseconds left = *state_->deadline - state_->clock.monotonic();
  if (left <= std::chrono::nanoseconds(0)) return std::unexpected(BudgetStatus::Expired);
  // With 250 ms left, the waits are 100, 100 and 50 ms.
  return std::min(left, kLongest);
}

std::stop_token OperationBudget::stop_token() const {
  return state_->source.get_token();
}

std::optional<MonotonicTime> OperationBudget::deadline() const {
  return state_->deadline;
}

bool OperationBudget::sleep_for(std::chrono::nanoseconds time) const {
  if (const auto& deadline = state_->deadline) {
    // Negative once the deadline has passed; the wait below then returns at once.
    time = std::min<std::chrono::nanoseconds>(time, *deadline - state_->clock.monotonic());
  }
  std::mutex mutex;
  std::condition_variable_any woken;
  std::unique_lock lock(mutex);
  // The predicate stays false, so a spurious wake-up sleeps on.
  woken.wait_for(lock, stop_token(), time, [] { return false; });
  return may_continue();
}

}  // namespace quillvox::base
