/*
 * Builds one snapshot by asking the parts in turn for their present values, so the fields may stem
 * from slightly different moments. A part that is absent leaves its fields as a new snapshot has
 * them. Of the failures, an unreadable session alone ends the call with an error.
 */
#include "program/snapshot.h"

namespace quillvox::program {

std::expected<commands::Snapshot, profile::Refused> take_snapshot(
    const settings::SettingsStore& settings, settings::ProductSettingsOwner& product_settings,
    pack::SpeechPack& speech_pack, ProfileParts* profile, DictationParts* dictation,
    account::Account* account) {
  commands::Snapshot now;
  if (profile) {
    auto view = profile->store->current_session();
    if (!view) return std::unexpected(view.error());
    now.account_scope_id = view->scope();
    now.draft_scope_id = view->draft_scope();
    now.history_policy = profile->policy.snapshot();
    if (auto last = profile->results.last_result_view()) now.last_result = *last;
  }
  if (account) now.access = account->view().value();
  now.preparation = speech_pack.view().value();
  now.onboarding_complete = settings.get_settings()->onboarding_completed;
  if (auto product = product_settings.current()) now.settings = *product;
  if (dictation) {
    now.capture = dictation->coordinator.status_now();
    now.microphone_test = dictation->audio.test().view();
    if (const auto armed = dictation->replay.armed()) {
      now.pending_replay = commands::intent_of(*armed);
    }
    // A list that can't be read doesn't fail the snapshot; the recoveries just stay as they were.
    if (auto unfinished = dictation->recovery.list()) {
      now.recoveries = std::move(unfinished->entries);
      now.pending_revision = unfinished->pending_revision;
    }
    if (dictation->shortcuts) now.shortcuts = dictation->shortcuts->status().value();
    // Where both sources exist, this later assignment replaces the shortcuts set above, so the two
    // steps can't change places.
    if (dictation->desktop_keys) {
      auto view = dictation->desktop_keys->view().value();
      now.shortcuts = std::move(view.shortcuts);
      now.desktop_access = std::move(view.access);
    }
  }
  return now;
}

}  // namespace quillvox::program
