// The token that long or blocking work carries, so that it can stop early.
#pragma once

#include <chrono>
#include <expected>
#include <memory>
#include <optional>
#include <stop_token>

#include "base/time.h"

namespace quillvox::base {

enum class BudgetStatus : std::uint8_t { Stop = 0, Expired = 2, Continue = 255 };

// Work asks its budget between steps whether to go on, and in wait loops how long the next wait may
// last. It ends when it is stopped, when its parent is stopped, or when its deadline passes. Copies
// are the same budget; any thread may use them. The clock must outlive it.
class OperationBudget {
 public:
  OperationBudget();  // no deadline
  explicit OperationBudget(MonotonicTime deadline, const Clock& clock = Clock::system());
  static OperationBudget lasting(std::chrono::nanoseconds time,
                                 const Clock& clock = Clock::system());

  // Stops with this one and never outlasts it; stopping the child leaves the parent as it is.
  OperationBudget child(std::optional<MonotonicTime> deadline = {}) const;

  void stop() const noexcept;
  BudgetStatus status() const;
  bool may_continue() const { return status() == BudgetStatus::Continue; }

  // At most 100 ms, so that a waiting loop looks at its budget again; the last wait ends on the
  // deadline.
  std::expected<std::chrono::nanoseconds, BudgetStatus> next_wait() const;

  // For condition variables and callbacks that must react to stop() at once. It knows nothing of
  // the deadline.
  std::stop_token stop_token() const;
  std::optional<MonotonicTime> deadline() const;

  // Sleeps in real time; false when the budget ended first.
  bool sleep_for(std::chrono::nanoseconds time) const;

 private:
  struct State;
  explicit OperationBudget(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

}  // namespace quillvox::base
