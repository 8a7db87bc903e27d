// Starting, ending and cancelling a dictation, the state that all pages follow, and the dictations
// that were cut off.
#include "commands/all_commands.h"
#include "commands/core.h"
#include "commands/services.h"
#include "commands/snapshot_owner.h"
#include "dictation_job/dictation_control.h"
#include "shortcut/active_dictation.h"

namespace quillvox::commands {
namespace {

using dictation_job::DictationControl;
using profile::AuthError;

// The page has to keep the returned token: stop_capture, cancel_capture and request_original take
// it to say which dictation they mean.
std::expected<base::OperationToken, AuthError> begin_dictation(DictationControl& dictation,
                                                               audio::CaptureStyle style) {
  auto started = shortcut::start_dictation_here(dictation, style);
  if (!started) return std::unexpected(started.error());
  return audio::operation_token(*started);
}

// terminate_capture answers only yes or no; a no reaches the page as Superseded, and so does one
// from request_original.
std::expected<void, AuthError> stop_capture(DictationControl& dictation,
                                            base::OperationToken token) {
  if (dictation.terminate_capture(audio::capture_token(token))) return {};
  return std::unexpected(AuthError::Superseded);
}

// Unlike stop_capture, this hands on the outcome that retire_job reports, so the page learns how
// the cancelling went.
std::expected<base::OperationOutcome, AuthError> cancel_capture(DictationControl& dictation,
                                                                base::OperationToken token) {
  return dictation.retire_job(audio::capture_token(token));
}

// Whatever is live; nobody asks how that went.
void cancel_operation(DictationControl* dictation) {
  // Needs no token, so it also serves a page that doesn't know which dictation is live. Without a
  // dictation service it does nothing.
  if (dictation) shortcut::cancel_active_dictation(*dictation);
}

std::expected<void, AuthError> request_original(DictationControl& dictation,
                                                base::OperationToken token) {
  if (dictation.request_original(audio::capture_token(token))) return {};
  return std::unexpected(AuthError::Superseded);
}

// Builds the state for this call and returns it as the command's result, so a page needn't wait
// for an event to get it.
std::expected<ProductSnapshot, AuthError> product_snapshot(SnapshotOwner& owner) {
  return owner.build();
}

// The revision isn't checked here but goes on to the indicator, which ignores one that is out of
// date. The same holds for dictation_indicator_action.
void dictation_copy_surface(IndicatorControls& indicator, records::Counter revision, bool active) {
  indicator.copy_surface(revision.value, active);
}

void dictation_indicator_action(IndicatorControls& indicator, records::Counter revision,
                                IndicatorAction action) {
  indicator.act(revision.value, action);
}

std::expected<dictation_job::RecoveryList, AuthError> list_recoveries(Recoveries& recoveries) {
  return recoveries.list();
}

// The page sends the revision that it expects, as "expectedRevision", and it goes on with the id.
// The service can so tell whether the page speaks of the recording as it is now; discard_recording
// works alike.
std::expected<RecoveryText, AuthError> preview_recovery_audio(Recoveries& recoveries, base::Uuid id,
                                                              records::Counter revision) {
  return recoveries.preview(id, revision.value);
}

std::expected<void, AuthError> discard_recording(Recoveries& recoveries, base::Uuid id,
                                                 records::Counter revision) {
  return recoveries.discard(id, revision.value);
}

}  // namespace

// Commands that deal with a dictation or a recording run on the pool, where one that takes long
// leaves threads for the others.
void add_dictation_commands(Commands& c) {
  c.add(kProduct, "begin_dictation", From::Pages, On::Pool, &begin_dictation, "style");
  c.add(kProduct, "stop_capture", From::Pages, On::Pool, &stop_capture, "token");
  c.add(kProduct, "cancel_capture", From::Pages, On::Pool, &cancel_capture, "token");
  // Takes the default refusals instead of kProduct; its function returns void and has no AuthError
  // to report.
  c.add({}, "cancel_operation", From::Pages, On::Pool, &cancel_operation);
  c.add(kProduct, "request_original", From::Pages, On::Pool, &request_original, "token");
  c.add(kProduct, "product_snapshot", From::Pages, On::Pool, &product_snapshot);

  // Only the indicator's window may call these two; the main window gets access_denied. They run
  // on the single thread, so two of them never overlap.
  c.add(kProduct, "dictation_copy_surface", From::Indicator, On::Turn, &dictation_copy_surface,
        "revision", "active");
  c.add(kProduct, "dictation_indicator_action", From::Indicator, On::Turn,
        &dictation_indicator_action, "revision", "action");

  // For the main window alone: the indicator gets access_denied for these three.
  c.add(kProduct, "list_recoveries", From::Main, On::Pool, &list_recoveries);
  c.add(kProduct, "preview_recovery_audio", From::Main, On::Pool, &preview_recovery_audio, "id",
        "expectedRevision");
  c.add(kProduct, "discard_recording", From::Main, On::Pool, &discard_recording, "id",
        "expectedRevision");
}

}  // namespace quillvox::commands
