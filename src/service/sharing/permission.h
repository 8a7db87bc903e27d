// Whether something may be shared right now, so that whoever has it needs neither wait nor ask.
#pragma once

#include <mutex>
#include <optional>

#include "base/budget.h"
#include "base/uuid.h"
#include "store/profile/auth_record.h"

namespace quillvox::sharing {

// What a consent covers.
struct Terms {
  profile::Identity who;
  base::Uuid consent;
  std::string policy;  // names the terms that the user saw
  bool operator==(const Terms&) const = default;
};

struct Permission {
  Terms terms;
  // It has held without a break since then: what began before isn't covered.
  base::MonotonicTime since;
  // Stopped with it, and so is whatever is on its way.
  base::OperationBudget holds = {};
};

// Any thread may call it, and none waits.
class Gate {
 public:
  // The consent that there is now, if any.
  void set(const std::optional<Terms>& terms) {
    std::lock_guard lock(mutex_);
    if (terms == terms_) return;
    terms_ = terms;
    renew();
  }
  // Whether the user has it work at the moment.
  void allow(bool allowed) {
    std::lock_guard lock(mutex_);
    if (allowed == allowed_) return;
    allowed_ = allowed;
    renew();
  }
  // The user takes the consent back. Until that is done it stays closed, whoever else finds that
  // the consent still stands.
  void bar(bool barred) {
    std::lock_guard lock(mutex_);
    barred_ = barred;
    renew();
  }
  std::optional<Permission> now() const {
    std::lock_guard lock(mutex_);
    return now_;
  }

 private:
  void renew() {
    if (now_) now_->holds.stop();
    now_.reset();
    if (terms_ && allowed_ && !barred_) {
      now_ = {.terms = *terms_, .since = base::Clock::system().monotonic()};
    }
  }

  mutable std::mutex mutex_;
  std::optional<Terms> terms_;
  bool allowed_ = false, barred_ = false;
  std::optional<Permission> now_;
};

}  // namespace quillvox::sharing
