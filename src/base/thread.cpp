#include "base/thread.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <string>
#include <system_error>
#include <vector>

#include "base/log.h"

namespace quillvox::base {
namespace {

constexpr std::chrono::seconds kLongestRest{30};  // of a thread without a task

// Runs one body of a thread or a task; what it throws ends here.
template <class F>
void contain(const std::string& name, F&& body) {
  try {
    body();
  } catch (const std::exception& error) {
    log_diagnostic(LogLevel::Error, "thread " + name + " failed: " + error.what());
  }
}

}  // namespace

void name_this_thread(std::string_view name) {
  pthread_setname_np(pthread_self(), std::string(name.substr(0, 15)).c_str());
}

std::jthread start_thread(std::string_view name, std::function<void(std::stop_token)> body) {
  return std::jthread([name = std::string(name), body = std::move(body)](std::stop_token stop) {
    name_this_thread(name);
    contain(name, [&] { body(stop); });
  });
}

struct TaskPool::State {
  void work(const std::stop_token& stop);
  // With the mutex held:
  void remove_ended();
  void add_thread();

  const unsigned most_threads;
  const std::string name;
  std::mutex mutex;
  std::condition_variable_any added;
  std::deque<std::function<void()>> tasks;
  unsigned idle = 0;
  bool stopped = false;
  std::vector<std::thread::id> ended;  // of those that had nothing to do any more
  std::vector<std::jthread> threads;   // last member: they end before what they use
};

void TaskPool::State::remove_ended() {
  std::erase_if(threads, [&](const std::jthread& thread) {
    return std::ranges::find(ended, thread.get_id()) != ended.end();
  });
  ended.clear();
}

void TaskPool::State::add_thread() {
  try {
    threads.push_back(start_thread(name, [this](std::stop_token stop) { work(stop); }));
  } catch (const std::system_error&) {  // the system has no more
    if (!threads.empty()) return;       // the others will do it
    tasks.pop_back();                   // or it would run after its sender has heard of the failure
    throw;
  }
}

void TaskPool::State::work(const std::stop_token& stop) {
  while (true) {
    std::function<void()> task;
    {
      std::unique_lock lock(mutex);
      ++idle;
      const bool is_wanted =
          added.wait_for(lock, stop, kLongestRest, [&] { return !tasks.empty(); });
      --idle;
      if (stop.stop_requested()) return;
      if (!is_wanted) return ended.push_back(std::this_thread::get_id());
      task = std::move(tasks.front());
      tasks.pop_front();
    }
    contain(name, task);
  }
}

TaskPool::TaskPool(unsigned most_threads, std::string_view name)
    : state_(std::make_unique<State>(most_threads, std::string(name))) {}

TaskPool::~TaskPool() {
  stop();
}

void TaskPool::post(std::function<void()> task) {
  {
    std::lock_guard lock(state_->mutex);
    if (state_->stopped) return;
    state_->remove_ended();
    state_->tasks.push_back(std::move(task));
    if (state_->tasks.size() > state_->idle && state_->threads.size() < state_->most_threads) {
      state_->add_thread();
    }
  }
  state_->added.notify_one();
}

void TaskPool::stop() {
  std::deque<std::function<void()>> dropped;
  {
    std::lock_guard lock(state_->mutex);
    state_->stopped = true;
    dropped.swap(state_->tasks);
  }
  for (auto& thread : state_->threads) thread.request_stop();
  state_->threads.clear();
}

}  // namespace quillvox::base
