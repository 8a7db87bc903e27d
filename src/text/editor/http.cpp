/*
 * Sends one request to the editing server over a loopback connection of its own and gives back the
 * body of the answer. Before anything is written, the budget and the server process are checked
 * and the server must have accepted this very connection, because the request carries the key and
 * the user's text. The head of the answer is then read up to its blank line and parsed strictly,
 * and the body is read to exactly the length announced. The socket never blocks; the waiting is
 * done in poll, in slices that the budget hands out.
 */
#include "text/editor/http.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "base/ascii.h"
#include "base/records.h"

namespace quillvox::editor {
namespace {

using base::SecretBytes;
using std::string_view;

// In bytes. The head's limit includes its blank line, the body's holds for requests and answers
// alike, and a piece is the most that one recv takes.
constexpr std::size_t kLongestHead = 8192, kLongestBody = 524288, kPiece = 4096;

struct Path {
  string_view method, path;
};
// Indexed by the value of Endpoint, so the order here must be that of the enumeration.
constexpr Path kPaths[] = {{"GET", "/health"},    {"GET", "/props"},
                           {"GET", "/v1/models"}, {"POST", "/apply-template"},
                           {"POST", "/tokenize"}, {"POST", "/completion"}};

struct ErrorDetails {
  std::int32_t code = 0;
  std::string message;
};
RECORD(ErrorDetails, FIELD(code), FIELD(message))
struct ErrorBody {
  // The shape is {"error": {"code": 500, "message": "..."}}.
  ErrorDetails error;
};
RECORD(ErrorBody, FIELD(error))

bool tells_of_gpu(base::ByteView body) {
  // The message must be one of these names exactly; a longer text that contains one doesn't count.
  const auto error = records::from_json<ErrorBody>(base::as_text(body));
  return error && error->error.code == 500 &&
         (error->error.message == "VK_ERROR_OUT_OF_DEVICE_MEMORY" ||
          error->error.message == "VK_ERROR_DEVICE_LOST");
}

// A connection whose every wait ends with the budget.
class Connection {
 public:
  // Keeps a reference, so the budget must outlive the connection.
  explicit Connection(const base::OperationBudget& budget) : budget_(budget) {}

