/*
 * Saves the clipboard on a thread of its own while a dictation runs, and gives the result to the
 * paste that ends it. begin replaces the copy before, and take empties last_, so a copy is handed
 * out once at most.
 */
#include "dictation/delivery/early_copy.h"

#include <utility>

namespace quillvox::delivery {

using namespace std::chrono_literals;
using desktop::ClipboardSnapshot;

namespace {

constexpr auto kShortestDictation = 1s;  // before that, it may be a key pressed by mistake
constexpr auto kPatience = 3s;           // for a picture, while nobody waits for it yet
constexpr auto kLastPatience = 1s;       // once somebody does

}  // namespace

void EarlyCopy::begin(const std::shared_ptr<TargetWatch>& dictation) {
  base::OperationBudget waiting;
  auto save = std::make_shared<std::packaged_task<std::optional<ClipboardSnapshot>()>>(
      [this, waiting, observed = std::weak_ptr(dictation)]() -> std::optional<ClipboardSnapshot> {
        // A dictation that is stopped or whose watch is gone within the first second never makes
        // the clipboard's owner hand out anything.
        if (!waiting.sleep_for(kShortestDictation) || observed.expired()) return {};
        auto saved = clipboard_.save(kPatience);
        return saved ? std::optional(std::move(*saved)) : std::nullopt;
      });
  std::lock_guard lock(mutex_);
  if (last_) last_->waiting.stop();
  last_ = {dictation->id, waiting, save->get_future()};
  pool_.post([save] { (*save)(); });
}

std::optional<ClipboardSnapshot> EarlyCopy::take(const TargetWatch& dictation) {
  std::unique_lock lock(mutex_);
  auto last = std::exchange(last_, {});
  lock.unlock();
  if (!last) return {};
  // This cuts short only the first second's sleep. A save that already runs goes on and gets one
  // more second below.
  last->waiting.stop();
  if (last->dictation_id != dictation.id) return {};
  if (last->content.wait_for(kLastPatience) != std::future_status::ready) return {};
  return last->content.get();
}

void EarlyCopy::stop() {
  std::lock_guard lock(mutex_);
  if (last_) last_->waiting.stop();
}

}  // namespace quillvox::delivery
