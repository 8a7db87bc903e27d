// What was said may be meant for the text that is selected where the user works: "перенеси только
// встречу на 15 мая". The dictation then ends here, and its place is taken by a job of its own,
// which keeps three texts until the next start of the program: what was selected, what was said,
// and what became of it. The history has none of them.
#include "dictation/job/job.h"

namespace quillvox::job {

using delivery::PasteAttempt;
using delivery::PasteFailure;
using delivery::PasteLanding;
using results::TextArtifactDescriptor;

namespace {

// Keeps a cancellation from being overtaken, as for a dictation. No clipboard is put on disk, so
// there is nothing to settle.
class SelectionGate final : public delivery::PasteJournal {
 public:
  SelectionGate(DictationCoordinator::State& state, std::shared_ptr<Job> job,
                const base::Uuid& edit)
      : state_(state), job_(std::move(job)), edit_(edit) {}

  std::expected<void, PasteFailure> reserve(const PasteAttempt&) override {
    const auto noted =
        state_.services.store.as(job_->id.who, [&](base::Sqlite& db) { note_dispatch(db, edit_); });
    if (!noted) return std::unexpected(PasteFailure::Authority);
    return {};
  }
  std::expected<void, PasteFailure> dispatch(const PasteAttempt&,
                                             const std::function<bool()>& send) override {
    std::lock_guard lock(state_.mutex);
    if (state_.is_cancelled(*job_)) return std::unexpected(PasteFailure::Revoked);
    job_->pasted = send();
    return {};
  }
  void settle(const PasteAttempt&, const delivery::PasteOutcome&) override {}
  bool restored(const PasteAttempt&) override { return true; }

 private:
  DictationCoordinator::State& state_;
  const std::shared_ptr<Job> job_;
  const base::Uuid edit_;
};

bool has_arrived(const delivery::PasteResult& result) {
  if (!result.sent) return false;
  std::optional seen = result.landing->get();
  while (seen && seen->value == PasteLanding::Waiting) {
    seen = result.landing->wait_newer(seen->revision, {});
  }
  return seen && seen->value == PasteLanding::Landed;
}

}  // namespace

Step DictationCoordinator::State::edit_selection(Take& take) {
  Job& job = *take.job;
  const bool may_be_asked = job.watch && !job.id.practice && take.is_complete;
  if (!may_be_asked || !services.editor.asks_for_edit(take.text)) return {};
  if (const auto ended = wait_for_earlier(take)) return ended;  // which may change the selection
  const auto selected = services.desk.selection(*job.watch);
  if (!selected || selected->empty()) return {};

  const auto edited = services.editor.edit_selection(*selected, take.text, job.editing);
  if (!is_wanted(job)) return given_up(job);
  {
    std::lock_guard lock(mutex);
    if (job.original_requested) return {};  // the user wants the words themselves
  }
  const bool is_done =
      edited && *edited != *selected && replace_selection(take, *selected, *edited);
  if (!is_wanted(job)) return given_up(job);
  take.session.recogniser()->retain();
  if (is_done) return Ending{Ending::Edited, IndicatorFeedback::Done};
  mark(job, "selection_kept");
  tell_user(job, state::NoticeCode::SelectionEditFailed);
  return Ending{Ending::Refuse};
}

bool DictationCoordinator::State::replace_selection(const Take& take, std::string_view selected,
                                                    std::string_view edited) {
  const auto& job = take.job;
  const JobId edit{.who = job->id.who,
                   .dictation = {base::Uuid::random(), job->id.dictation.generation},
                   .style = job->id.style};
  const auto store = [&](SelectionText role, std::string_view text) {
    return services.results.texts().write(
        {edit.who.account, edit.dictation.id, edit.dictation.generation.value},
        state::ResultVariant(role), text, [&] { return is_wanted(*job); });
  };
  const auto source = store(SelectionText::Source, selected);
  const auto instruction = store(SelectionText::Instruction, take.text);
  const auto replacement = store(SelectionText::Replacement, edited);
  if (!source || !instruction || !replacement) return false;
  const auto is_live = services.store.as(edit.who, [&](base::Sqlite& db) {
    return commit_selection_edit(db, job->id, edit, {*source, *instruction, *replacement});
  });
  if (!is_live.value_or(false)) return false;

  enter(*job, DictationPhase::Publishing);
  if (!take.session.still_current() || job->watch->claim_delivery()) return false;
  return has_arrived(services.desk.paste(
      {.watch = job->watch,
       .text = edited,
       .journal = std::make_shared<SelectionGate>(*this, job, edit.dictation.id),
       .backups = nullptr,
       .replaces_selection = true,
       .key_is_ours = [this, job] { return is_held_again(*job); }}));
}

}  // namespace quillvox::job
