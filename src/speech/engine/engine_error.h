// How an engine, or a detector, says what went wrong.
#pragma once

#include <cstdint>
#include <expected>
#include <string>

namespace quillvox::engine {

enum class EngineStatus : std::uint8_t {
  InvalidArgument = 1,
  NotImplemented = 2,
  FileNotFound = 3,
  LoadFailed = 4,
  Backend = 8,  // the device failed: this alone costs a worker its life
  Unsupported = 12,
  Aborted = 13,
};

struct EngineError {
  EngineStatus status;
  std::string operation;  // what was being done, as in "run"
  std::string reason;

  bool operator==(const EngineError&) const = default;

  std::string text() const;  // "unsupported request: run: no such language (status 12)"
};

template <class T>
using EngineResult = std::expected<T, EngineError>;

}  // namespace quillvox::engine
