#include "base/thread.h"

#include <pthread.h>

#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <string>
#include <vector>

#include "base/log.h"

namespace quillvox::base {
namespace {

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
  std::mutex mutex;
  std::condition_variable_any added;
  std::deque<std::function<void()>> tasks;
  std::vector<std::jthread> threads;  // last member: they end before what they use
};

TaskPool::TaskPool(unsigned threads, std::string_view name) : state_(std::make_unique<State>()) {
  for (unsigned i = 0; i < threads; ++i) {
    state_->threads.push_back(
        start_thread(name, [state = state_.get(), name = std::string(name)](std::stop_token stop) {
          while (true) {
            std::function<void()> task;
            {
              std::unique_lock lock(state->mutex);
              state->added.wait(lock, stop, [&] { return !state->tasks.empty(); });
              if (stop.stop_requested()) return;
              task = std::move(state->tasks.front());
              state->tasks.pop_front();
            }
            contain(name, task);
          }
        }));
  }
}

TaskPool::~TaskPool() {
  for (auto& thread : state_->threads) thread.request_stop();
}

void TaskPool::post(std::function<void()> task) {
  {
    std::lock_guard lock(state_->mutex);
    state_->tasks.push_back(std::move(task));
  }
  state_->added.notify_one();
}

}  // namespace quillvox::base
