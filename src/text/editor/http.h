// Asks the editing server over HTTP, each time on a connection of its own.
#pragma once

#include "text/editor/server.h"

namespace quillvox::editor {

enum class Endpoint : std::uint8_t { Health, Props, Models, ApplyTemplate, Tokenize, Completion };

// The answer's body. No byte is sent before it is sure that the server itself is at the other end.
// An empty body asks; any other is JSON.
std::expected<base::SecretBytes, Failure> send_request(EditingServer& server, std::uint16_t port,
                                                       Endpoint endpoint, base::ByteView body,
                                                       const base::OperationBudget& budget);

}  // namespace quillvox::editor
