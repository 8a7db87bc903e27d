// Programs that this program starts.
#pragma once

#include <sys/types.h>

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/budget.h"
#include "base/files.h"

namespace quillvox::base {

struct ChildOptions {
  // Empty: a copy of this very executable, the same build even after an update replaced its file.
  std::filesystem::path program;
  std::vector<std::string> arguments;  // without the program's name
  // The child inherits the environment with these changes; a variable without value is removed.
  std::vector<std::pair<std::string, std::optional<std::string>>> environment;
  std::filesystem::path folder;  // empty: this program's
  bool keep_errors = false;      // its standard error goes where ours goes; otherwise it is dropped
  // The child goes on when this program ends or lets go of it. Otherwise it is ended with all that
  // it started.
  bool outlives = false;
};

// How a child ended: "exit code: N" or "signal: N".
struct ChildEnd {
  int exit_code = 0;
  int signal = 0;  // not 0: it was killed by this signal
  bool success() const { return exit_code == 0 && signal == 0; }
  std::string text() const;
};

// A child in a process group of its own, with pipes at its standard input and output and no other
// descriptor of ours. It should end when its input ends. Any thread may call poll, wait and kill;
// the object is the only one that reaps.
class ChildProcess {
 public:
  static std::expected<ChildProcess, base::FileError> start(const ChildOptions& options);
  ChildProcess(ChildProcess&&) noexcept;
  ChildProcess& operator=(ChildProcess&&) noexcept;
  ~ChildProcess();  // unless it outlives us: kills the group and reaps

  pid_t pid() const;
  base::FileDescriptor take_input();   // we write, the child reads
  base::FileDescriptor take_output();  // the child writes, we read

  std::optional<ChildEnd> poll();  // without waiting
  std::optional<ChildEnd> wait(
      const base::OperationBudget& budget);  // nothing when the budget ended first
  void kill();                               // at once, with all that it started

 private:
  struct State;
  explicit ChildProcess(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

// Where the system finds a program of this name.
std::optional<std::filesystem::path> find_program(std::string_view name);

}  // namespace quillvox::base
