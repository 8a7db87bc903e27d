/*
 * Runs at most one transfer for each model id. The first caller of fetch() enters it in running_
 * and works on its own thread; later callers wait for the same shared future. stop() and
 * stop_all() reach the transfer through the budget in its entry, which relies on copies of a
 * budget sharing their stop.
 */
#include "speech/fetching/model_downloads.h"

#include "speech/fetching/model_transfer.h"
#include "system/network/download.h"

namespace quillvox::fetching {

ModelDownloads::Answer ModelDownloads::fetch(const std::string& id) {
  const base::OperationBudget budget;
  std::promise<Answer> end;
  {
    std::unique_lock lock(mutex_);
    if (const auto first = running_.find(id); first != running_.end()) {
      // Copied under the lock, as the entry may be erased once it is released.
      const auto its_end = first->second.end;
      lock.unlock();
      return its_end.get();
    }
    running_.emplace(id, Running{budget, end.get_future().share()});
  }
  around_.models.set_downloading(id, true);
  Answer answer;
  try {
    answer = transfer(id, budget);
  } catch (const std::exception& error) {
    // An exception becomes an answer, so that the entry is still removed and the waiting callers
    // get a result.
    answer = std::unexpected(error.what());
  }
  around_.models.rescan();
  around_.models.set_downloading(id, false);
  {
    std::lock_guard lock(mutex_);
    running_.erase(id);
  }
  end.set_value(answer);  // last, since whoever waits for it may ask for the model anew at once
  return answer;
}

ModelDownloads::Answer ModelDownloads::transfer(const std::string& id,
                                                const base::OperationBudget& budget) const {
  const auto model = around_.models.get_model_info(id);
  if (!model) return std::unexpected("Model not found: " + id);
  if (model->is_downloaded) return true;
  const auto* from = std::get_if<models::HuggingFaceSource>(&model->source);
  if (!from || around_.hub.address.empty()) {
    return std::unexpected("No download source for model");
  }
  std::optional<network::RateMeter> meter;
  const auto tell = [&](std::uint64_t present, std::uint64_t total) {
    // Starts at the first count reported, so bytes that were there before don't count as speed.
    if (!meter) meter.emplace(present);
    around_.progress({.model_id = id,
                      .downloaded = present,
                      .total = total,
                      .percentage = total ? 100.0 * double(present) / double(total) : 0,
                      .bytes_per_sec = meter->record(present, std::chrono::steady_clock::now())});
  };
  return ModelTransfer(around_.hub, around_.models.hub(), tell, around_.time_scale)
      .run(*from, model->filename, budget);
}

bool ModelDownloads::stop(const std::string& id) {
  std::unique_lock lock(mutex_);
  const auto running = running_.find(id);
  if (running == running_.end()) return false;
  // Works on a copy without the lock: fetch() needs the mutex to erase the entry before it fulfils
  // the promise, so waiting with it held would be a deadlock.
  const Running one = running->second;
  lock.unlock();
  one.budget.stop();
  one.end.wait();
  return true;
}

void ModelDownloads::stop_all() {
  std::lock_guard lock(mutex_);
  for (const auto& [id, one] : running_) one.budget.stop();
}

}  // namespace quillvox::fetching
