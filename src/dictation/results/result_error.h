// Why an operation on a result failed.
#pragma once

#include <cstdint>
#include <string_view>

#include "store/profile/refused.h"

namespace quillvox::results {

struct ResultError {
  enum Kind : std::uint8_t {
    NotFound,       // no such result for this session, or its time in the history is over
    StaleRevision,  // it has changed since the caller read it
    InvalidUndo,
    InvalidSpan,
    InvalidVariant,  // it has no prepared text
    IntegrationUnavailable,
    InvalidClipboardText,  // a text that no clipboard can carry
    ClipboardNative,
    ResultStorage,  // disk, database or sealing, or a value that no result can have
  };

  constexpr ResultError(Kind reason) : kind(reason) {}
  constexpr ResultError(profile::Refused error)
      : kind(error == profile::Refused::SessionRequired || error == profile::Refused::Superseded
                 ? StaleRevision
                 : ResultStorage) {}
  friend constexpr bool operator==(const ResultError&, const ResultError&) = default;

  Kind kind;
};

// As the front end knows it.
constexpr std::string_view result_error_code(ResultError error) {
  constexpr std::string_view kCodes[] = {
      "not_found",       "stale_revision",          "invalid_undo",           "invalid_span",
      "invalid_variant", "integration_unavailable", "invalid_clipboard_text", "clipboard_native",
      "result_storage"};
  return kCodes[error.kind];
}

}  // namespace quillvox::results
