/*
 * Translates a capture's token into the general operation token and back; the generation travels
 * as decimal text, and text that isn't canonical gives nothing.
 */
#include "audio/capture_view.h"

namespace quillvox::audio {

base::OperationToken operation_token(const spool::CaptureToken& token) {
  return {token.operation_id, std::to_string(token.generation)};
}

std::optional<spool::CaptureToken> capture_token(const base::OperationToken& token) {
  const auto generation = records::parse_canonical_decimal_u64(token.generation);
  if (!generation) return {};
  return spool::CaptureToken{token.id, *generation};
}

}  // namespace quillvox::audio
