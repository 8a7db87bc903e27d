// Inside this folder a failure is thrown, as the SQLite wrapper does it; every public function
// answers it as its error value.
#pragma once

#include <exception>
#include <expected>
#include <string>
#include <type_traits>

#include "base/log.h"
#include "base/sqlite.h"

namespace quillvox::base {

template <class Error>
struct Failure {
  Error error;
};

template <class Error>
[[noreturn]] void fail(Error error) {
  throw Failure<Error>{error};
}

template <class Error>
void require(bool condition, Error otherwise) {
  if (!condition) fail(otherwise);
}

// Runs the body of a public function. `what` names the store in the log: while its database is
// damaged nobody can dictate, until somebody moves that file away.
template <class Error, class Body>
auto answer(const std::string& what, Body body)
    -> std::expected<std::invoke_result_t<Body>, Error> {
  auto log = [&what](const std::exception& error) {
    base::log_diagnostic(base::LogLevel::Error, what + ": " + error.what());
  };
  try {
    if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
      body();
      return {};
    } else {
      return body();
    }
  } catch (const Failure<Error>& failure) {
    return std::unexpected(failure.error);
  } catch (const base::SqliteError& error) {
    log(error);
    return std::unexpected(Error::Sqlite);
  } catch (const std::exception& error) {  // out of memory, out of threads
    log(error);
    return std::unexpected(Error::Io);
  }
}

}  // namespace quillvox::base
