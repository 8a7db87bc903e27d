/*
 * Keeps an entry for each admitted supervisor and worker, and a Place that removes the entry when
 * it dies. Changes to entries wake those who wait on the shared condition: a model worker for its
 * predecessor's end, and drain() for an empty registry. Closing admission has to come before
 * draining.
 */
#include "engine/lifecycle.h"

#include <algorithm>

#include "base/log.h"

namespace quillvox::engine {
namespace {

constexpr char kClosed[] = "ASR admission is closed";

}  // namespace

LifecycleRegistry::Place::~Place() {
  // Places that were moved from, or whose process never ends, have no registry and leave the
  // entries alone.
  if (!registry_) return;
  {
    std::lock_guard lock(registry_->mutex_);
    registry_->entries_.erase(id_);
  }
  registry_->changed_.notify_all();
}

void LifecycleRegistry::Place::ending() {
  registry_->change(id_, [](Entry& entry) { entry.ending = true; });
}

void LifecycleRegistry::Place::never_ends(std::string reason) {
  // The reason must not be empty: admit_model_worker() takes an empty one for no problem.
  registry_->change(id_, [&](Entry& entry) { entry.problem = std::move(reason); });
  // Without the registry the destructor erases nothing, so a later drain() can't succeed.
  registry_.reset();  // the entry stays
}

void LifecycleRegistry::change(std::uint64_t id, const std::function<void(Entry&)>& change) {
  {
    std::lock_guard lock(mutex_);
    change(entries_.at(id));
  }
  changed_.notify_all();
}

LifecycleRegistry::Place LifecycleRegistry::add(Entry entry) {
  ++(entry.kind == Kind::Supervisor ? admitted_.supervisors : admitted_.workers);
  entries_.emplace(++last_id_, std::move(entry));
  // Needs a registry that is owned by a shared_ptr; the Place then keeps it alive.
  return Place(shared_from_this(), last_id_);
}

std::expected<LifecycleRegistry::Place, std::string> LifecycleRegistry::admit_supervisor(
    std::function<void()> shut_down) {
  std::lock_guard lock(mutex_);
  if (closed_) return std::unexpected(kClosed);
  return add({Kind::Supervisor, std::move(shut_down)});
}

std::expected<LifecycleRegistry::Place, std::string> LifecycleRegistry::admit_probe_worker() {
  std::lock_guard lock(mutex_);
  if (closed_) return std::unexpected(kClosed);
  return add({Kind::ProbeWorker});
}

std::expected<LifecycleRegistry::Place, std::string> LifecycleRegistry::admit_model_worker() {
  std::unique_lock lock(mutex_);
  while (true) {
    std::string refusal = closed_ ? kClosed : "";
    bool free = true;
    for (const auto& [id, entry] : entries_) {
      // The first refusal stands, and a closed registry comes before any entry. Supervisors and
      // probe workers don't count.
      if (entry.kind != Kind::ModelWorker || !refusal.empty()) continue;
      free = false;
      if (!entry.problem.empty())
        refusal = entry.problem;
      else if (!entry.ending)
        refusal = "model worker is still admitted";
    }
    if (!refusal.empty()) {
      base::log_diagnostic(base::LogLevel::Info,
                           "dictation_asr_preparation worker_ownership_unavailable");
      return std::unexpected(refusal);
    }
    if (free) return add({Kind::ModelWorker});
    // Reached when the model workers left are all ending. Each wake-up checks everything anew: the
    // entry may be gone, may have become a problem, or admission may have closed meanwhile.
    changed_.wait(lock);
  }
}

void LifecycleRegistry::close_admission() {
  {
    std::lock_guard lock(mutex_);
    if (closed_) return;
    closed_ = true;
    for (const auto& [id, entry] : entries_) {
      // Runs under the lock, which isn't recursive: a callback that destroys its Place or calls
      // the registry on this thread would lock it twice.
      if (entry.shut_down) entry.shut_down();
    }
  }
  changed_.notify_all();
}

std::expected<LifecycleRegistry::Drained, std::string> LifecycleRegistry::drain(
    const base::OperationBudget& budget) {
  std::unique_lock lock(mutex_);
  if (!closed_) return std::unexpected("invalid or open ASR drain ticket");
  while (!entries_.empty()) {
    const auto pause = budget.next_wait();
    // No further wait means that the budget is used up while entries remain.
    if (!pause) return std::unexpected("ASR drain is missing retained exits or actual joins");
    changed_.wait_for(lock, *pause);
  }
  // Counts all that were ever admitted, with model and probe workers together.
  return admitted_;
}

}  // namespace quillvox::engine
