/*
 * Starts the language model's server as a child process, finds its port and checks that a
 * connection ends in that very process. start() launches an executable in the server's role, where
 * become_editing_server ties its life to its parent's and turns into the server by execve. The
 * caller then gets the port from wait_for_port, connects, and gives both ports to
 * wait_until_accepted. Both of these waits poll sockets(), which matches the open descriptors of
 * the process with the system's tables of connections.
 */
#include "text/editor/server.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <set>
#include <string>
#include <thread>

#include "base/encoding.h"
#include "base/random.h"
#include "text/cleanup/text.h"

namespace quillvox::editor {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The key travels in the environment, since other users can by default read a command line in
// /proc, but not an environment.
constexpr char kKeyVariable[] = "LLAMA_API_KEY";
constexpr std::uint32_t kLoopback = 0x0100007F;  // 127.0.0.1 as the system's table writes it

// Split at spaces, so no value here may contain one. With port 0 the system chooses a free port,
// which is why wait_for_port has to look for it.
constexpr std::string_view kOptions =
    "--host 127.0.0.1 --port 0 --parallel 1 --offline --no-ui --no-mmproj --reasoning off "
    "--no-context-shift --no-cache-prompt --cache-ram 0 --no-slots --log-disable --ctx-size 8192 "
    "--predict 1024 --threads-http 1 --jinja --alias private-editor";

// The model's path doesn't go through `add`, which would split it at its spaces. The server gets
// half of the hardware threads but at least one, also where their number is unknown and reported
// as 0.
std::vector<std::string> server_arguments(const ServerFiles& files) {
  std::vector<std::string> arguments = {"-m", files.model};
  const auto add = [&](std::string_view options) {
    for (std::string_view each : cleanup::split_words(options)) arguments.emplace_back(each);
  };
  add(kOptions);
  // With more threads than free cores it waits for itself, hundreds of times as long.
  add("--threads " + std::to_string(std::max(1u, std::thread::hardware_concurrency() / 2)));
  add(files.on_gpu ? "--device Vulkan0 --gpu-layers all" : "--device none --gpu-layers 0");
  return arguments;
}

}  // namespace

// Returns only on failure, since a successful execve replaces the process. The arguments are the
// parent's process ID, the program and then the program's own arguments.
int become_editing_server(const std::vector<std::string>& arguments) {
  if (arguments.size() < 2) return 2;
  const char* key = std::getenv(kKeyVariable);
  // The setting outlasts execve, so it holds for the server too. Linux takes the thread that
  // created this process as the parent here.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  // Whoever started us may have ended before that call.
  if (!key || std::to_string(getppid()) != arguments[0]) return 1;

  // O_CLOEXEC closes this descriptor at execve; the copies that dup2 makes don't inherit the flag
  // and stay open for the server.
  const int nowhere = open("/dev/null", O_RDWR | O_CLOEXEC);
  for (int standard : {0, 1, 2}) dup2(nowhere, standard);
  std::vector<std::string> texts(arguments.begin() + 1, arguments.end());
  // This is the server's whole environment; nothing else of ours is passed on.
  std::vector<std::string> surroundings = {std::string(kKeyVariable) + "=" + key,
                                           "PATH=/usr/bin:/bin",
                                           "VK_LOADER_LAYERS_DISABLE=~implicit~"};
  // The pointers lead into the strings themselves, which must stay unchanged until execve. The
  // null ends the list, as execve requires.
  const auto pointers = [](std::vector<std::string>& of) {
    std::vector<char*> result;
    for (std::string& each : of) result.push_back(each.data());
    result.push_back(nullptr);
    return result;
  };
  execve(texts[0].c_str(), pointers(texts).data(), pointers(surroundings).data());
  return 127;
}

// A row of the system's table of connections.
struct EditingServer::Socket {
  // The table names no process; the inode is what links a row to a descriptor.
  unsigned local = 0, local_port = 0, remote = 0, remote_port = 0, state = 0;
  unsigned long inode = 0;
  static constexpr unsigned kEstablished = 1, kListening = 10;
};

EditingServer::EditingServer(base::ChildProcess process, const ServerFiles& files,
                             base::SecretBytes key)
    : process_(std::move(process)),
      program_(files.program),
      model_(files.model),
      key_(std::move(key)) {}

std::expected<EditingServer, Failure> EditingServer::start(const ServerFiles& files,
                                                           const base::OperationBudget& budget) {
  std::error_code error;
  ServerFiles found = files;
  // Links are resolved because check_running compares this path with /proc/.../exe, which names
  // the real file. The model is looked up only after a success, or its call would overwrite the
  // error.
  found.program = fs::canonical(files.program, error);
  if (!error) found.model = fs::canonical(files.model, error);
  if (error) return std::unexpected(Failure::InstallInvalid);
  if (auto failure = ended(budget)) return std::unexpected(*failure);

  std::string key = base::to_hex(base::random_bytes<32>());
  // The order matters: behind the role's name become_editing_server expects our process ID, the
  // program and its arguments.
  base::ChildOptions options{
      .program = files.launcher,
      .arguments = {kEditingServerRole, std::to_string(getpid()), found.program},
      .environment = {{kKeyVariable, key}},
      .folder = "/"};
  for (std::string& each : server_arguments(found)) options.arguments.push_back(std::move(each));
  auto process = base::ChildProcess::start(options);
  // The secret is copied before both texts are wiped, and they are wiped before the check for
  // failure, so that it happens on either path.
  base::SecretBytes secret = base::secret_copy(base::as_bytes(key));
  for (std::string* copy : {&key, &*options.environment[0].second}) {
    base::wipe(copy->data(), copy->size());
  }
  if (!process) return std::unexpected(Failure::ServerUnavailable);
  return EditingServer(std::move(*process), found, std::move(secret));
}

