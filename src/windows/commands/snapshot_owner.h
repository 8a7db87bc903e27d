// Tells the pages when anything changes of what they draw.
#pragma once

#include <condition_variable>
#include <expected>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "store/profile/refused.h"
#include "windows/commands/product_state.h"

namespace quillvox::commands {

// Builds the product snapshot and publishes it whenever it has changed. Its revision grows only
// with its content. Any thread may call any member.
class SnapshotOwner {
 public:
  // Collects everything but the revisions. Called from any thread, one call at a time; it takes
  // each part in one copy. `Superseded`: the account changed meanwhile, so that the parts don't fit
  // together.
  using Collect = std::function<std::expected<Snapshot, profile::Refused>()>;
  using Publish = std::function<void(const Snapshot&)>;

  SnapshotOwner(Collect collect, Publish publish);
  ~SnapshotOwner();

  std::expected<Snapshot, profile::Refused> build();

  // Asks the main page to open the last dictation. The request stands in the snapshot until the
  // page has taken it, so that one that still loads gets it, too.
  void ask_to_open(const state::ResultView& last);
  void taken(const base::Uuid& request);

  // Something that the snapshot shows may have changed. Many calls at once cost one publication.
  void wake();

 private:
  void run(std::stop_token stop);

  const Collect collect_;
  const Publish publish_;

  std::mutex build_mutex_;
  std::string previous_;  // the last content, without its revision
  std::uint64_t revision_ = 0;

  std::mutex request_mutex_;
  std::optional<TrayOpenLast> open_last_;

  std::mutex wake_mutex_;
  std::condition_variable_any woken_;
  bool changed_ = false;
  std::jthread thread_;  // last: it ends before what it uses
};

}  // namespace quillvox::commands
