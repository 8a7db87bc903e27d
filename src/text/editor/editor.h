// Turns the text that was recognised into the one that is pasted and kept.
#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include "base/budget.h"
#include "speech/pack/speech_pack.h"
#include "store/settings/product_settings.h"
#include "text/editor/edit.h"
#include "text/editor/segments.h"
#include "text/editor/server.h"

namespace quillvox::editor {

// What runs the language model of the speech pack, if it has one.
std::vector<ServerFiles> servers_in(pack::SpeechPack& speech_pack);

// Start-up makes one; the settings must outlive it. Any thread may call it.
class Editor {
 public:
  // Answers what runs the user's own language model: the next one is tried where the one before it
  // fails for its graphics processor. None: there is no model.
  using FindServers = std::function<std::vector<ServerFiles>()>;

  explicit Editor(
      settings::ProductSettingsOwner& settings,
      FindServers find_servers = [] { return std::vector<ServerFiles>(); })
      : settings_(settings), find_servers_(std::move(find_servers)) {}
  virtual ~Editor() = default;

  // In the style that the settings ask for, with the user's own words. First the model makes its
  // edits, if there is one, then the rules make theirs, so that nobody gets a worse text for having
  // a model. A text in a language that the rules don't know gets the user's words and nothing else.
  // A long text may take longer than a short one.
  virtual Edit edit(std::string_view text, const dictionary::JobDictionary& words,
                    const base::OperationBudget& budget, std::string_view language = {});

  // Whether these words ask for an edit of the text that is selected. It needs the model, which
  // must agree.
  bool asks_for_edit(std::string_view said) const;
  virtual std::expected<std::string, Failure> edit_selection(std::string_view selection,
                                                             std::string_view said,
                                                             const base::OperationBudget& budget);

  // A language model edits, too: that takes seconds.
  bool takes_long() const { return !find_servers_().empty(); }

 private:
  void edit_by_model(std::vector<Segment>& segments, settings::ProductTextStyle style,
                     const base::OperationBudget& budget);

  settings::ProductSettingsOwner& settings_;
  const FindServers find_servers_;
  std::mutex one_server_;  // a model may take all the memory there is
};

}  // namespace quillvox::editor
