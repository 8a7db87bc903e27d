/*
 * Replaces one word in a dictation's ready text and, if asked, teaches the dictionary the same
 * correction. correct() and confirm() both go through apply(), which reads the text, checks the
 * word and hands history_ the new text together with the step that changes the rule. When a
 * different rule is already there, apply() keeps a proposal and answers with a conflict, and
 * confirm() must bring back its id and both revisions. One view is open at a time; mutex_ guards
 * it and the proposal.
 */
#include "dictation/history/word_corrections.h"

#include <utility>

#include "text/cleanup/text.h"
#include "text/dictionary/correction_pair.h"
#include "text/dictionary/correction_words.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using dictionary::Replace;
using state::CorrectionOutcome;
using state::ResultVariant;
using enum ResultError::Kind;

namespace {

// The first limit is in bytes and is tested before any other work; the second is in characters.
constexpr std::size_t kLongestWord = 4096, kMostCharacters = 128;

// The three parts together are the whole text, so apply() can put another word between the outer
// two.
struct MarkedText {
  std::string before, word, after;
};

std::expected<MarkedText, ResultError> read(profile::AccessStore& store,
                                            results::ResultRepository& results,
                                            const WordCorrection& correction) {
  const auto pinned =
      store.write([&](Sqlite& db) -> std::expected<results::PinnedText, ResultError> {
        const auto result = results.load(db, correction.result.id);
        if (!result) return std::unexpected(result.error());
        // The offsets were counted in one revision of the text and mean nothing in another.
        if (result->revision != correction.result.revision) return std::unexpected(StaleRevision);
        return results.pin(db, *result, ResultVariant::Ready);
      });
  if (!pinned) return std::unexpected(pinned.error());
  auto text = results.texts().open_text(pinned->text);
  if (!text) return std::unexpected(text.error());
  const auto [start, end] = std::pair(correction.start, correction.end);
  if (start >= end || end > text->byte_length() || !text->check_range(start, end)) {
    return std::unexpected(InvalidSpan);
  }
  const auto whole = text->read_span(0, text->byte_length());
  if (!whole) return std::unexpected(ResultStorage);
  const std::string all(whole->text());
  return MarkedText{all.substr(0, start), all.substr(start, end - start), all.substr(end)};
}

// An apostrophe and a hyphen belong to a word.
bool separates(char32_t character) {
  constexpr std::u32string_view kMarks = U".,:;!?()[]{}«»\"";
  return cleanup::is_space(character) || kMarks.contains(character);
}

// One whole word, misspelt. After a number, "cups" for "cup" is another amount.
bool is_learnable(const MarkedText& text, std::string_view replacement) {
  if (text.word.size() > kLongestWord || replacement.size() > kLongestWord) return false;
  if (!text.before.empty() && !separates(cleanup::last_character(text.before))) return false;
  if (!text.after.empty() && !separates(cleanup::first_character(text.after))) return false;
  const std::string now = cleanup::lower_case(text.word), meant = cleanup::lower_case(replacement);
  // Only the word's own line counts, so a number that ends the line above doesn't matter. Without
  // a line break, npos + 1 is 0 and the line begins with the text.
  const std::string_view line =
      std::string_view(text.before).substr(text.before.find_last_of("\r\n") + 1);
  // In "2 cup", neither "cups" for "cup" nor the reverse is learnt. A change of capitals alone
  // passes this test.
  if (now != meant && cleanup::is_numeric(cleanup::last_character(cleanup::trim_end(line))) &&
      (dictionary::is_measurement_unit_word(now) || dictionary::is_measurement_unit_word(meant))) {
    return false;
  }
  // The first comparison minds capitals, the rest doesn't.
  return text.word != replacement && cleanup::count_characters(now) <= kMostCharacters &&
         cleanup::count_characters(meant) <= kMostCharacters &&
         dictionary::is_plausible_spelling_correction(now, meant);
}

// Turns errors that have an answer of their own into outcomes; the others stay errors.
std::expected<CorrectionOutcome, ResultError> outcome_of(ResultError error) {
  if (error == NotFound || error == StaleRevision) return state::CorrectionStaleResult{};
  if (error == InvalidSpan) return state::CorrectionInvalidSpan{};
  if (error == InvalidVariant) return state::CorrectionNeedsWorkingCopy{};
  return std::unexpected(error);
}

}  // namespace

// Succeeds only for the current session's scope and the result's current revision. If it fails,
// the view opened before stays. If it succeeds, that view and its proposal are replaced.
bool WordCorrections::open(const Uuid& view_id, const results::ResultReference& result,
                           const Uuid& scope) {
  const auto who = store_.current_session();
  const auto now = store_.write([&](Sqlite& db) { return results_.load(db, result.id); });
  if (!who || who->scope() != scope || !now || now->revision != result.revision) return false;
  std::lock_guard lock(mutex_);
  view_ = view_id;
  proposal_.reset();
  return true;
}

