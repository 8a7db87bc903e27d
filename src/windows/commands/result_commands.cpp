// Reading, copying, saving and editing what was dictated.
#include "base/product.h"
#include "dictation/delivery/target_observer.h"
#include "dictation/history/word_corrections.h"
#include "dictation/results/text_replay.h"
#include "dictation/shortcut/shortcuts.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/result_controls.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::commands {

// A part of a text, in the bytes by which read_result counts.
struct TextSpan {
  // Both reach WordCorrections as plain numbers, in the order given. A span means something only
  // together with the result revision in which it was measured.
  records::TextOffset start, end;
};
RECORD(TextSpan, FIELD(start), FIELD(end))

struct ReplayArmed {
  ReplayIntent intent;
};
// Only a conflict has a value of its own; arm_result_replay reports each other state in which the
// key can't be used as NotRegistered.
enum class ReplayHindrance : std::uint8_t { ShortcutConflict, NotRegistered };
TEXTS(ReplayHindrance, {ShortcutConflict, "shortcut_conflict"}, {NotRegistered, "not_registered"})
struct ReplayUnavailable {
  // Left unset, this is ShortcutConflict, the enumerator with value 0, so whoever builds the
  // struct should name the reason.
  ReplayHindrance reason{};
};
RECORD_AS(ReplayArmed, "ReplayOutcome::Armed", {}, FIELD(intent))
RECORD_AS(ReplayUnavailable, "ReplayOutcome::Unavailable", {}, FIELD(reason))
using ReplayOutcome = std::variant<ReplayArmed, ReplayUnavailable>;
UNION(ReplayOutcome, "kind", "armed", "unavailable")

