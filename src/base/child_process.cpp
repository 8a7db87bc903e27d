/*
 * Starts programs with pipes at their input and output, and collects their ends. Each child leads
 * a session of its own, so its number also names the group that kill and poll signal. While an
 * object holds a child, poll alone reaps it and keeps the end under the mutex; wait sleeps on the
 * process handle for as long as the budget allows, then asks poll again. A child that outlives its
 * object goes to a list that the next start sweeps.
 */
#include "base/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <string_view>

namespace quillvox::base {
namespace {

using base::FileDescriptor;
using base::FileError;

// Leaves out each inherited variable that the options name, then appends those that have a value,
// so a changed variable doesn't appear twice.
std::vector<std::string> child_environment(const ChildOptions& options) {
  std::vector<std::string> result;
  for (char** entry = environ; *entry; ++entry) {
    std::string_view text = *entry;
    std::string_view name = text.substr(0, text.find('='));
    bool changed = false;
    for (auto& [changed_name, value] : options.environment) changed |= changed_name == name;
    if (!changed) result.emplace_back(text);
  }
  for (auto& [name, value] : options.environment) {
    if (value) result.push_back(name + "=" + *value);
  }
  return result;
}

// The pointers lead into `texts`, which must stay alive and unchanged while they are used. The
// null at the end is how exec finds the end of the list.
std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> result;
  for (auto& text : texts) result.push_back(text.data());
  result.push_back(nullptr);
  return result;
}

struct Pipe {
  FileDescriptor read, write;
};

std::expected<Pipe, FileError> make_pipe() {
  int ends[2];
  // Close-on-exec keeps these ends out of children that other threads start meanwhile. A stray
  // copy of a write end would keep the reader from ever seeing the end of the data.
  if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(base::file_error_from(errno));
  return Pipe{FileDescriptor(ends[0]), FileDescriptor(ends[1])};
}

// Children that go on without their object. One that has ended keeps its number until somebody
// collects its end, and there aren't so many numbers for a program that runs for weeks.
class Released {
 public:
  static Released& all() {
    static auto& all = *new Released;  // threads may still use it while the process exits
    return all;
  }
  void add(pid_t child) {
    std::lock_guard lock(mutex_);
    children_.push_back(child);
  }
  void collect_ended() {
    std::lock_guard lock(mutex_);
    // waitpid answers 0 while the child runs. Its number means that it was collected just now, and
    // -1 that there is nothing to collect; both leave the list.
    std::erase_if(children_, [](pid_t child) { return waitpid(child, nullptr, WNOHANG) != 0; });
  }

 private:
  std::mutex mutex_;
  std::vector<pid_t> children_;
};

}  // namespace

std::string ChildEnd::text() const {
  return signal != 0 ? "signal: " + std::to_string(signal)
                     : "exit code: " + std::to_string(exit_code);
}

struct ChildProcess::State {
  pid_t pid = 0;
  bool outlives = false;
  FileDescriptor handle;  // readable once the process has ended
  FileDescriptor input, output;
  std::mutex mutex;  // the end is collected once
  std::optional<ChildEnd> end;
};

std::expected<ChildProcess, FileError> ChildProcess::start(const ChildOptions& options) {
  Released::all().collect_ended();
  auto input = make_pipe();
  auto output = make_pipe();
  if (!input || !output) return std::unexpected(FileError::Io);

  const std::string program = options.program.empty() ? "/proc/self/exe" : options.program.string();
  std::vector<std::string> arguments{program};
  arguments.insert(arguments.end(), options.arguments.begin(), options.arguments.end());
  auto environment = child_environment(options);

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The copies at 0 and 1 don't inherit close-on-exec, so they survive into the program.
  posix_spawn_file_actions_adddup2(&actions, input->read.get(), 0);
  posix_spawn_file_actions_adddup2(&actions, output->write.get(), 1);
  if (!options.keep_errors) {
    posix_spawn_file_actions_addopen(&actions, 2, "/dev/null", O_WRONLY, 0);
  }
  // Actions run in the order in which they were added: this must follow the copying, because it
  // closes the pipe ends that were copied.
  posix_spawn_file_actions_addclosefrom_np(&actions, 3);
  if (!options.folder.empty()) {
    // Happens before the program is executed, so a relative program path counts from the new
    // folder.
    posix_spawn_file_actions_addchdir_np(&actions, options.folder.c_str());
  }
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t none, standard;
  // The child would otherwise inherit the signals that the calling thread blocks.
  sigemptyset(&none);
  sigemptyset(&standard);
  sigaddset(&standard, SIGPIPE);  // we ignore it; programs expect the ordinary behaviour
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &standard);
  posix_spawnattr_setflags(&attributes,
                           POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  auto state = std::make_unique<State>();
  state->outlives = options.outlives;
  int failure = posix_spawn(&state->pid, program.c_str(), &actions, &attributes,
                            pointers(arguments).data(), pointers(environment).data());
  posix_spawn_file_actions_destroy(&actions);
  posix_spawnattr_destroy(&attributes);
  if (failure != 0) return std::unexpected(base::file_error_from(failure));

  // Nobody has reaped the child yet, so the number is still its own even if it has ended by now.
  state->handle = FileDescriptor(static_cast<int>(syscall(SYS_pidfd_open, state->pid, 0)));
  // Only our ends move into the state. The child's ends close on return; if we kept its write end,
  // our reader would wait for ever.
  state->input = std::move(input->write);
  state->output = std::move(output->read);
  return ChildProcess(std::move(state));
}

