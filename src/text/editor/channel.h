// The conversation with the language model about one text.
#pragma once

#include "text/editor/http.h"

namespace quillvox::editor {

// Verified when it opens: the server is the build that we know, as we started it, with the model
// that the file holds. The server and the budget outlive it. Used by one thread.
class EditChannel {
 public:
  // Takes a minute at most.
  static std::expected<EditChannel, Failure> open(EditingServer& server,
                                                  const base::OperationBudget& budget);

  // What the model answers to a JSON object with sorted keys, in the form that replies.h reads: to
  // a part of a dictation, or to a selected text and what the user wants done with it. The text
  // can't speak to the model in its own control words.
  enum class About : std::uint8_t { Dictation, Selection };
  std::expected<std::string, Failure> ask(std::string_view request, About about);

 private:
  EditChannel(EditingServer& server, const base::OperationBudget& budget, std::uint16_t port)
      : server_(server), budget_(budget), port_(port) {}
  std::expected<std::vector<std::int32_t>, Failure> tokenize(std::string_view text,
                                                             bool with_control_tokens,
                                                             bool is_prompt) const;

  EditingServer& server_;
  const base::OperationBudget& budget_;
  const std::uint16_t port_;
  std::uint64_t context_ = 0;    // tokens that the prompt and the answer may have together
  std::int32_t vocabulary_ = 0;  // how many tokens there are
};

}  // namespace quillvox::editor