namespace {

// The inner quotes belong to the texts, so each one is a complete JSON string. copy_result and the
// two replay commands are registered with kCopies instead.
constexpr Refusals kResults{.identifier = "\"not_found\"",
                            .revision = "\"invalid_revision\"",
                            .service = "\"result_unavailable\"",
                            .crash = "\"result_worker\""};
using results::ResultError;

// A long text is read page by page: the next call passes the nextOffset of the last page as its
// offset. If a page starts at 0 and gives nextOffset 4096, go on with 4096, and stop when
// nextOffset is absent.
std::expected<ResultTextPage, ResultError> read_result(base::Uuid id, records::Counter revision,
                                                       state::ResultVariant variant,
                                                       records::Counter offset, std::uint32_t limit,
                                                       ResultControls& all) {
  return all.read({id, revision.value}, variant, offset.value, limit);
}

// Asks by id alone, so a page that doesn't yet know a revision can start here.
std::expected<state::ResultView, ResultError> result_snapshot(base::Uuid id, ResultControls& all) {
  return all.view(id);
}

// There are two ways to get no view: an error means that the lookup failed, an empty optional that
// it worked and found no last result.
std::expected<std::optional<state::ResultView>, ResultError> last_result(ResultControls& all) {
  return all.last();
}

// Never fails for a well-formed request: whoever can't tell hasn't seen the text arrive.
bool confirm_ordinary_paste(base::Uuid id, records::Counter revision, ResultControls* all) {
  // This may hold its thread for a while, since confirm_paste waits for the paste to settle.
  // Without the controls the answer is false at once.
  return all && all->confirm_paste({id, revision.value});
}

// Never fails at all.
bool ordinary_result_copied(std::optional<records::Value> id,
                            std::optional<records::Value> revision, ResultControls* all) {
  // The arguments arrive as raw optional values, so that a missing or malformed one becomes false
  // here instead of a refusal.
  if (!id || !revision || !all) return false;
  auto known = records::parse_canonical_uuid(id->text);
  auto number = records::parse_canonical_decimal_u64(revision->text);
  // The order matters: both parses are tested before either is dereferenced.
  return known && number && all->on_clipboard({*known, *number});
}

// The keys that paste are others there.
bool user_is_in_terminal(delivery::TargetObserver* observer) {
  // Without an observer the answer is no, and the page goes by the ordinary keys.
  return observer && observer->is_in_terminal();
}

std::expected<void, ResultError> copy_result(const Caller& caller, ResultControls& all,
                                             base::Uuid id, records::Counter revision,
                                             state::ResultVariant variant) {
  // The window comes from the caller record and not from an argument that the page fills in. For
  // the indicator, the flag makes ResultsForPages::copy compare the result with the one on show.
  return all.copy({id, revision.value}, variant, caller.window == base::kIndicatorWindow);
}

std::expected<void, ResultError> export_result(base::Uuid id, records::Counter revision,
                                               state::ResultVariant variant,
                                               std::filesystem::path path,
                                               results::ResultRepository& stored) {
  // Goes to the repository itself, because ResultControls has no export.
  return stored.export_text({id, revision.value}, variant, path);
}

// ---- Edits ----

std::expected<state::ResultView, ResultError> edit(history::History& history,
                                                   SnapshotOwner* snapshot,
                                                   const results::Edit& edit) {
  // Shared by the commands that edit a whole result. The snapshot owner is woken only after an
  // edit that succeeded; an error goes back to the page without waking it. The owner may be null,
  // and the edit then still counts.
  auto edited = history.edit(edit);
  if (edited && snapshot) snapshot->wake();
  return edited;
}

// The id and the revision name the state that the page believes current; the token says which edit
// to take back.
std::expected<state::ResultView, ResultError> undo_result_edit(base::Uuid id, base::Uuid undo,
                                                               records::Counter revision,
                                                               history::History& history,
                                                               SnapshotOwner* snapshot) {
  return edit(history, snapshot, {{id, revision.value}, results::Undo{undo}});
}

std::expected<state::ResultView, ResultError> ensure_working_copy(base::Uuid id,
                                                                  records::Counter revision,
                                                                  history::History& history,
                                                                  SnapshotOwner* snapshot) {
  // WorkingCopy carries no text: the page asks for a copy to exist and gets back the view that
  // results.
  return edit(history, snapshot, {{id, revision.value}, results::WorkingCopy{}});
}

// ---- Single words ----

constexpr Refusals kCorrections{.arguments = "\"invalid_correction_request\"",
                                .identifier = "\"not_found\"",
                                .revision = "\"invalid_revision\"",
                                .service = "\"integration_unavailable\"",
                                .crash = "\"result_storage\"",
                                .window = "\"integration_unavailable\""};

// The caller chooses the view id and repeats it in word_correction_candidate and
// correct_result_word, so it must keep the id until close_word_correction_view.
bool open_word_correction_view(history::WordCorrections& words, base::Uuid view, base::Uuid id,
                               records::Counter revision, base::Uuid scope) {
  return words.open(view, {id, revision.value}, scope);
}

void close_word_correction_view(history::WordCorrections& words, base::Uuid view) {
  words.close(view);
}

std::expected<state::CorrectionProposalReply, ResultError> word_correction_candidate(
    history::WordCorrections& words, base::Uuid view, base::Uuid id, records::Counter revision,
    TextSpan span, std::string replacement) {
  // Only a question about the replacement, asked with the same fields that correct_result_word
  // sends, except for remember. The snapshot owner isn't woken.
  const auto can = words.can_remember({.view_id = view,
                                       .result = {id, revision.value},
                                       .start = span.start.value,
                                       .end = span.end.value,
                                       .replacement = std::move(replacement)});
  if (!can) return std::unexpected(can.error());
  return state::CorrectionProposalReply{*can};
}

// The revision guards the span: replacing a three-byte word with a five-byte one moves all later
// positions by two, so spans taken before must not be used with the new text.
std::expected<state::CorrectionOutcome, ResultError> correct_result_word(
    history::WordCorrections& words, SnapshotOwner* snapshot, base::Uuid view, base::Uuid id,
    TextSpan span, records::Counter revision, std::string replacement, bool remember) {
  auto outcome = words.correct({.view_id = view,
                                .result = {id, revision.value},
                                .start = span.start.value,
                                .end = span.end.value,
                                .replacement = std::move(replacement),
                                .remember = remember});
  // Unlike edit(), this wakes the owner whether or not the correction succeeded.
  if (snapshot) snapshot->wake();
  return outcome;
}

// Takes up a proposal by its id. Two revisions go along, the result's first and then the rule's;
// both are Counters, so the compiler won't notice if they are swapped.
std::expected<state::CorrectionOutcome, ResultError> confirm_rule(history::WordCorrections& words,
                                                                  SnapshotOwner* snapshot,
                                                                  base::Uuid proposal,
                                                                  records::Counter result_revision,
                                                                  records::Counter rule_revision) {
  auto outcome = words.confirm(proposal, result_revision.value, rule_revision.value);
  if (snapshot) snapshot->wake();
  return outcome;
}

// ---- Inserting a text again ----

// Without its key nobody could ask for the text.
std::expected<ReplayOutcome, ResultError> arm_result_replay(results::TextReplay& replay,
                                                            shortcut::Shortcuts* shortcuts,
                                                            SnapshotOwner* snapshot, base::Uuid id,
                                                            records::Counter revision,
                                                            state::ResultVariant variant) {
  using shortcut::RegistrationState;
  // Missing shortcuts count as Unavailable, which the page then sees as not_registered.
  const auto key =
      shortcuts ? shortcuts->status().value().repeat_last : RegistrationState::Unavailable;
  // Tested before arming, so that a text isn't left armed with no key to call for it. This is a
  // regular answer with a reason and not a ResultError.
  if (key != RegistrationState::Available) {
    return ReplayUnavailable{key == RegistrationState::Conflict ? ReplayHindrance::ShortcutConflict
                                                                : ReplayHindrance::NotRegistered};
  }
  // A failure here is an error, unlike the missing key above, and returns before the owner is
  // woken.
  const auto armed = replay.arm(id, revision.value, variant);
  if (!armed) return std::unexpected(armed.error());
  if (snapshot) snapshot->wake();
  return ReplayArmed{intent_of(*armed)};
}

// The page gets no word on whether the intent was still armed; the owner is woken in either case.
void cancel_result_replay(results::TextReplay& replay, SnapshotOwner* snapshot, base::Uuid intent) {
  replay.cancel(intent);
  if (snapshot) snapshot->wake();
}

}  // namespace

