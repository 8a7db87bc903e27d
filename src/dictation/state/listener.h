// Who wants to know what becomes of dictations. The road of a dictation tells everybody who has
// joined, and knows nothing else of them.
#pragma once

#include <mutex>
#include <set>
#include <shared_mutex>

#include "base/watch.h"
#include "dictation/delivery/guarded_paste.h"
#include "dictation/state/dictation_view.h"
#include "dictation/state/finished.h"
#include "dictation/state/notices.h"

namespace quillvox::state {

// Called on the dictation's own threads, which wait for it: be quick. Two dictations may call at a
// time. Whoever wants to hear of something overrides that.
class Listener {
 public:
  virtual ~Listener() = default;

  // Somebody dictates.
  virtual void begun(const recordings::DictationId&) {}
  // More is known of what they say, while they still speak.
  virtual void heard(const recordings::DictationId&, const StreamTextEvent&) {}
  // The text went to its window, or wasn't sent.
  virtual void pasted(const recordings::DictationId&, const delivery::TargetWindow&,
                      const delivery::PasteResult&) {}
  // The same for the field of the setup's practice.
  virtual void practised(const base::Uuid& /*field*/, bool /*arrived*/) {}
  // It is over, and wasn't cancelled.
  virtual void finished(const Finished&) {}
  // After that, and also of one that couldn't begin: its text was seen to arrive, or nobody waits
  // for that any more.
  virtual void settled(const Finished&) {}
};

// Any thread may call it, but none from within a listener.
class Listeners {
 public:
  // Until the subscription dies. Both must outlive it.
  [[nodiscard]] base::Subscription add(Listener& listener) {
    std::unique_lock lock(mutex_);
    all_.insert(&listener);
    return base::Subscription([this, &listener] {
      std::unique_lock again(mutex_);
      all_.erase(&listener);
    });
  }

  // tell(&Listener::begun, id)
  template <class... Parameters, class... Arguments>
  void tell(void (Listener::*what)(Parameters...), const Arguments&... about) const {
    std::shared_lock lock(mutex_);
    for (Listener* listener : all_) (listener->*what)(about...);
  }

 private:
  mutable std::shared_mutex mutex_;
  std::set<Listener*> all_;
};

}  // namespace quillvox::state
