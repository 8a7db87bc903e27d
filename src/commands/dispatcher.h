#pragma once

#include <functional>
#include <string>

#include "base/thread.h"
#include "commands/command.h"

namespace quillvox::commands {

// Decides who may call what, and runs the commands away from the caller's thread. Any thread may
// call it. The commands and the app outlive it; its destructor waits for the commands that run.
class Dispatcher {
 public:
  Dispatcher(const Commands& commands, App& app);

  // Returns at once. `reply` is called exactly once, from any thread.
  void call(Caller caller, const std::string& name, const std::string& arguments,
            std::function<void(Answer)> reply);

 private:
  const Commands& commands_;
  App& app_;
  base::TaskPool turn_;
  base::TaskPool pool_;
};

}  // namespace quillvox::commands
