#pragma once

#include <chrono>
#include <thread>

namespace quillvox::tests {

// Waits until the condition holds, for at most a generous while.
template <class Condition>
bool eventually(const Condition& condition) {
  using namespace std::chrono_literals;
  for (const auto end = std::chrono::steady_clock::now() + 60s;
       std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(2ms)) {
    if (condition()) return true;
  }
  return false;
}

}  // namespace quillvox::tests
