// The one door to the outside: nothing else here speaks to another computer.
//
// An address begins with https://, with file:// for what this computer and its network hold, or
// with http:// where this computer itself answers. `fetch` asks for something small, `download`
// (download.h) brings a file, and both are built on `exchange`. All of them block. Stopping the
// budget ends them within milliseconds, and its deadline is the limit for the whole exchange.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <string>
#include <vector>

#include "base/budget.h"
#include "base/bytes.h"
#include "system/network/head.h"

namespace quillvox::network {

enum class Trouble : std::uint8_t {
  Offline,      // nobody can be reached there
  Interrupted,  // cut off, silent, or too late
  Server,       // it refuses, has no such thing, isn't trusted, or speaks another language
  Content,      // something else came than was asked for
  SignIn,       // only who has signed in gets it
  NoSpace,
  Storage,
  Stopped,  // the budget was
};

struct Failure {
  Trouble kind;
  std::string text;        // for the log
  bool timed_out = false;  // where it was Offline or Interrupted
  long status = 0;         // the server's, where a download was refused with one
};
using Done = std::expected<void, Failure>;

// Each is sent once. Whatever the server says to it is an answer.
struct Request {
  std::string url;
  base::SecretBytes body = {};            // with one it is a POST
  base::SecretBytes token = {};           // of whoever asks: "Authorization: Bearer …"
  std::vector<std::string> headers = {};  // "Name: value", no secrets
  std::string authority = {};  // PEM: only whom it vouches for. None: the system's authorities
  bool redirects = false;      // are followed
  std::uint64_t first = 0;     // the byte to begin with; a server may ignore it
  std::chrono::milliseconds connecting{15'000};  // at most
  std::chrono::milliseconds silence{60'000};     // in which nothing comes or goes
};

// Whoever answers a failure ends the exchange with it.
struct Receiver {
  std::function<Done(const Head&)> head;     // once, before any data
  std::function<Done(base::ByteView)> data;  // piece by piece
  std::function<void()> tick = [] {};        // every 100 ms or more often
};
Done exchange(const Request& request, const base::OperationBudget& budget,
              const Receiver& receiver);

struct Answer : Head {
  base::SecretBytes body;  // it may hold tokens
};
// An answer with more than `largest` bytes is a failure.
std::expected<Answer, Failure> fetch(const Request& request, std::uint64_t largest,
                                     const base::OperationBudget& budget);

// "https://host", with its port where that isn't the usual one. None: it is no address, or
// somebody's name stands in it.
std::optional<std::string> origin_of(const std::string& url);

}  // namespace quillvox::network
