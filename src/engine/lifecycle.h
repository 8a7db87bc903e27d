// Which recognition workers exist, so that two models never fill the memory at once and the program
// knows at its end that none is left.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/budget.h"

namespace quillvox::engine {

// Shared by the supervisors of one owner. Any thread may call any member.
class LifecycleRegistry : public std::enable_shared_from_this<LifecycleRegistry> {
 public:
  // Held from before a supervisor or worker exists until after it has verifiably ended.
  class Place {
   public:
    Place() = default;
    Place(Place&& other) noexcept { swap(other); }
    Place& operator=(Place&& other) noexcept {
      swap(other);
      return *this;
    }
    ~Place();

    void ending();  // a successor need not be refused any more, only wait
    // The process doesn't end: all successors are refused for this reason, for good.
    void never_ends(std::string reason);

   private:
    friend class LifecycleRegistry;
    Place(std::shared_ptr<LifecycleRegistry> registry, std::uint64_t id)
        : registry_(std::move(registry)), id_(id) {}
    void swap(Place& other) {
      std::swap(registry_, other.registry_);
      std::swap(id_, other.id_);
    }
    std::shared_ptr<LifecycleRegistry> registry_;
    std::uint64_t id_ = 0;
  };

  // `shut_down` is called when admission closes, under the registry's lock: it must not wait.
  std::expected<Place, std::string> admit_supervisor(std::function<void()> shut_down);

  // A worker for a model waits until the one before it has ended, and is refused while that one is
  // still in use.
  std::expected<Place, std::string> admit_model_worker();
  // A worker that only lists devices may run beside any other.
  std::expected<Place, std::string> admit_probe_worker();

  // For good: shuts all supervisors down and refuses every later one and every later worker.
  void close_admission();

  // After close_admission: waits until everything has ended, and tells how much there ever was.
  struct Drained {
    std::size_t supervisors = 0;
    std::size_t workers = 0;
  };
  std::expected<Drained, std::string> drain(const base::OperationBudget& budget);

 private:
  enum class Kind : std::uint8_t { Supervisor, ModelWorker, ProbeWorker };
  struct Entry {
    Kind kind;
    std::function<void()> shut_down = {};
    bool ending = false;
    std::string problem = {};  // why it never ends
  };
  Place add(Entry entry);  // with the lock held
  void change(std::uint64_t id, const std::function<void(Entry&)>& change);

  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::map<std::uint64_t, Entry> entries_;
  std::uint64_t last_id_ = 0;
  Drained admitted_;
  bool closed_ = false;
};

}  // namespace quillvox::engine
