// The main thread runs GTK: it draws the windows and delivers what the pages call, so nothing on it
// may wait for disk, database, network or another program.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <type_traits>

namespace quillvox::windows {

// Run on the main thread, in the order in which they were posted. Any thread may post.
void post(std::function<void()> task);
void post_after(std::chrono::milliseconds delay, std::function<void()> task);

// Runs it there and waits for the answer, on any other thread. Nothing: for two seconds the main
// thread didn't get to it, as at the program's end; then it never runs.
template <class Task>
std::optional<std::invoke_result_t<Task&>> ask(Task task) {
  struct Question {
    std::promise<std::invoke_result_t<Task&>> answer;
    std::atomic_flag taken;
  };
  const auto question = std::make_shared<Question>();
  post([&task, question] {
    if (!question->taken.test_and_set()) question->answer.set_value(task());
  });
  auto answer = question->answer.get_future();
  if (answer.wait_for(std::chrono::seconds(2)) != std::future_status::ready &&
      !question->taken.test_and_set())
    return {};
  return answer.get();
}

}  // namespace quillvox::windows
