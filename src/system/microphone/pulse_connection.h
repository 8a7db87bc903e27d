// The connection to the sound server, and the thread that talks to it. For pulse_backend.cpp alone.
#pragma once

#include <pulse/pulseaudio.h>

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"
#include "system/microphone/backend.h"

namespace quillvox::microphone {

// One of the server's errors, and what was being done.
BackendError error_of(int error, const std::string& context = {});

// Something that needs the server. All calls come on the connection's thread.
class Request {
 public:
  virtual ~Request() { cancel(); }
  virtual void connected(pa_context* context) = 0;
  virtual void failed(BackendError error) = 0;  // also when the connection is lost later

 protected:
  void ask(pa_operation* operation);  // remembers the one question that is under way
  void cancel();                      // no answer to it comes any more

 private:
  pa_operation* operation_ = nullptr;
};

class PulseConnection {
 public:
  PulseConnection();
  ~PulseConnection();

  // Any thread. Tasks run on the connection's thread, in this order.
  void post(std::function<void()> task);

  // The connection's thread only.
  void add(std::shared_ptr<Request> request);
  void remove(const Request* request);

 private:
  void run_tasks();
  void connect();
  void disconnect();
  void on_context_state();
  void lose();

  pa_mainloop* loop_;
  pa_mainloop_api* api_;
  base::FileDescriptor wake_;
  pa_context* context_ = nullptr;
  std::vector<std::shared_ptr<Request>> requests_;

  std::mutex mutex_;
  std::vector<std::function<void()>> tasks_;
  std::jthread thread_;
};

}  // namespace quillvox::microphone
