// Learns words from what the user corrects in a pasted text, where the history may keep it.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "dictation/delivery/target_observer.h"
#include "dictation/state/listener.h"
#include "store/settings/history_policy.h"
#include "text/dictionary/dictionary.h"

namespace quillvox::history {

// Any thread may call it.
class WordLearning final : public state::Listener {
 public:
  struct Around {
    delivery::TargetObserver& observer;
    dictionary::Dictionary* dictionary;  // null: nothing is learned
    const settings::HistoryPolicyOwner& policy;
    std::function<void(const dictionary::LearnedAlias&)> learned;
  };
  explicit WordLearning(Around around) : around_(std::move(around)) {}
  ~WordLearning() override { budget_.stop(); }

  void begun(const recordings::DictationId& dictation) override;
  // Looks at the text for half a minute, and no more at the one before it.
  void pasted(const recordings::DictationId& dictation, const delivery::TargetWindow& target,
              const delivery::PasteResult& result) override;
  // The word that was learned last. False: there is nothing to undo any more.
  bool undo();

 private:
  struct Terms {
    std::uint64_t generation = 0;
    std::optional<std::uint64_t> policy;
    bool operator==(const Terms&) const = default;
  };
  Terms terms() const {
    return {around_.dictionary->learning_generation(), around_.policy.saving_revision()};
  }

  const Around around_;
  std::mutex mutex_;
  std::map<records::Counter, Terms> terms_;  // when each dictation began that isn't pasted yet
  std::mutex last_mutex_;  // the thread takes it, while the other may wait for the thread
  std::optional<dictionary::LearnedAlias> last_;
  base::OperationBudget budget_;
  std::jthread thread_;  // last member
};

}  // namespace quillvox::history
