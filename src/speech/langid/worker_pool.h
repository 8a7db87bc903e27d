// The threads that share the work of a prediction. They start when there is first something to do
// for them. Between jobs they wait: awake at first, as a prediction has many short ones, then
// asleep.
#pragma once

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

namespace zembrin {

using Task = std::function<void(std::size_t)>;

class WorkerPool {
 public:
  // Whoever calls run() is one of the threads: a pool of one starts none.
  explicit WorkerPool(std::uint32_t threads) : threads_(threads) {}
  ~WorkerPool();
  WorkerPool(const WorkerPool&) = delete;
  WorkerPool& operator=(const WorkerPool&) = delete;

  std::uint32_t threads() const { return threads_; }

  // Runs task(0) to task(count - 1), each once. While the threads work for another caller, this one
  // works alone. Tasks may throw std::bad_alloc, which then comes out here, and nothing else.
  void run(std::size_t count, const Task& task);

 private:
  struct Job;

  void start_workers(std::size_t wanted);
  void work();

  const std::uint32_t threads_;
  std::mutex caller_;  // held by the one whose job this is
  std::vector<pthread_t> workers_;

  std::mutex mutex_;  // guards what follows; the atomic ones are also looked at without it
  Job* job_ = nullptr;
  std::atomic<std::uint64_t> jobs_ = 0;
  std::atomic<std::size_t> busy_ = 0;
  bool ending_ = false;
  std::condition_variable job_came_, all_done_;
};

}  // namespace zembrin
