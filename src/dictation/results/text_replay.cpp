#include "dictation/results/text_replay.h"

#include <unistd.h>

namespace quillvox::results {

using base::Sqlite;
using base::Uuid;
using delivery::PasteAttempt;
using delivery::PasteFailure;
using state::ResultVariant;

namespace {

constexpr std::chrono::seconds kArmedTime{30};

// The ledger has one row for each dictation, of its automatic paste. Here only the result has to be
// the one that the user means until the text is on its way.
class ReplayJournal final : public delivery::PasteJournal {
 public:
  ReplayJournal(const ResultRepository& results, ArmedText text)
      : results_(results), text_(std::move(text)) {}

  std::expected<void, PasteFailure> reserve(const PasteAttempt&) override { return {}; }

  std::expected<void, PasteFailure> dispatch(const PasteAttempt&,
                                             const std::function<bool()>& send) override {
    const auto done = results_.while_it_holds({text_.result_id, text_.revision}, [&] {
      send();
      return std::expected<void, ResultError>();
    });
    if (done) return {};
    return std::unexpected(done.error() == ResultError::ResultStorage ? PasteFailure::Busy
                                                                      : PasteFailure::Authority);
  }

  void settle(const PasteAttempt&, const delivery::PasteOutcome&) override {}
  bool restored(const PasteAttempt&) override { return true; }

 private:
  const ResultRepository& results_;
  const ArmedText text_;
};

}  // namespace

std::expected<ArmedText, ResultError> TextReplay::arm(const Uuid& result_id, std::uint64_t revision,
                                                      ResultVariant variant) {
  const auto found = results_.read_text({result_id, revision}, variant);
  if (!found) return std::unexpected(found.error());
  const ArmedText text{Uuid::random(), result_id, revision, variant, kArmedTime};
  std::lock_guard lock(mutex_);
  armed_ = {text, clock_.monotonic() + kArmedTime};
  return text;
}

void TextReplay::cancel(const Uuid& intent_id) {
  std::lock_guard lock(mutex_);
  if (armed_ && armed_->text.intent_id == intent_id) armed_.reset();
}

void TextReplay::disarm() {
  std::lock_guard lock(mutex_);
  armed_.reset();
}

std::optional<ArmedText> TextReplay::armed() const {
  std::lock_guard lock(mutex_);
  if (!armed_) return {};
  auto text = armed_->text;
  text.time_left =
      std::chrono::ceil<std::chrono::milliseconds>(armed_->deadline - clock_.monotonic());
  if (text.time_left.count() <= 0) return {};
  return text;
}

std::optional<ArmedText> TextReplay::take_armed() {
  auto text = armed();
  if (text) cancel(text->intent_id);
  return text;
}

std::optional<ArmedText> TextReplay::last_text() {
  const auto last = results_.last_result();
  if (!last || !*last) return {};
  return ArmedText{{}, (*last)->operation_id, (*last)->revision, (*last)->effective};
}

std::optional<delivery::PasteResult> TextReplay::insert() {
  const auto target = desk_.window_in_front();
  if (!target || target->owner.process == getpid()) return {};
  auto chosen = take_armed();
  if (!chosen) chosen = last_text();
  if (!chosen) return {};
  const auto text = results_.read_text({chosen->result_id, chosen->revision}, chosen->variant);
  if (!text) return {};
  auto watch = desk_.observe(*target, false);
  if (!watch || watch->claim_delivery()) return {};
  return desk_.paste({.watch = std::move(watch),
                      .text = base::as_text(*text),
                      .journal = std::make_shared<ReplayJournal>(results_, *chosen),
                      .backups = nullptr});
}

}  // namespace quillvox::results