  // Answers our own port.
  std::expected<std::uint16_t, Failure> open(std::uint16_t port) {
    // Non-blocking, so that only wait() ever waits; close-on-exec, so that programs started
    // meanwhile don't inherit the connection.
    socket_ = base::FileDescriptor(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    sockaddr_in address{.sin_family = AF_INET,
                        .sin_port = htons(port),
                        .sin_addr = {htonl(INADDR_LOOPBACK)},
                        .sin_zero = {}};
    auto* const plain = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (connect(socket_.get(), plain, size) != 0) {
      // EINPROGRESS is the usual answer of a non-blocking socket: the attempt goes on, and the
      // socket becomes writable when it has ended.
      if (errno != EINPROGRESS) return std::unexpected(Failure::TransportFailed);
      if (auto waited = wait(POLLOUT); !waited) return std::unexpected(waited.error());
    }
    int error = 0;
    socklen_t length = sizeof error;
    // Writable means only that the attempt is over; SO_ERROR says whether it succeeded.
    // getsockname then overwrites the address with our own end, whose port is returned.
    if (getsockopt(socket_.get(), SOL_SOCKET, SO_ERROR, &error, &length) != 0 || error != 0 ||
        getsockname(socket_.get(), plain, &size) != 0) {
      return std::unexpected(Failure::TransportFailed);
    }
    return ntohs(address.sin_port);
  }

  std::expected<void, Failure> send(base::ByteView bytes) {
    while (!bytes.empty()) {
      if (auto waited = wait(POLLOUT); !waited) return waited;
      // May take only a part, and the loop sends the rest. MSG_NOSIGNAL turns a broken connection
      // into an error where SIGPIPE would otherwise end the program.
      const ssize_t sent = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (sent > 0) {
        bytes = bytes.subspan(static_cast<std::size_t>(sent));
      } else if (sent == 0 || !may_try_again()) {
        return std::unexpected(Failure::TransportFailed);
      }
    }
    return {};
  }

  // Appends at most that many bytes, and at least one.
  std::expected<void, Failure> receive(SecretBytes& bytes, std::size_t most) {
    // The most must not be 0: recv would then give 0, which reads as a closed connection.
    while (true) {
      if (auto waited = wait(POLLIN); !waited) return waited;
      const std::size_t before = bytes.size();
      bytes.resize(before + std::min(most, kPiece));
      const ssize_t got = recv(socket_.get(), bytes.data() + before, bytes.size() - before, 0);
      // Cuts the buffer back to what came; an error (-1) adds nothing. The errno of recv is read
      // only after this, so nothing here may change it.
      bytes.resize(before + static_cast<std::size_t>(std::max<ssize_t>(got, 0)));
      if (got > 0) return {};
      // 0 means that the other side has closed while bytes were still expected.
      if (got == 0 || !may_try_again()) return std::unexpected(Failure::TransportFailed);
    }
  }

 private:
  static bool may_try_again() { return errno == EAGAIN || errno == EINTR; }
  std::expected<void, Failure> wait(short what) {
    while (true) {
      const auto pause = budget_.next_wait();
      // Without a further wait the budget is over; if its status doesn't say why, it counts as the
      // deadline.
      if (!pause) return std::unexpected(ended(budget_).value_or(Failure::DeadlinePassed));
      pollfd ready{socket_.get(), what, 0};
      // Rounded up: 0.3 ms would otherwise become 0, and the loop would spin without sleeping.
      const auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(*pause);
      // An error or a hang-up also counts as ready, and the next call on the socket reports it. A
      // timeout or an interruption goes round again and asks the budget anew.
      if (poll(&ready, 1, static_cast<int>(milliseconds.count())) > 0) return {};
    }
  }

  const base::OperationBudget& budget_;
  base::FileDescriptor socket_;
};

struct Head {
  int status = 0;
  std::size_t length = 0;  // of the body
};

string_view trim(string_view text) {
  const std::size_t start = text.find_first_not_of(" \t");
  return start == text.npos ? "" : text.substr(start, text.find_last_not_of(" \t") - start + 1);
}

// We know who writes it: whatever that one would never write isn't from them.
std::optional<Head> parse_head(string_view text) {
  if (std::ranges::any_of(text, [](unsigned char each) { return each >= 128; })) return {};
  // Needs a line end in what is left. The caller passes the head with its blank line, so there is
  // one until just "\r\n" remains, which ends the loop below.
  const auto next_line = [&] {
    const std::size_t end = text.find("\r\n");
    const string_view line = text.substr(0, end);
    text.remove_prefix(end + 2);
    return line;
  };
  Head head;
  const string_view status = next_line();
  // The whole line is compared, so another version, status or wording leaves 0 and is turned down.
  if (status == "HTTP/1.1 200 OK") head.status = 200;
  if (status == "HTTP/1.1 500 Internal Server Error") head.status = 500;
  if (status == "HTTP/1.1 503 Service Unavailable") head.status = 503;
  if (head.status == 0) return {};

  bool has_type = false, has_length = false;
  while (text != "\r\n") {
    const string_view line = next_line();
    const std::size_t colon = line.find(':');
    if (colon == line.npos || colon == 0) return {};
    const std::string name = base::lower_ascii(line.substr(0, colon));
    const string_view value = trim(line.substr(colon + 1));
    // A blank isn't allowed in a name, which also turns down "Content-Length : 5" and lines that
    // continue the one before.
    if (name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") != name.npos ||
        std::ranges::any_of(
            value, [](char each) { return (each < ' ' && each != '\t') || each == 127; })) {
      return {};
    }
    if (name == "content-type") {
      const std::string type = base::lower_ascii(value);
      if (has_type || (type != "application/json" && type != "application/json; charset=utf-8")) {
        return {};
      }
      has_type = true;
    } else if (name == "content-length") {
      // The whole value must be a number that fits: "12x", "-1" and an empty value fail. A second
      // length is turned down even if it is the same.
      const auto [end, error] =
          std::from_chars(value.data(), value.data() + value.size(), head.length);
      if (has_length || error != std::errc() || end != value.data() + value.size()) return {};
      has_length = true;
    } else if (name == "transfer-encoding" || name == "content-encoding" || name == "location" ||
               name == "upgrade" || name == "trailer") {
      // With these the length might not count the plain bytes that follow, or the answer would lie
      // elsewhere. Other headers are passed over.
      return {};
    }
  }
  // Both headers are required, and the length is limited before the caller reads that much.
  if (!has_type || !has_length || head.length > kLongestBody) return {};
  return head;
}

}  // namespace

std::expected<SecretBytes, Failure> send_request(EditingServer& server, std::uint16_t port,
                                                 Endpoint endpoint, base::ByteView body,
                                                 const base::OperationBudget& budget) {
  if (body.size() > kLongestBody) return std::unexpected(Failure::Malformed);
  if (auto failure = ended(budget)) return std::unexpected(*failure);
  if (auto running = server.check_running(); !running) return std::unexpected(running.error());
  Connection connection(budget);
  const auto our_port = connection.open(port);
  if (!our_port) return std::unexpected(our_port.error());
  // Must stay before the first send: the two ports identify the connection, and the key may go
  // only to the server that we started.
  if (auto accepted = server.wait_until_accepted(port, *our_port, budget); !accepted) {
    return std::unexpected(accepted.error());
  }

  SecretBytes request;
  const auto add = [&](string_view text) {
    request.insert(request.end(), text.begin(), text.end());
  };
  const auto [method, path] = kPaths[int(endpoint)];
  add(method);
  add(" ");
  add(path);
  add(" HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(port) + "\r\nAuthorization: Bearer ");
  add(base::as_text(server.key()));
  // Each call opens its own connection, so the server needn't keep it. The end of the answer is
  // still found by its length, not by the closing.
  add("\r\nContent-Type: application/json\r\nContent-Length: " + std::to_string(body.size()) +
      "\r\nConnection: close\r\n\r\n");
  add(base::as_text(body));
  if (auto sent = connection.send(request); !sent) return std::unexpected(sent.error());

  constexpr string_view kEnd = "\r\n\r\n";
  SecretBytes answer;
  std::size_t head_end = string_view::npos;
  while (head_end == string_view::npos) {
    if (answer.size() > kLongestHead) return std::unexpected(Failure::Malformed);
    if (auto got = connection.receive(answer, kPiece); !got) return std::unexpected(got.error());
    // Searched from the start each time, as the blank line may be split between two pieces.
    head_end = base::as_text(answer).find(kEnd);
  }
  head_end += kEnd.size();
  // Checked again, because the last piece may go beyond the limit: 8192 bytes without an end still
  // allow another 4096.
  const auto head = head_end <= kLongestHead ? parse_head(base::as_text(answer).substr(0, head_end))
                                             : std::nullopt;
  // Only after parsing, which reads these bytes. What remains is the start of the body that came
  // along with the head.
  answer.erase(answer.begin(), answer.begin() + static_cast<std::ptrdiff_t>(head_end));
  if (!head || answer.size() > head->length) return std::unexpected(Failure::Malformed);
  while (answer.size() < head->length) {
    // Asks for no more than is missing, so the body can't outgrow its announced length.
    if (auto got = connection.receive(answer, head->length - answer.size()); !got) {
      return std::unexpected(got.error());
    }
  }

  if (auto failure = ended(budget)) return std::unexpected(*failure);
  if (head->status == 200) return answer;
  // A 503 means loading only where health was asked for; elsewhere it is Malformed, as is a 500
  // that doesn't tell of the graphics processor during a completion.
  if (head->status == 503 && endpoint == Endpoint::Health) {
    return std::unexpected(Failure::ServerLoading);
  }
  return std::unexpected(head->status == 500 && endpoint == Endpoint::Completion &&
                                 tells_of_gpu(answer)
                             ? Failure::GpuFailure
                             : Failure::Malformed);
}

}  // namespace quillvox::editor