void WordCorrections::close(const Uuid& view_id) {
  std::lock_guard lock(mutex_);
  // A late close from a view that was already replaced must not close the new one.
  if (view_ != view_id) return;
  view_.reset();
  proposal_.reset();
}

void WordCorrections::close_any() {
  std::lock_guard lock(mutex_);
  view_.reset();
  proposal_.reset();
}

std::expected<bool, ResultError> WordCorrections::can_remember(const WordCorrection& correction) {
  std::lock_guard lock(mutex_);
  if (view_ != correction.view_id) return std::unexpected(StaleRevision);
  const auto text = read(store_, results_, correction);
  if (!text) return std::unexpected(text.error());
  // Without a dictionary nothing can be remembered, however good the word.
  return dictionary_ && is_learnable(*text, correction.replacement);
}

std::expected<CorrectionOutcome, ResultError> WordCorrections::correct(
    const WordCorrection& correction) {
  std::lock_guard lock(mutex_);
  return apply(correction, {});
}

std::expected<CorrectionOutcome, ResultError> WordCorrections::confirm(
    const Uuid& proposal_id, std::uint64_t result_revision, std::uint64_t rule_revision) {
  std::lock_guard lock(mutex_);
  if (!proposal_ || proposal_->id != proposal_id) return state::CorrectionStaleRule{};
  // Taken out before the revisions are compared, so a proposal can be used once, even if it turns
  // out stale. A wrong id leaves it waiting.
  const Proposal proposal = *std::exchange(proposal_, {});
  if (proposal.correction.result.revision != result_revision) return state::CorrectionStaleResult{};
  if (proposal.rule_revision != rule_revision) return state::CorrectionStaleRule{};
  return apply(proposal.correction, proposal);
}

// The caller holds mutex_. `confirmed` is empty for a first try and holds the proposal when the
// user has agreed to change the rule.
std::expected<CorrectionOutcome, ResultError> WordCorrections::apply(
    const WordCorrection& correction, const std::optional<Proposal>& confirmed) {
  const auto text = read(store_, results_, correction);
  if (!text) return outcome_of(text.error());
  if (view_ != correction.view_id) return state::CorrectionStaleResult{};
  const std::string& replacement = correction.replacement;
  // A blank replacement is refused, so a word can't be deleted this way. Whether the word is
  // learnable matters only if it shall be remembered.
  if (cleanup::trim(replacement).empty() || text->word == replacement ||
      (correction.remember && !(dictionary_ && is_learnable(*text, replacement)))) {
    return state::CorrectionIneligible{};
  }

  // edit() can only hand back a ResultError, so the real answer is put here and looked at before
  // the result of edit().
  std::optional<CorrectionOutcome> refused;
  const auto learn = [&](Sqlite& db) -> std::expected<void, ResultError> {
    if (!correction.remember) return {};
    dictionary::RuleChange change{.rule = Replace{text->word, replacement}};
    const auto known = dictionary::find_rule(db, change.rule);
    const auto* says = known ? std::get_if<Replace>(&known->rule) : nullptr;
    if (confirmed) {
      // The user agreed to change one rule as it was shown. If it was removed or changed since,
      // the consent no longer holds.
      if (!known || known->id != confirmed->rule_id ||
          known->revision.value != confirmed->rule_revision) {
        refused = state::CorrectionStaleRule{};
        return std::unexpected(StaleRevision);
      }
      change.id = known->id;
      // With "coffe" already leading to "coffee", the same correction writes nothing. If that rule
      // is switched off or says "Coffee", the next branch asks first.
      change.expected_revision = known->revision.value;
    } else if (says && known->enabled && says->replacement == replacement) {
      return {};
    } else if (known) {
      // Keeps the whole correction, so confirm() needs only the id and the revisions to do it
      // again.
      proposal_ = {Uuid::random(), correction, known->id, known->revision.value};
      refused = state::CorrectionRuleConflict{
          .proposal_id = proposal_->id,
          .result_revision = {correction.result.revision},
          .rule_revision = known->revision,
          .existing_replacement =
              says ? says->replacement : std::get<dictionary::Phrase>(known->rule).replacement};
      return std::unexpected(StaleRevision);
    }
    if (!dictionary::upsert_rule(db, change)) return std::unexpected(ResultStorage);
    return {};
  };
  auto edited = history_.edit(
      {correction.result, results::NewText{text->before + replacement + text->after, learn}});
  if (refused) return *refused;
  if (!edited) return outcome_of(edited.error());
  // A dictionary is there: without one, a correction to be remembered was refused as ineligible
  // above.
  if (correction.remember) (void)dictionary_->snapshot();
  return state::CorrectionApplied{std::move(*edited)};
}

}  // namespace quillvox::history
