#include "audio/capture_view.h"

#include <charconv>

namespace quillvox::audio {

base::OperationToken operation_token(const spool::CaptureToken& token) {
  return {token.operation_id, std::to_string(token.generation)};
}

std::optional<spool::CaptureToken> capture_token(const base::OperationToken& token) {
  std::uint64_t generation = 0;
  const char* end = token.generation.data() + token.generation.size();
  const auto [read, error] = std::from_chars(token.generation.data(), end, generation);
  if (error != std::errc() || read != end) return {};
  return spool::CaptureToken{token.id, generation};
}

}  // namespace quillvox::audio
