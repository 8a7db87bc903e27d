/*
 * Puts an error into one line: the kind of failure, what was being done, the reason, and the
 * number of the status.
 */
#include "speech/engine/engine_error.h"

namespace quillvox::engine {
namespace {

const char* prefix(EngineStatus status) {
  switch (status) {
    case EngineStatus::InvalidArgument:
      return "invalid argument: ";
    case EngineStatus::NotImplemented:
      return "not implemented by this model: ";
    case EngineStatus::FileNotFound:
      return "model file not found: ";
    case EngineStatus::LoadFailed:
      return "model load failed: ";
    case EngineStatus::Backend:
      return "backend error: ";
    case EngineStatus::Unsupported:
      return "unsupported request: ";
    case EngineStatus::Aborted:
      return "operation aborted: ";
  }
  // Reached only by a number that has no enumerator; text() then starts with the operation and
  // still shows the number.
  return "";
}

}  // namespace

std::string EngineError::text() const {
  return prefix(status) + operation + ": " + reason + " (status " +
         std::to_string(static_cast<int>(status)) + ")";
}

}  // namespace quillvox::engine
