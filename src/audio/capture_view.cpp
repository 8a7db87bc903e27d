#include "audio/capture_view.h"

namespace quillvox::audio {

base::OperationToken operation_token(const spool::CaptureToken& token) {
  return {token.operation_id, std::to_string(token.generation)};
}

}  // namespace quillvox::audio
