// Something that has to be done now and then, on a thread that lives only while there is something
// to do: when woken, and once more a while later if something is left.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

namespace quillvox::sharing {

// Any thread may call it.
class Errand {
 public:
  // `run` answers whether something is left. It ends soon once somebody stops what it does.
  Errand(std::string_view name, std::chrono::milliseconds pause, std::function<bool()> run)
      : name_(name), pause_(pause), run_(std::move(run)) {}
  ~Errand() { stop(); }

  void wake();
  // Waits for its end. It can't be woken any more.
  void stop();

 private:
  void work(const std::stop_token& stop);

  const std::string name_;
  const std::chrono::milliseconds pause_;
  const std::function<bool()> run_;

  std::mutex mutex_;
  std::condition_variable_any woken_;
  bool is_woken_ = false, works_ = false, stopped_ = false;
  std::jthread thread_;
};

}  // namespace quillvox::sharing
