// What the pages may do with dictated texts, on top of the objects that keep them, and what they
// hear of them.
#pragma once

#include <mutex>
#include <optional>

#include "dictation/delivery/guarded_paste.h"
#include "dictation/history/history.h"
#include "dictation/results/result_repository.h"
#include "dictation/state/dictation_view.h"
#include "dictation/state/listener.h"
#include "system/desktop/clipboard.h"
#include "windows/commands/events.h"
#include "windows/commands/result_controls.h"

namespace quillvox::commands {

// Any thread may call it but the GTK thread.
class ResultsForPages final : public ResultControls, public state::Listener {
 public:
  // What the indicator shows now.
  using Shown = std::function<state::DictationView()>;
  // Whether the user wants to see there what they say.
  using ShowsWords = std::function<bool()>;

  // All must outlive it.
  ResultsForPages(results::ResultRepository& results, const history::History& history,
                  desktop::Clipboard& clipboard, Shown shown, ShowsWords shows_words,
                  const Events& events)
      : results_(results),
        history_(history),
        clipboard_(clipboard),
        shown_(std::move(shown)),
        shows_words_(std::move(shows_words)),
        events_(events) {}

  void heard(const recordings::DictationId& dictation, const state::StreamTextEvent& said) override;
  void pasted(const recordings::DictationId& dictation, const delivery::TargetWindow& target,
              const delivery::PasteResult& result) override;
  void practised(const base::Uuid& field, bool arrived) override;
  void finished(const state::Finished& dictation) override;

  std::expected<state::ResultView, results::ResultError> view(const base::Uuid& id) override;
  std::expected<std::optional<state::ResultView>, results::ResultError> last() override;
  std::expected<ResultTextPage, results::ResultError> read(const ResultReference& result,
                                                           state::ResultVariant variant,
                                                           std::uint64_t offset,
                                                           std::uint32_t limit) override;
  std::expected<void, results::ResultError> copy(const ResultReference& result,
                                                 state::ResultVariant variant,
                                                 bool from_indicator) override;
  bool confirm_paste(const ResultReference& result) override;
  bool on_clipboard(const ResultReference& result) override;

 private:
  struct Paste {
    base::Uuid operation_id;
    std::shared_ptr<const base::Watch<delivery::PasteLanding>> landing;
  };
  std::optional<Paste> paste_of(const ResultReference& result);

  results::ResultRepository& results_;
  const history::History& history_;
  desktop::Clipboard& clipboard_;
  const Shown shown_;
  const ShowsWords shows_words_;
  const Events& events_;
  std::mutex mutex_;
  std::optional<Paste> last_paste_;
  // The text of this dictation was copied by hand, and the clipboard has been ours since.
  std::optional<std::pair<base::Uuid, desktop::ClipboardStamp>> copied_;
};

}  // namespace quillvox::commands
