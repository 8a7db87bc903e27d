/*
 * Splits a task's indices among the caller of run() and a few threads. run() puts a Job on its own
 * stack and announces it under `mutex_`; workers that see it count themselves in `busy_` and then
 * draw indices from a shared counter, as the caller does. Before it returns, run() withdraws the
 * job and waits until `busy_` is back at 0, since the Job dies with the call.
 */
#include "speech/langid/worker_pool.h"

#include <algorithm>
#include <chrono>
#include <new>

namespace zembrin {
namespace {

constexpr std::size_t kStack = 2 << 20;

// It takes about as long to wake a thread.
void wait_awake(const auto& condition) {
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + std::chrono::microseconds(20);
  while (!condition() && steady_clock::now() < end) {
  }
}

}  // namespace

struct WorkerPool::Job {
  const Task& task;
  const std::size_t count;
  std::atomic<std::size_t> next = 0;
  std::atomic<bool> short_of_memory = false;

  void share() {
    try {
      // The atomic increment gives each index to one thread. `next` ends above `count`, as every
      // thread has to draw one index too many to notice the end.
      for (std::size_t i; (i = next++) < count;) task(i);
    } catch (const std::bad_alloc&) {
      // An exception that left a worker's thread would end the program, so it is noted here and
      // thrown again by run().
      short_of_memory = true;
    }
  }
};

WorkerPool::~WorkerPool() {
  {
    // Without the lock a worker could test `ending_`, miss the notification and then sleep for
    // good.
    const std::lock_guard lock(mutex_);
    ending_ = true;
  }
  job_came_.notify_all();
  for (const pthread_t worker : workers_) pthread_join(worker, nullptr);
}

// Fewer will do when the system gives no more.
void WorkerPool::start_workers(std::size_t wanted) {
  if (workers_.size() >= wanted) return;
  // With the room reserved, push_back() can't throw once a thread has started, which would leave
  // it without anyone to join it.
  workers_.reserve(wanted);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStack);
  auto run = [](void* pool) -> void* {
    static_cast<WorkerPool*>(pool)->work();
    return nullptr;
  };
  for (pthread_t worker; workers_.size() < wanted; workers_.push_back(worker)) {
    if (pthread_create(&worker, &attributes, run, this) != 0) break;
    pthread_setname_np(worker, "zembrin");
  }
  pthread_attr_destroy(&attributes);
}

void WorkerPool::run(std::size_t count, const Task& task) {
  const std::unique_lock caller(caller_, std::try_to_lock);
  if (!caller || threads_ < 2 || count < 2) {
    for (std::size_t i = 0; i < count; ++i) task(i);
    return;
  }
  // The caller takes a share itself: four threads and three tasks need two workers.
  start_workers(std::min<std::size_t>(threads_, count) - 1);

  Job job{task, count};
  {
    const std::lock_guard lock(mutex_);
    job_ = &job;
    ++jobs_;
  }
  job_came_.notify_all();
  job.share();
  {
    const std::lock_guard lock(mutex_);
    // A worker counts itself under this same lock, so it has either been counted by now or will
    // find no job.
    job_ = nullptr;  // who wakes only now comes too late
  }
  auto done = [&] { return busy_ == 0; };
  wait_awake(done);
  std::unique_lock lock(mutex_);
  all_done_.wait(lock, done);
  if (job.short_of_memory) throw std::bad_alloc();
}

void WorkerPool::work() {
  for (std::uint64_t last = 0;;) {
    // This look without the lock only saves going to sleep; the wait below decides.
    wait_awake([&] { return jobs_ != last; });
    std::unique_lock lock(mutex_);
    job_came_.wait(lock, [&] { return ending_ || (job_ && jobs_ != last); });
    if (ending_) return;
    Job& job = *job_;
    // The number keeps a worker that is done early from taking the same job again while `job_` is
    // still set.
    last = jobs_;
    ++busy_;
    lock.unlock();
    job.share();
    lock.lock();
    if (--busy_ == 0) all_done_.notify_all();
  }
}

}  // namespace zembrin
