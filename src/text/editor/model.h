// Lets the user's own language model edit.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/settings/product_settings.h"
#include "text/editor/segments.h"
#include "text/editor/server.h"

namespace quillvox::editor {

// Makes what the model proposes for the segments, as far as the policy lets it. Refused: one of
// them stays as it was. After any other failure they may be edited in part.
std::optional<Failure> ask_model(std::vector<Segment>& segments, settings::ProductTextStyle style,
                                 const ServerFiles& files, const base::OperationBudget& budget);

// Does with a selected text what the user has said, if the model agrees to all of it.
std::expected<std::string, Failure> edit_selection(std::string_view selection,
                                                   std::string_view said, const ServerFiles& files,
                                                   const base::OperationBudget& budget);

// Why the editor can't work with the model, if it can't.
std::optional<Failure> try_model(const ServerFiles& files);

}  // namespace quillvox::editor