// The names at the end of each entry stand in the order of the function's own request parameters;
// services such as history or snapshot have none. Parameters of the same type can be swapped
// without a compile error, so change a signature and its names together. All entries run on the
// pool, which matters because confirm_ordinary_paste can block.
void add_result_commands(Commands& c) {
  c.add(kResults, "read_result", From::Pages, On::Pool, &read_result, "id", "revision", "variant",
        "offset", "limit");
  c.add(kResults, "result_snapshot", From::Pages, On::Pool, &result_snapshot, "resultId");
  c.add(kResults, "last_result", From::Pages, On::Pool, &last_result);
  c.add(kResults, "confirm_ordinary_paste", From::Pages, On::Pool, &confirm_ordinary_paste, "id",
        "revision");
  c.add(kResults, "ordinary_result_copied", From::Pages, On::Pool, &ordinary_result_copied, "id",
        "revision");
  c.add(kResults, "user_is_in_terminal", From::Indicator, On::Pool, &user_is_in_terminal);
  c.add(kCopies, "copy_result", From::Pages, On::Pool, &copy_result, "id", "revision", "variant");
  c.add(kResults, "export_result", From::Pages, On::Pool, &export_result, "id", "revision",
        "variant", "path");

  c.add(kResults, "undo_result_edit", From::Pages, On::Pool, &undo_result_edit, "resultId",
        "undoToken", "expectedRevision");
  c.add(kResults, "ensure_working_copy", From::Pages, On::Pool, &ensure_working_copy, "resultId",
        "expectedRevision");

  // Opening and closing a view is left to the main window, while the commands that work within a
  // view are open to From::Pages.
  c.add(kCorrections, "open_word_correction_view", From::Main, On::Pool, &open_word_correction_view,
        "viewId", "resultId", "expectedResultRevision", "accountScopeId");
  c.add(kCorrections, "close_word_correction_view", From::Main, On::Pool,
        &close_word_correction_view, "viewId");
  c.add(kCorrections, "word_correction_candidate", From::Pages, On::Pool,
        &word_correction_candidate, "viewId", "resultId", "expectedResultRevision", "span",
        "replacement");
  // Here the span comes before the revision, the other way round than in
  // word_correction_candidate, just as in the two functions.
  c.add(kCorrections, "correct_result_word", From::Pages, On::Pool, &correct_result_word, "viewId",
        "resultId", "span", "expectedResultRevision", "replacement", "remember");
  // The two revision names must stay in this order to match confirm_rule.
  c.add(kCorrections, "confirm_rule", From::Pages, On::Pool, &confirm_rule, "proposalId",
        "expectedResultRevision", "expectedRuleRevision");

  c.add(kCopies, "arm_result_replay", From::Main, On::Pool, &arm_result_replay, "id", "revision",
        "variant");
  c.add(kCopies, "cancel_result_replay", From::Main, On::Pool, &cancel_result_replay, "intentId");
}

}  // namespace quillvox::commands
