// Runs the commands that the pages call.
#pragma once

#include <functional>
#include <string>

#include "base/thread.h"
#include "windows/commands/command.h"

namespace quillvox::commands {

// Decides who may call what, and runs the commands away from the caller's thread. Any thread may
// call it. The commands and the app outlive it.
class Dispatcher {
 public:
  Dispatcher(const Commands& commands, App& app) : commands_(commands), app_(app) {}

  // Returns at once. `reply` is called exactly once, from any thread.
  void call(Caller caller, const std::string& name, std::string arguments,
            std::function<void(Answer)> reply);

  // Waits for the commands that run and refuses all others, as the destructor does. Called before
  // anything goes that commands use; none of them may wait for the thread that calls this.
  void stop();

 private:
  const Commands& commands_;
  App& app_;
  base::TaskPool turn_{1, "commands"};
  base::TaskPool pool_{base::TaskPool::kUnlimited, "command"};
};

}  // namespace quillvox::commands
