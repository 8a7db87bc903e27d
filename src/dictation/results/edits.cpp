// How the user changes a result's prepared text. The text's file is there before the first row that
// names it, so that a crash leaves the old text or the new one.
#include <limits>

#include "dictation/results/result_repository.h"
#include "text/cleanup/text.h"

namespace quillvox::results {

using enum ResultError::Kind;
using base::Sqlite;
using base::Uuid;
using state::ResultVariant;

// Carries what the first store operation read over to apply, which runs a second one. The two pins
// keep both files in place while no operation is running.
struct ResultRepository::Change {
  Result before;
  PinnedText original;
  PinnedText ready;  // what becomes the prepared text
};

std::expected<state::ResultView, ResultError> ResultRepository::edit(const Edit& edit,
                                                                     const ArchiveEdit& archive) {
  const auto* text = std::get_if<NewText>(&edit.change);
  const auto* undo = std::get_if<Undo>(&edit.change);
  // The trimmed text serves this test only; what gets stored keeps its white space.
  if (text && (cleanup::trim(text->text).empty() || text->text.contains('\0'))) {
    return std::unexpected(InvalidClipboardText);
  }
  // The new revision is this one plus 1, which would wrap round to 0 here.
  if (edit.result.revision == std::numeric_limits<std::uint64_t>::max()) {
    return std::unexpected(ResultStorage);
  }
  Change change;
  const auto found =
      with(edit.result, [&](Sqlite& db, const Result& result) -> std::expected<void, ResultError> {
        // An empty stored token equals no token, so a second undo ends here. A token that matches
        // comes with a previous_ready, since apply sets or clears the two together, and the
        // dereference below relies on that.
        if (undo && result.undo_token != undo->token) return std::unexpected(InvalidUndo);
        const auto original = pin(db, result, result.original);
        const auto ready = undo ? pin(db, result, *result.previous_ready) : original;
        if (!original || !ready) return std::unexpected(ResultStorage);
        change.before = result;
        change.original = *original;
        change.ready = *ready;
        return {};
      });
  if (!found) return std::unexpected(found.error());
  const Result& before = change.before;
  const bool has_copy = std::holds_alternative<WorkingCopy>(edit.change) && before.ready;
  if (has_copy) return view(before.operation_id);

  if (text) {
    const auto written = texts_.write({before.account_id, before.operation_id, before.generation},
                                      ResultVariant::Ready, text->text);
    if (!written) return std::unexpected(ResultStorage);
    change.ready = {*written, {}};
  }
  if (const auto applied = apply(change, text, archive); !applied) {
    // Only a new text has a file that this edit made. For an undo or a working copy, ready is a
    // text that the result already names, and it must stay.
    if (text) (void)texts_.remove(change.ready.text.artifact_id);
    return std::unexpected(applied.error());
  }
  retire_texts();
  return view(before.operation_id);
}

// Example: revision 3 has the original A and no prepared text. A new text B makes revision 4 with
// ready B, previous_ready A and a fresh undo token; its undo makes revision 5 with ready A and
// neither token nor previous_ready. The right-hand sides of the UPDATE see the row as it was, so
// coalesce(ready, original) is the text being replaced.
std::expected<void, ResultError> ResultRepository::apply(const Change& change, const NewText* text,
                                                         const ArchiveEdit& archive) {
  // A new text may take the place of a damaged one.
  auto original = texts_.read(change.original.text);
  const auto ready = texts_.read(change.ready.text);
  if ((!original && !text) || !ready) return std::unexpected(ResultStorage);
  if (!original) original.emplace();
  const Result& before = change.before;
  // The revision is checked again, because another edit may have come between the two operations;
  // that one wins and this one gets StaleRevision.
  return with({before.operation_id, before.revision}, [&](Sqlite& db, const Result& now) {
    if (text) pin_published(db, change.ready.text);
    // What was delivered is another text.
    db.run(
        "UPDATE result_entry SET revision = ?2, ready = ?3, effective = 'ready', "
        "previous_ready = iif(?4 IS NULL, NULL, coalesce(ready, original)), "
        "undo_token = ?4, "
        "delivery = iif(?5 OR ordinary_attempt_id IS NOT NULL, 'manual', delivery), "
        "delivery_reason = iif(?5 OR ordinary_attempt_id IS NOT NULL, 'manual_delivery', "
        "                      delivery_reason), "
        "ordinary_attempt_id = NULL WHERE operation_id = ?1",
        before.operation_id, base::counter_blob(before.revision + 1), change.ready.text.artifact_id,
        text ? std::optional(Uuid::random()) : std::nullopt, text != nullptr);
    if (now.archived) archive(db, base::as_text(*original), base::as_text(*ready));
    return text && text->also ? text->also(db) : std::expected<void, ResultError>();
  });
}

}  // namespace quillvox::results
