// How the errors of the core travel to the pages.
#pragma once

#include <cstddef>
#include <string>

#include "base/records.h"
#include "dictation/results/result_error.h"
#include "store/profile/refused.h"
#include "store/settings/product_settings.h"

namespace quillvox::commands {

// The general case, for errors that are records or named values. The plain functions below win
// over it when the type matches exactly, so an error with a form of its own needs an overload
// here.
template <class Error>
std::string error_json(const Error& error) {
  return records::to_json(error);
}
inline std::string error_json(profile::Refused error) {
  std::string json = R"({"code":")" + std::string(profile::refusal_code(error.kind)) + '"';
  // The wait goes along for this kind alone: 30 seconds add "retryAfterSeconds":30 behind the
  // code.
  if (error.kind == profile::Refused::RateLimited)
    json += R"(,"retryAfterSeconds":)" + std::to_string(error.retry_after_seconds);
  return json + '}';
}
// Of commands that never say why.
inline std::string error_json(std::nullptr_t) {
  return "null";
}
inline std::string error_json(settings::ProductSettingsError error) {
  return R"({"code":")" + std::string(records::name_of(error)) + R"("})";
}
// A bare JSON string, not an object with a code.
inline std::string error_json(results::ResultError error) {
  return '"' + std::string(results::result_error_code(error)) + '"';
}

}  // namespace quillvox::commands
