// Inside the text store a failure is thrown; every public function answers it as its error value.
#pragma once

#include <exception>
#include <expected>
#include <string>
#include <type_traits>

#include "base/log.h"
#include "base/sqlite.h"
#include "spool/text_artifact.h"

namespace quillvox::spool {

// Turns failures inside the text store into error values. `require` throws the error that is to be
// answered, and `answer_text` runs the body of a public function and catches what leaves it.
// Database errors come back as Sqlite and other standard exceptions as Io, both with a line in the
// log.
struct TextFailure {
  TextArtifactError error;
};

inline void require(bool condition, TextArtifactError otherwise) {
  if (!condition) throw TextFailure{otherwise};
}

template <class Body>
auto answer_text(Body body) -> std::expected<std::invoke_result_t<Body>, TextArtifactError> {
  auto log = [](const char* reason) {
    base::log_diagnostic(base::LogLevel::Error, std::string("Stored text: ") + reason);
  };
  try {
    if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
      body();
      return {};
    } else {
      return body();
    }
  } catch (const TextFailure& failure) {
    // Not logged: the body chose this answer itself.
    return std::unexpected(failure.error);
  } catch (const base::SqliteError& error) {
    log(error.what());
    return std::unexpected(TextArtifactError::Sqlite);
  } catch (const std::exception& error) {
    log(error.what());
    return std::unexpected(TextArtifactError::Io);
  }
}

}  // namespace quillvox::spool
