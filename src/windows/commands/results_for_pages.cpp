/*
 * Answers what the pages ask about dictated texts and passes dictation events on to them. Texts
 * and views come from the repository. Two memories under one mutex link the calls: pasted() keeps
 * the last paste that was sent, and copy() keeps the clipboard stamp of the last copy by hand.
 * confirm_paste() waits on the first, and on_clipboard() consults the copy before the paste.
 */
#include "windows/commands/results_for_pages.h"

#include "base/budget.h"
#include "windows/commands/practice_controls.h"

namespace quillvox::commands {
namespace {

using results::ResultError;

}  // namespace

void ResultsForPages::heard(const recordings::DictationId&, const state::StreamTextEvent& said) {
  // Asked anew for each event, so a changed setting applies from the next words on.
  if (shows_words_()) events_.emit(said);
}

void ResultsForPages::pasted(const recordings::DictationId& dictation,
                             const delivery::TargetWindow&, const delivery::PasteResult& result) {
  std::lock_guard lock(mutex_);
  // A paste that wasn't sent also forgets the one before it; confirm_paste then answers false for
  // the older dictation.
  last_paste_.reset();
  if (result.sent) last_paste_ = Paste{dictation.id, result.landing};
}

void ResultsForPages::practised(const base::Uuid& field, bool arrived) {
  events_.emit(PracticeFinished{field, arrived});
}

void ResultsForPages::finished(const state::Finished& dictation) {
  events_.emit(dictation.outcome);
}

std::expected<state::ResultView, ResultError> ResultsForPages::view(const base::Uuid& id) {
  return results_.view(id);
}

std::expected<std::optional<state::ResultView>, ResultError> ResultsForPages::last() {
  return results_.last_result_view();
}

std::expected<ResultTextPage, ResultError> ResultsForPages::read(const ResultReference& result,
                                                                 state::ResultVariant variant,
                                                                 std::uint64_t offset,
                                                                 std::uint32_t limit) {
  auto window = results_.read_window(result, variant, offset, limit);
  if (!window) return std::unexpected(window.error());
  ResultTextPage page{.text = std::move(window->text), .offset = {window->start}};
  // The end of this window is the start of the next: a window from 0 to 4096 with more to come
  // gives 4096.
  if (window->more) page.next_offset = records::Counter{window->end};
  for (auto place : window->boundaries) page.grapheme_boundaries.push_back({place});
  return page;
}

std::expected<void, ResultError> ResultsForPages::copy(const ResultReference& result,
                                                       state::ResultVariant variant,
                                                       bool from_indicator) {
  if (from_indicator) {
    const auto shown = shown_();
    // The phase goes first, since the token is dereferenced only in Manual.
    if (shown.phase != state::DictationPhase::Manual || shown.token->id != result.id) {
      return std::unexpected(ResultError::StaleRevision);
    }
  }
  auto text = results_.read_text(result, variant);
  if (!text) return std::unexpected(text.error());
  const auto content = std::make_shared<const desktop::ClipboardContent>(
      desktop::lasting_text(base::as_text(*text)));
  const auto copied = results_.while_it_holds(result, [&]() -> std::expected<void, ResultError> {
    // Another program may copy something at the same moment; what the user asked for here comes
    // last.
    for (int attempt = 0; attempt < 5; ++attempt) {
      // Each attempt needs a fresh stamp, because replace works against the one it is given. After
      // five failures the copy is given up.
      auto before = clipboard_.stamp();
      auto now = before ? clipboard_.replace(*before, content) : std::nullopt;
      if (!now) continue;
      std::lock_guard lock(mutex_);
      copied_ = {result.id, *now};
      return {};
    }
    return std::unexpected(ResultError::ClipboardNative);
  });
  if (!copied) return copied;
  (void)history_.record_delivery(result.id, result.revision, history::RecordedDelivery::Copied);
  return {};
}

// Returns a copy, so that confirm_paste can wait without holding the mutex; the shared pointer
// keeps the watch alive even if a newer paste replaces this one.
std::optional<ResultsForPages::Paste> ResultsForPages::paste_of(const ResultReference& result) {
  std::lock_guard lock(mutex_);
  if (!last_paste_ || last_paste_->operation_id != result.id) return {};
  return last_paste_;
}

bool ResultsForPages::confirm_paste(const ResultReference& result) {
  auto paste = paste_of(result);
  if (!paste) return false;
  auto seen = paste->landing->get();
  while (seen.value == delivery::PasteLanding::Waiting) {
    // Waits for a value newer than the one last seen, so a change between get() and here isn't
    // missed.
    auto next = paste->landing->wait_newer(seen.revision, {});
    if (!next) return false;
    seen = *next;
  }
  if (seen.value == delivery::PasteLanding::Landed) return true;
  (void)history_.record_delivery(result.id, result.revision, history::RecordedDelivery::Copied);
  return false;
}

bool ResultsForPages::on_clipboard(const ResultReference& result) {
  {
    // The lock must end with this block: paste_of takes the same mutex, which isn't recursive.
    std::lock_guard lock(mutex_);
    // For a text copied by hand the stamp alone decides. Once it has changed the answer is false,
    // without a look at the paste.
    if (copied_ && copied_->first == result.id) return clipboard_.stamp() == copied_->second;
  }
  // A text that wasn't seen to arrive stays on the clipboard.
  auto paste = paste_of(result);
  // Reads the state without waiting; Waiting and Landed both give false.
  if (!paste || paste->landing->get().value != delivery::PasteLanding::Unseen) return false;
  auto now = clipboard_.stamp();
  return now && clipboard_.serves(*now);
}

}  // namespace quillvox::commands
