// Threads with a name, and pools of them, whose failures end up in the log.
#pragma once

#include <functional>
#include <memory>
#include <stop_token>
#include <string_view>
#include <thread>

namespace quillvox::base {

// The name that debuggers and `ps` show; Linux keeps 15 characters of it.
void name_this_thread(std::string_view name);

// A named thread. An exception that reaches its edge is logged and ends the thread, not the
// program.
std::jthread start_thread(std::string_view name, std::function<void(std::stop_token)> body);

// Threads for work that may block. They start when there is work for them.
class TaskPool {
 public:
  static constexpr unsigned kUnlimited = -1;  // no task waits for another

  explicit TaskPool(unsigned most_threads, std::string_view name = "task");
  ~TaskPool();

  void post(std::function<void()> task);  // tasks start in this order

  // Waits for the tasks that run and drops those that still wait, as any that come later. The
  // destructor does the same.
  void stop();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::base
