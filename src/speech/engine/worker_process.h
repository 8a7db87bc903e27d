// One recognition worker, as the supervisor holds it.
#pragma once

#include <atomic>
#include <chrono>
#include <expected>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/child_process.h"
#include "speech/engine/messages.h"
#include "speech/engine/supervisor.h"

namespace quillvox::engine {

std::string_view request_label(const Request& request);  // as the log names it

// One thread uses it; only stop() may be called by others meanwhile.
class WorkerProcess {
 public:
  // It hangs when it does nothing for that time, although it has a request.
  WorkerProcess(base::ChildProcess child, std::chrono::milliseconds idle_time);
  ~WorkerProcess();  // ends it

  // Sends the request and waits for its response, at most for this time; tests wait `time_scale`
  // times as long. When `wanted` turns false the worker is told to stop, and has little time left
  // to answer. After a failure other than Protocol it is of no use any more. One that hangs counts
  // as crashed.
  std::expected<Response, WorkerError> exchange(const Request& request,
                                                std::chrono::duration<double> limit,
                                                std::span<const float> samples = {},
                                                double time_scale = 1,
                                                const std::function<bool()>& wanted = {});

  void stop();          // at once: whoever waits for a response gets Crashed
  bool usable() const;  // neither stopped nor failed, as far as is known
  bool running();       // asks the system
  pid_t pid() const { return child_->pid(); }

  // Stops it and waits until it is gone. The reason when it still isn't after this time; then the
  // process is left alone.
  std::expected<void, std::string> end(std::chrono::milliseconds patience);

  std::optional<LoadedInfo> loaded;  // its model

 private:
  void tell_to_stop();
  WorkerError give_up(const Request& request, std::chrono::duration<double> limit, bool hangs);
  WorkerError crashed();

  const std::chrono::milliseconds idle_time_;
  std::optional<base::ChildProcess> child_;
  base::FileDescriptor input_, output_;
  std::atomic<bool> useless_ = false;
};

}  // namespace quillvox::engine