ChildProcess::ChildProcess(std::unique_ptr<State> state) : state_(std::move(state)) {}
ChildProcess::ChildProcess(ChildProcess&&) noexcept = default;
ChildProcess& ChildProcess::operator=(ChildProcess&& other) noexcept {
  // The child held until now goes to `other`, whose destructor deals with it.
  std::swap(state_, other.state_);
  return *this;
}

ChildProcess::~ChildProcess() {
  if (!state_) return;
  if (state_->outlives) {
    // poll reaps a child that has ended already; one that still runs is left for a later start to
    // collect.
    if (!poll()) Released::all().add(state_->pid);
    return;
  }
  kill();
  // No deadline is needed, as no process can ignore SIGKILL.
  wait(base::OperationBudget());
}

pid_t ChildProcess::pid() const {
  return state_->pid;
}
FileDescriptor ChildProcess::take_input() {
  return std::move(state_->input);
}
FileDescriptor ChildProcess::take_output() {
  return std::move(state_->output);
}

std::optional<ChildEnd> ChildProcess::poll() {
  std::lock_guard lock(state_->mutex);
  if (state_->end) return state_->end;
  siginfo_t information{};
  // WNOWAIT only looks: the child stays uncollected, and its number taken, until the second waitid
  // below.
  if (waitid(P_PID, state_->pid, &information, WEXITED | WNOHANG | WNOWAIT) != 0) {
    if (errno == ECHILD) state_->end = ChildEnd{};  // somebody else collected it
    return state_->end;
  }
  // waitid also succeeds when the child still runs; the number then stays 0.
  if (information.si_pid == 0) return {};
  // What it started ends with it. Until it is collected its number can't be another group's.
  if (!state_->outlives) ::kill(-state_->pid, SIGKILL);
  waitid(P_PID, state_->pid, &information, WEXITED);
  // si_status is the exit code after an ordinary exit and the signal's number otherwise: a child
  // killed by SIGKILL gives {0, 9}.
  if (information.si_code == CLD_EXITED) {
    state_->end = ChildEnd{information.si_status, 0};
  } else {
    state_->end = ChildEnd{0, information.si_status};
  }
  return state_->end;
}

std::optional<ChildEnd> ChildProcess::wait(const base::OperationBudget& budget) {
  while (true) {
    if (auto end = poll()) return end;
    auto pause = budget.next_wait();
    if (!pause) return {};
    pollfd handle{state_->handle.get(), POLLIN, 0};
    // Rounded up: 0.4 ms cut down to 0 would make this loop spin until the deadline.
    auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(*pause);
    ::poll(&handle, 1, static_cast<int>(milliseconds.count()));
  }
}

void ChildProcess::kill() {
  std::lock_guard lock(state_->mutex);
  // The minus sign addresses the whole group. Once the end is collected the number may belong to
  // others, so nothing is sent.
  if (!state_->end) ::kill(-state_->pid, SIGKILL);
}

std::optional<std::filesystem::path> find_program(std::string_view name) {
  const char* path = std::getenv("PATH");
  for (std::string_view rest = path ? path : ""; !rest.empty();) {
    // In "/usr/bin:/bin" the first end is 8, and 9 characters go with the colon. The last piece
    // has no colon, so both minimums stop at the end of the text.
    const auto end = std::min(rest.find(':'), rest.size());
    const auto program = std::filesystem::path(rest.substr(0, end)) / name;
    std::error_code unreadable;
    if (std::filesystem::exists(program, unreadable)) return program;
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return {};
}

}  // namespace quillvox::base
