/*
 * Sees to it that one copy of the program runs per runtime folder and per data folder. Whoever
 * gets the lock in the runtime folder is the running copy and listens on a socket next to it; a
 * later start sends its arguments there as JSON and is done once a single byte comes back. Threads
 * from serve or make_way wait for such starts. When another version takes over, hand_down and
 * handed_down pass both locks and the socket on as open files, named in an environment variable,
 * so that no other start can slip in between.
 */
#include "program/single_instance.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>

#include "base/budget.h"
#include "base/data_folders.h"
#include "base/log.h"
#include "base/product.h"
#include "base/records.h"
#include "base/thread.h"

namespace quillvox::program {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

// In bytes, 1,048,576 of them; hear drops a connection that sends more.
constexpr std::uint64_t kLongestMessage = 1 << 20;
constexpr auto kPatience = 10s;  // for a running copy that doesn't answer

// A path in the file system's form for sockets; folders below 90 characters fit.
std::optional<sockaddr_un> socket_address(const fs::path& folder) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  std::string path = folder / (std::string(base::kApplicationIdentifier) + ".socket");
  // A path as long as the array is refused, too, because the ending zero needs a place. With the
  // 108 bytes that Linux has, 107 characters fit. The array starts out zeroed, so the copy needs
  // no zero of its own.
  if (path.size() >= sizeof address.sun_path) return {};
  std::memcpy(address.sun_path, path.data(), path.size());
  return address;
}

base::FileDescriptor new_socket() {
  return base::FileDescriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
}

std::string unusable(const fs::path& data, base::FileError error) {
  return "The data folder " + data.string() +
         " can't be used: " + std::string(base::file_error_text(error)) + ".";
}

// After this time a read fails instead of waiting on.
void set_patience(const base::FileDescriptor& socket, std::chrono::seconds time) {
  timeval patience{.tv_sec = time.count(), .tv_usec = 0};
  setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
}

// The running copy may still be starting, or may just be ending: then nobody answers yet, or ever.
bool hand_over(const sockaddr_un& address, const SingleInstance::Arguments& arguments,
               const base::OperationBudget& budget) {
  do {
    // A new socket for each try, since one that has been connected can't be used for another
    // connection.
    auto connection = new_socket();
    set_patience(connection, kPatience);
    if (connect(connection.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) ==
        0) {
      if (!base::write_all(connection.get(), base::as_bytes(records::to_json(arguments))))
        return false;
      // Ends the sending half only. That is how hear knows that the message is complete; the other
      // half stays open for the answer.
      shutdown(connection.get(), SHUT_WR);
      char taken = 0;
      // Only this byte means that the arguments were taken. If the connection ends or the time
      // runs out without it, the next round tries again.
      if (read(connection.get(), &taken, 1) == 1) return true;
    }
  } while (budget.sleep_for(20ms));
  return false;
}

// All of it in this time: who sends a byte now and then mustn't keep others waiting.
std::optional<base::Bytes> hear(const base::FileDescriptor& connection,
                                const base::OperationBudget& budget) {
  base::Bytes message;
  // Without an answer from next_wait the time is up, and the part that has arrived is dropped.
  while (const auto wait = budget.next_wait()) {
    pollfd waiting{connection.get(), POLLIN, 0};
    // Rounded up: 0.4 ms would become 0, and poll would return at once, over and over, until the
    // time is up.
    const auto patience = std::chrono::ceil<std::chrono::milliseconds>(*wait);
    if (poll(&waiting, 1, int(patience.count())) <= 0) continue;
    std::uint8_t part[4096];
    const ssize_t size = read(connection.get(), part, sizeof part);
    // The sender has ended its half, so this is the whole message, and the only way to return one.
    if (size == 0) return message;
    // Checked before the part is added, so the message never grows beyond the limit.
    if (size < 0 || message.size() + std::size_t(size) > kLongestMessage) return {};
    message.insert(message.end(), part, part + size);
  }
  return {};
}

void answer(base::FileDescriptor connection,
            const std::function<void(const SingleInstance::Arguments&)>& take) {
  ucred peer{};
  socklen_t size = sizeof peer;
  // The kernel vouches for the peer's user. Anyone but our own user is dropped without an answer.
  if (getsockopt(connection.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 ||
      peer.uid != geteuid())
    return;
  const auto message = hear(connection, base::OperationBudget::lasting(2s));
  if (!message) return;
  // What can't be read as arguments gets no byte either, so its sender doesn't take it for done.
  auto arguments = records::from_json<SingleInstance::Arguments>(base::as_text(*message));
  if (!arguments) return;
  // One that has waited for too long has told its user so; its words count no more.
  if (!base::write_all(connection.get(), base::as_bytes("1"))) return;
  // The sender has its answer and needn't wait for whatever take does.
  connection.close();
  take(*arguments);
}

std::expected<base::FileLock, std::string> lock_data(const fs::path& data) {
  // A second lock besides the one in the runtime folder: two sessions may have runtime folders of
  // their own and still share the data.
  auto lock = base::FileLock::take(data / "in-use.lock");
  if (lock) return std::move(*lock);
  if (lock.error() == base::FileError::Busy) {
    return std::unexpected(std::string(base::kVisibleName) +
                           " is already running with the data in " + data.string() +
                           ", perhaps in another session. End it there first.");
  }
  return std::unexpected(unusable(data, lock.error()));
}

// The numbers of three open files: the lock, the socket, the data's lock. Versions tell each other
// so; the form stays.
constexpr char kHandedDown[] = "QUILLVOX_INSTANCE";

}  // namespace

