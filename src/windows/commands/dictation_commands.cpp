// Starting, ending and cancelling a dictation, the state that all pages follow, the pages' own text
// fields, and the dictations that were cut off.
#include "dictation/job/dictation_control.h"
#include "dictation/shortcut/active_dictation.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/draft_fields.h"
#include "windows/commands/indicator_controls.h"
#include "windows/commands/result_controls.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::commands {

// What a staged text is to its job. Only a voice edit has more than the first two.
enum class TextPart : std::uint8_t { Original, Ready, Source, Instruction, Replacement };
// variant_of relies on the order of the enumerators. Original and Ready must stay first and keep
// the numbers of the matching state::ResultVariant values, because it casts them by number.
TEXTS(TextPart, {Original, "original"}, {Ready, "ready"}, {Source, "source"},
      {Instruction, "instruction"}, {Replacement, "replacement"})

namespace {

using job::DictationControl;
using job::Recovery;
using profile::Refused;
using results::ResultError;

// Answers with the token that stop_capture, cancel_capture, request_original and draft_inserted
// take later. A page that dictates into its own field starts the job directly; without a field,
// the start goes through the same header as the shortcut.
std::expected<recordings::DictationId, Refused> begin_dictation(
    DictationControl& dictation, DraftFields* drafts, state::DictationStyle style,
    std::optional<base::Uuid> draft_field) {
  const auto started = draft_field ? dictation.start({.style = style})
                                   : shortcut::start_dictation_here(dictation, style);
  if (!started) return std::unexpected(started.error());
  const recordings::DictationId token = *started;
  // Noted only once the dictation has started, so a refused start leaves an earlier target as it
  // was. From here on draft_target can match the field with the result.
  if (draft_field && drafts) drafts->expect(*draft_field, token);
  return token;
}

std::expected<void, Refused> stop_capture(DictationControl& dictation,
                                          recordings::DictationId token) {
  // finish answers only yes or no, and a no reaches the page as Superseded.
  if (dictation.finish(token)) return {};
  return std::unexpected(Refused::Superseded);
}

std::expected<state::DictationOutcome, Refused> cancel_capture(DictationControl& dictation,
                                                               recordings::DictationId token) {
  // Unlike cancel_operation, this needs the token of one dictation and tells the page what became
  // of it.
  return dictation.retire_job(token);
}

// Whatever is live; nobody asks how that went.
void cancel_operation(DictationControl* dictation) {
  // Needs no token, and does nothing when there is no dictation control.
  if (dictation) shortcut::cancel_active_dictation(*dictation);
}

std::expected<void, Refused> request_original(DictationControl& dictation,
                                              recordings::DictationId token) {
  if (dictation.request_original(token)) return {};
  return std::unexpected(Refused::Superseded);
}

std::expected<Snapshot, Refused> product_snapshot(SnapshotOwner& owner) {
  return owner.build();
}

void dictation_copy_surface(IndicatorControls& indicator, records::Counter revision, bool active) {
  indicator.copy_surface(revision.value, active);
}

void dictation_indicator_action(IndicatorControls& indicator, records::Counter revision,
                                IndicatorAction action) {
  indicator.act(revision.value, action);
}

void dictation_learning_action(IndicatorControls& indicator, base::Uuid id, LearningAction action) {
  indicator.act(id, action);
}

// ---- Text fields of the pages ----

void draft_focus(DraftFields& drafts, base::Uuid field, bool active) {
  // The two calls aren't mirror images: focus replaces whatever field was there, while blur counts
  // only for the field that has the focus at that moment.
  if (active) {
    drafts.focus(field);
  } else {
    drafts.blur(field);
  }
}

std::optional<recordings::DictationId> draft_target(DraftFields& drafts, base::Uuid field,
                                                    base::Uuid result_id) {
  // An empty answer isn't an error. It means that the text may not go into this field now, for
  // instance because the focus has moved on.
  return drafts.target(field, result_id);
}

std::expected<void, Refused> draft_inserted(DraftFields& drafts, history::History& all,
                                            SnapshotOwner* snapshot,
                                            recordings::DictationId token) {
  // take comes first because it succeeds only once for a token. A second report of the same
  // insertion ends here as Superseded and can't reach the history again.
  if (!drafts.take(token)) return std::unexpected(Refused::Superseded);
  // The target is already used up at this point. After a Storage answer, the same call repeated
  // gets Superseded, not another try at the history.
  if (!all.record_insertion(token.id)) return std::unexpected(Refused::Storage);
  if (snapshot) snapshot->wake();
  return {};
}

// ---- Dictations that were cut off ----

std::expected<state::ResultVariant, ResultError> variant_of(TextPart part) {
  // Ready has the number 1 and passes, to become the ResultVariant with the number 1. Source has
  // the number 2 and is refused, as are Instruction and Replacement after it.
  if (part > TextPart::Ready) return std::unexpected(ResultError::IntegrationUnavailable);
  return state::ResultVariant(part);
}

std::expected<job::RecoveryList, Refused> list_recoveries(Recovery& recovery) {
  return recovery.list();
}

std::expected<job::RecoveryPreview, Refused> preview_recovery_audio(
    Recovery& recovery, base::Uuid id, records::Counter revision,
    std::optional<std::string> language) {
  auto text = recovery.preview(id, revision.value, language);
  // The reason is passed on as it came; only a text that was really made gets wrapped in a
  // RecoveryPreview.
  if (!text) return std::unexpected(text.error());
  return job::RecoveryPreview{std::move(*text)};
}

std::expected<job::RecoveryOutcome, Refused> recover_recording(Recovery& recovery,
                                                               SnapshotOwner* snapshot,
                                                               base::Uuid id,
                                                               records::Counter revision) {
  auto text = recovery.receive(id, revision.value);
  if (!text) return std::unexpected(text.error());
  // Woken only after the recording was received. A refusal returns above and leaves the snapshot
  // alone.
  if (snapshot) snapshot->wake();
  return std::move(*text);
}

std::expected<void, Refused> discard_recording(Recovery& recovery, SnapshotOwner* snapshot,
                                               base::Uuid id, records::Counter revision) {
  const auto discarded = recovery.discard(id, revision.value);
  // The result is kept in a variable so that the snapshot is woken only on success, while the page
  // gets the same answer either way.
  if (discarded && snapshot) snapshot->wake();
  return discarded;
}

std::expected<ResultTextPage, ResultError> read_recovery_part(ResultControls& all, base::Uuid id,
                                                              records::Counter revision,
                                                              TextPart part,
                                                              records::Counter offset,
                                                              std::uint32_t limit) {
  // The part is checked before the store is asked, so a part that only a voice edit has never gets
  // as far as a read.
  const auto variant = variant_of(part);
  if (!variant) return std::unexpected(variant.error());
  // Reading, copying and exporting all name the text by the same three values, with true as the
  // last. Change them together, or the three commands no longer mean the same text.
  return all.read({id, revision.value, true}, *variant, offset.value, limit);
}

std::expected<void, ResultError> copy_recovery_part(ResultControls& all, base::Uuid id,
                                                    records::Counter revision, TextPart part) {
  const auto variant = variant_of(part);
  if (!variant) return std::unexpected(variant.error());
  return all.copy({id, revision.value, true}, *variant, false);
}

std::expected<void, Refused> export_recovery_part(results::ResultRepository& stored, base::Uuid id,
                                                  records::Counter revision, TextPart part,
                                                  std::filesystem::path path) {
  const auto variant = variant_of(part);
  // Refused has to stand for both failures here, so an unsupported part and a failed export both
  // become Storage. The order matters too: *variant may be read only after the test that it is
  // there.
  if (!variant || !stored.export_text({id, revision.value, true}, *variant, path)) {
    return std::unexpected(Refused::Storage);
  }
  return {};
}

}  // namespace

