// Inside this folder a failure is thrown, as the SQLite wrapper does it; every public function
// answers it as its error value.
#pragma once

#include <exception>
#include <expected>
#include <filesystem>
#include <string>
#include <type_traits>
#include <utility>

#include "base/files.h"
#include "base/log.h"
#include "base/sqlite.h"
#include "spool/recording_spool.h"

namespace quillvox::spool {

struct SpoolFailure {
  SpoolError error;
};

[[noreturn]] inline void fail(SpoolError error) {
  throw SpoolFailure{error};
}

inline void require(bool condition, SpoolError otherwise) {
  if (!condition) fail(otherwise);
}

inline SpoolError spool_error_from(base::FileError error) {
  switch (error) {
    case base::FileError::Link:
    case base::FileError::WrongKind:
      return SpoolError::Corrupt;
    case base::FileError::NoSpace:
      return SpoolError::InsufficientSpace;
    case base::FileError::Busy:
      return SpoolError::Busy;
    default:
      return SpoolError::Io;
  }
}

// The value of a file operation.
template <class T>
T need(std::expected<T, base::FileError> result) {
  if (!result) fail(spool_error_from(result.error()));
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

template <class T>
T need(std::expected<T, SpoolError> result) {
  if (!result) fail(result.error());
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// Runs the body of a public function. The log names the spool: while its database is damaged or
// foreign nobody can dictate, until somebody moves that file away.
template <class Body>
auto answer(const std::filesystem::path& root, Body body)
    -> std::expected<std::invoke_result_t<Body>, SpoolError> {
  auto log = [&root](std::string_view reason) {
    base::log_diagnostic(base::LogLevel::Error,
                         "Recording spool in " + root.string() + ": " + std::string(reason));
  };
  try {
    if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
      body();
      return {};
    } else {
      return body();
    }
  } catch (const SpoolFailure& failure) {
    if (failure.error == SpoolError::Foreign) log(spool_error_text(failure.error));
    return std::unexpected(failure.error);
  } catch (const base::SqliteError& error) {
    log(error.what());
    return std::unexpected(SpoolError::Sqlite);
  } catch (const std::exception& error) {  // out of memory, out of threads
    log(error.what());
    return std::unexpected(SpoolError::Io);
  }
}

}  // namespace quillvox::spool