fs::path runtime_folder() {
  // Only an absolute path counts. Otherwise the folder gets the user's number, such as
  // quillvox-1000 in the temporary folder, so that users don't meet in it.
  if (const char* folder = std::getenv("XDG_RUNTIME_DIR"); folder && *folder == '/') return folder;
  return fs::temp_directory_path() / ("quillvox-" + std::to_string(geteuid()));
}

void SingleInstance::hand_down() const {
  std::string files;
  // The order is the one in which handed_down reads them: with descriptors 5, 6 and 7 the text is
  // "5 6 7 ".
  for (const int file : {lock_.descriptor(), socket_.get(), data_lock_.descriptor()}) {
    // Clears the close-on-exec flag; with it, the files would be closed when the next program
    // starts.
    fcntl(file, F_SETFD, 0);
    files += std::to_string(file) + " ";
  }
  setenv(kHandedDown, files.c_str(), 1);
}

std::unique_ptr<SingleInstance> SingleInstance::handed_down(const fs::path& data) {
  const char* files = std::getenv(kHandedDown);
  int numbers[3];
  // Fewer than three numbers count as nothing handed down, and claim goes the usual way.
  if (!files || std::sscanf(files, "%d %d %d", &numbers[0], &numbers[1], &numbers[2]) != 3)
    return {};
  // Processes started from here would otherwise inherit the variable and take the numbers for
  // files of their own. The flag that hand_down cleared is set again for the same reason.
  unsetenv(kHandedDown);
  for (const int file : numbers) fcntl(file, F_SETFD, FD_CLOEXEC);
  const auto kind = base::FileLock::Kind::Exclusive;
  auto lock = base::FileLock::take(base::FileDescriptor(numbers[0]), kind);
  auto data_lock = base::FileLock::take(base::FileDescriptor(numbers[2]), kind);
  if (!lock || !data_lock) return {};
  return std::unique_ptr<SingleInstance>(new SingleInstance(
      std::move(*lock), base::FileDescriptor(numbers[1]), data, std::move(*data_lock)));
}

SingleInstance::Claim SingleInstance::claim(const fs::path& folder, const fs::path& data_folder,
                                            const Arguments& arguments) {
  // An error is kept for later and not returned yet: a start that only hands over its arguments
  // doesn't need the data folder.
  const auto data = base::make_own_folder(data_folder);
  if (data) {
    if (auto place = handed_down(*data)) return place;
  }
  // One in a place that is open to all may be somebody else's trap.
  const auto made = base::make_own_folder(folder);
  auto address = made ? socket_address(*made) : std::nullopt;
  if (!address) return std::unexpected("The folder " + folder.string() + " can't be used.");
  auto budget = base::OperationBudget::lasting(kPatience);
  do {
    // The lock decides who is the running copy, not the socket, whose file may outlive its owner.
    auto lock = base::FileLock::take(*made / (std::string(base::kApplicationIdentifier) + ".lock"));
    if (lock) {
      if (!data) return std::unexpected(unusable(data_folder, data.error()));
      auto data_lock = lock_data(*data);
      if (!data_lock) return std::unexpected(data_lock.error());
      auto socket = new_socket();
      // bind would fail if the file were still there. Only the holder of the lock gets here, so it
      // isn't the socket of a running copy.
      unlink(address->sun_path);  // what a copy that crashed left behind
      // Not a reason to give up: this copy works, but later starts can't hand their arguments to
      // it.
      if (bind(socket.get(), reinterpret_cast<const sockaddr*>(&*address), sizeof *address) != 0 ||
          listen(socket.get(), 16) != 0) {
        base::log_diagnostic(base::LogLevel::Error, "later starts can't reach this one");
      }
      return std::unique_ptr<SingleInstance>(
          new SingleInstance(std::move(*lock), std::move(socket), *data, std::move(*data_lock)));
    }
    // Half a second for reaching the other copy, then the lock is tried again, as that copy may
    // have ended meanwhile. Null tells the caller that the arguments were taken.
    if (hand_over(*address, arguments, budget.child(std::chrono::steady_clock::now() + 500ms)))
      return nullptr;
  } while (budget.may_continue());
  return std::unexpected("It is running already, but doesn't answer.");
}

SingleInstance::SingleInstance(base::FileLock lock, base::FileDescriptor socket, fs::path data,
                               base::FileLock data_lock)
    : lock_(std::move(lock)),
      socket_(std::move(socket)),
      data_(std::move(data)),
      data_lock_(std::move(data_lock)) {}

bool SingleInstance::wait_for_start(const std::stop_token& stop) const {
  // poll knows nothing of the stop token and has no time limit here, so a request to stop has to
  // arrive as an event on a second descriptor.
  base::FileDescriptor end{eventfd(0, EFD_CLOEXEC)};
  std::stop_callback wake(stop, [&] { eventfd_write(end.get(), 1); });
  pollfd waiting[] = {{socket_.get(), POLLIN, 0}, {end.get(), POLLIN, 0}};
  while (!stop.stop_requested()) {
    // If a start and the request to stop come together, the start wins.
    if (poll(waiting, 2, -1) > 0 && waiting[0].revents) return true;
  }
  return false;
}

// The thread uses this object, which must outlive it. Connections are answered one after another,
// which is why hear gives each only a limited time.
std::jthread SingleInstance::serve(std::function<void(const Arguments&)> started_again) const {
  return base::start_thread("second-start", [this, started_again](std::stop_token stop) {
    while (wait_for_start(stop)) {
      base::FileDescriptor connection(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
      if (connection) answer(std::move(connection), started_again);
    }
  });
}

// Reports the first start and ends. The connection isn't accepted here, so it stays in the
// socket's queue.
std::jthread SingleInstance::make_way(std::function<void()> wanted) const {
  return base::start_thread("second-start", [this, wanted](std::stop_token stop) {
    if (wait_for_start(stop)) wanted();
  });
}

}  // namespace quillvox::program