// Empty while the process runs. Even an orderly end is a failure here, as ServerUnavailable.
std::optional<Failure> EditingServer::its_end() {
  const auto end = process_.poll();
  if (!end) return {};
  return end->success() ? Failure::ServerUnavailable : Failure::ServerCrashed;
}

bool EditingServer::has_crashed() {
  // Its connections break a moment before it has ended.
  const auto end = process_.wait(base::OperationBudget::lasting(500ms));
  return end && !end->success();
}

// Right after start() the link may still name the launcher, which gives Unreachable; so
// wait_for_port comes first.
std::expected<void, Failure> EditingServer::check_running() {
  std::error_code error;
  const fs::path running =
      fs::read_symlink("/proc/" + std::to_string(process_.pid()) + "/exe", error);
  // Asked before `error` is looked at: a process that has ended has no readable link, and its end
  // is the better answer.
  if (auto failure = its_end()) return std::unexpected(*failure);
  if (error || running != program_) return std::unexpected(Failure::Unreachable);
  return {};
}

std::expected<std::vector<EditingServer::Socket>, Failure> EditingServer::sockets() const {
  std::set<unsigned long> held;
  std::error_code error;
  for (fs::directory_iterator entry("/proc/" + std::to_string(process_.pid()) + "/fd", error), end;
       !error && entry != end; entry.increment(error)) {
    std::error_code closed;  // meanwhile
    // A descriptor closed since the listing gives an empty path, which the pattern below passes
    // over, like files and pipes.
    const std::string target = fs::read_symlink(entry->path(), closed);
    unsigned long inode = 0;
    if (std::sscanf(target.c_str(), "socket:[%lu]", &inode) == 1) held.insert(inode);
  }
  if (error) return std::unexpected(Failure::Unreachable);

  std::vector<Socket> found;
  for (const bool is_ipv6 : {false, true}) {
    std::ifstream table(is_ipv6 ? "/proc/net/tcp6" : "/proc/net/tcp");
    // A system without IPv6 has no tcp6 table, so only the other one is required.
    if (!table && !is_ipv6) return std::unexpected(Failure::Unreachable);
    for (std::string line; std::getline(table, line);) {
      Socket row;
      constexpr char kRow[] = " %*u: %x:%x %x:%x %x %*x:%*x %*x:%*x %*x %*u %*u %lu";
      constexpr char kRow6[] = " %*u: %*32c:%*x %*32c:%*x %*x %*x:%*x %*x:%*x %*x %*u %*u %lu";
      const int fields = is_ipv6
                             ? std::sscanf(line.c_str(), kRow6, &row.inode)
                             : std::sscanf(line.c_str(), kRow, &row.local, &row.local_port,
                                           &row.remote, &row.remote_port, &row.state, &row.inode);
      // The heading of the table yields no fields and is dropped here, as are the sockets of other
      // processes.
      if (fields != (is_ipv6 ? 1 : 6) || !held.contains(row.inode)) continue;
      // The lowest byte of the number is the first of the address: 0100007F ends in 7F, which is
      // 127. Zero means that there is no other end yet.
      const bool is_remote = row.remote != 0 && (row.remote & 0xFF) != 127;
      if (is_ipv6 || row.local != kLoopback || (row.state != Socket::kListening && is_remote)) {
        return std::unexpected(Failure::Unreachable);
      }
      found.push_back(row);
    }
  }
  return found;
}

std::expected<std::uint16_t, Failure> EditingServer::wait_for_port(
    const base::OperationBudget& budget) {
  while (true) {
    if (auto failure = ended(budget)) return std::unexpected(*failure);
    if (auto failure = its_end()) return std::unexpected(*failure);
    const auto rows = sockets();
    // If the process ended during the reading, that is reported rather than the unreadable table.
    if (!rows) return std::unexpected(its_end().value_or(rows.error()));
    std::optional<std::uint16_t> port;
    for (const Socket& row : *rows) {
      if (row.state != Socket::kListening) continue;
      // A second listening socket would leave open which port is meant.
      if (port || row.local_port == 0) return std::unexpected(Failure::Unreachable);
      port = row.local_port;
    }
    if (port) return *port;
    budget.sleep_for(20ms);
  }
}

std::expected<void, Failure> EditingServer::wait_until_accepted(
    std::uint16_t port, std::uint16_t our_port, const base::OperationBudget& budget) {
  while (true) {
    if (auto failure = ended(budget)) return std::unexpected(*failure);
    if (auto running = check_running(); !running) return running;
    const auto rows = sockets();
    if (!rows) return std::unexpected(its_end().value_or(rows.error()));
    for (const Socket& row : *rows) {
      // Seen from the server, its local port is the one we connected to and the remote port is
      // ours. A connection still waiting to be accepted has no descriptor in the process, so
      // sockets() doesn't list it and the loop goes on.
      if (row.state == Socket::kEstablished && row.local_port == port && row.remote == kLoopback &&
          row.remote_port == our_port) {
        return {};
      }
    }
    budget.sleep_for(5ms);
  }
}

}  // namespace quillvox::editor
