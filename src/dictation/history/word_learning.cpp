#include "dictation/history/word_learning.h"

#include "base/log.h"
#include "base/thread.h"
#include "dictation/delivery/correction.h"

namespace quillvox::history {

using namespace std::chrono_literals;

void WordLearning::begun(const recordings::DictationId& dictation) {
  if (!around_.dictionary) return;
  std::lock_guard lock(mutex_);
  terms_[dictation.generation] = terms();
}

void WordLearning::pasted(const recordings::DictationId& dictation,
                          const delivery::TargetWindow& target,
                          const delivery::PasteResult& result) {
  const auto pasted = result.pasted;
  auto* fields = pasted && around_.dictionary ? around_.observer.accessibility() : nullptr;
  std::lock_guard lock(mutex_);
  budget_.stop();
  const Terms terms_then = terms_[dictation.generation];
  // Also those of earlier ones, which came to nothing.
  terms_.erase(terms_.begin(), terms_.upper_bound(dictation.generation));
  if (!fields || !terms_then.policy || terms_then.generation % 2 == 0) return;
  budget_ = base::OperationBudget::lasting(30s);
  thread_ =
      base::start_thread("word-learning", [=, this, budget = budget_](const std::stop_token&) {
        const auto window = around_.observer.observe(target, delivery::Watching::Window);
        const auto text = delivery::await_correction(*fields, *pasted, budget, [&] {
          return terms() == terms_then && around_.observer.window_in_front() == target &&
                 !window->retirement_reason();
        });
        if (!text) return;
        const auto pair = dictionary::learn_pair_from_correction(base::as_text(pasted->text),
                                                                 base::as_text(*text));
        if (!pair || !budget.may_continue() || terms() != terms_then) return;
        const auto learned = around_.dictionary->learn(dictation.id, terms_then.generation, *pair);
        if (!learned || !*learned) return;
        {
          std::lock_guard last_lock(last_mutex_);
          last_ = **learned;
        }
        around_.learned(**learned);
      });
}

bool WordLearning::undo() {
  std::unique_lock lock(last_mutex_);
  const auto learned = std::exchange(last_, {});
  lock.unlock();
  if (!learned) return false;
  const auto undone = around_.dictionary->undo(*learned);
  if (!undone) base::log_diagnostic(base::LogLevel::Warn, "Could not undo the learned word");
  return undone.value_or(false);
}

}  // namespace quillvox::history