void add_dictation_commands(Commands& c) {
  // The keys name the arguments that come from the page, in the order of the function's
  // parameters; the references and pointers before them have no key. From::Pages lets in both the
  // main and the indicator window, From::Main just the main one.
  c.add(kProduct, "begin_dictation", From::Pages, On::Pool, &begin_dictation, "style",
        "draftField");
  c.add(kProduct, "stop_capture", From::Pages, On::Pool, &stop_capture, "token");
  c.add(kProduct, "cancel_capture", From::Pages, On::Pool, &cancel_capture, "token");
  c.add({}, "cancel_operation", From::Pages, On::Pool, &cancel_operation);
  c.add(kProduct, "request_original", From::Pages, On::Pool, &request_original, "token");
  c.add(kProduct, "product_snapshot", From::Pages, On::Pool, &product_snapshot);

  // On::Turn leads to the pool with a single worker, so these actions run one at a time and not
  // beside each other.
  c.add(kProduct, "dictation_copy_surface", From::Indicator, On::Turn, &dictation_copy_surface,
        "revision", "active");
  c.add(kProduct, "dictation_indicator_action", From::Indicator, On::Turn,
        &dictation_indicator_action, "revision", "action");
  c.add(kProduct, "dictation_learning_action", From::Indicator, On::Turn,
        &dictation_learning_action, "id", "action");

  // Focus and blur need that single worker. If the blur of a field overtook its focus, it would be
  // ignored, and the focus that came after would leave the field marked as focused.
  c.add(kProduct, "draft_focus", From::Main, On::Turn, &draft_focus, "field", "active");
  // A second name for draft_focus. Only the key of the field differs: "id" here, "field" above.
  c.add(kProduct, "dictation_page_focus", From::Main, On::Turn, &draft_focus, "id", "active");
  c.add(kProduct, "draft_target", From::Main, On::Turn, &draft_target, "field", "id");
  c.add(kProduct, "draft_inserted", From::Main, On::Pool, &draft_inserted, "token");

  c.add(kProduct, "list_recoveries", From::Main, On::Pool, &list_recoveries);
  c.add(kProduct, "preview_recovery_audio", From::Main, On::Pool, &preview_recovery_audio, "id",
        "expectedRevision", "language");
  c.add(kProduct, "recover_recording", From::Main, On::Pool, &recover_recording, "id",
        "expectedRevision");
  c.add(kProduct, "discard_recording", From::Main, On::Pool, &discard_recording, "id",
        "expectedRevision");
  c.add(kProduct, "read_recovery_part", From::Main, On::Pool, &read_recovery_part, "recoveryId",
        "receiptRevision", "part", "offset", "limit");
  c.add(kCopies, "copy_recovery_part", From::Main, On::Pool, &copy_recovery_part, "recoveryId",
        "receiptRevision", "part");
  c.add(kProduct, "export_recovery_part", From::Main, On::Pool, &export_recovery_part, "recoveryId",
        "receiptRevision", "part", "path");
}

}  // namespace quillvox::commands
