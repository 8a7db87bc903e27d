// Changing settings, and what is kept of dictations.
#include "base/log.h"
#include "dictation/history/history.h"
#include "dictation/job/dictation_control.h"
#include "speech/fetching/preparation.h"
#include "speech/models/model_manager.h"
#include "speech/recognition/spoken_language.h"
#include "store/settings/history_policy.h"
#include "store/settings/load_settings.h"
#include "store/settings/product_settings.h"
#include "store/settings/settings_store.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/setters.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::commands {
namespace {

using settings::AppSettings;
using settings::HistoryPolicy;
using settings::SettingsStore;

// Reads and changes the settings, the product settings and the rules for what is kept of
// dictations. Most changes of one setting run through `set` or `set_named` into a single edit
// under `SettingsStore::update`, and answer "settings_storage" if that fails. The handlers written
// out here are those that touch two fields, use another error text or need another owner.
// `add_settings_commands` binds each handler to its name, its callers and its argument keys.
constexpr Refusals kPlain;
// The inner quotes are part of the text: this is a JSON string, whereas `kTray` below gives a bare
// null.
constexpr Refusals kHistory{.service = "\"history_unavailable\""};
// Service and crash answers are taken from `kProduct`, so a change there reaches this command too.
// Only the answer to bad arguments is its own.
constexpr Refusals kPatch{.arguments = R"({"code":"invalid_patch"})",
                          .service = kProduct.service,
                          .crash = kProduct.crash,
                          .exact = true};
constexpr Refusals kTray{.service = "null", .crash = "null"};

// Works on a copy, so what is resolved here for display isn't written back to the store. Without a
// model manager the selected model stays as stored.
AppSettings get_app_settings(SettingsStore& settings, models::ModelManager* models) {
  AppSettings now = *settings.get_settings();
  if (models) now.selected_model = models->model_in_use(now.selected_model);
  now.app_language = settings::resolve_app_language(now.app_language, base::system_languages());
  // Called on the copy, after `app_language` has been resolved in it. Moving this line up would
  // hand it the stored value instead.
  now.spoken_languages = now.expected_languages();
  return now;
}

// Of the model that dictates, where the list doesn't have this one.
recognition::LanguageStatus get_language_status(SettingsStore& store,
                                                fetching::Preparation& preparation,
                                                models::ModelManager& models,
                                                std::string model_id) {
  // Fetched once, so that the selected language and the expected ones below are read from the same
  // settings.
  const auto settings = store.get_settings();
  engine::Capabilities model{.languages = preparation.view().value().languages};
  if (auto known = models.get_model_info(model_id)) model.languages = known->supported_languages;
  // A model with one language has nothing to choose between: one or none gives false, two or more
  // give true.
  model.supports_language_detect = model.languages.size() > 1;
  return recognition::derive_language_status(settings->selected_language,
                                             settings->expected_languages(), model);
}

// ---- One setting each ----

// Both cues: the one at the end follows again.
Changed change_audio_feedback_setting(SettingsStore& settings, bool enabled) {
  return change(settings, [&](AppSettings& now) {
    now.audio_feedback = enabled;
    now.audio_feedback_end.reset();
  });
}

// One cue. The other one stays as it was, also where the one at the end has followed until now.
Changed change_recording_cue_setting(SettingsStore& settings, bool at_end, bool enabled) {
  return change(settings, [&](AppSettings& now) {
    // An empty end cue means that it follows `audio_feedback`, so it must be pinned before the
    // other is changed. With the start cue on and the end empty, turning off the start first
    // stores true for the end, then false for the start. Without this line both cues would fall
    // silent.
    if (!now.audio_feedback_end) now.audio_feedback_end = now.audio_feedback;
    (at_end ? *now.audio_feedback_end : now.audio_feedback) = enabled;
  });
}

// Uses the common setter but swaps its "settings_storage" for "storage", so the two error texts
// must not be merged without the pages.
Changed complete_onboarding(SettingsStore& settings) {
  if (set<&AppSettings::onboarding_completed>(settings, true)) return {};
  return std::unexpected("storage");
}

std::expected<settings::ProductSettings, settings::ProductSettingsError> product_settings_patch(
    settings::ProductSettingsOwner& owner, settings::ProductSettingsPatch patch,
    records::Counter expected_revision) {
  // The revision that the page last saw goes along with the patch, and the owner's error is passed
  // on unchanged.
  return owner.update(patch, expected_revision.value);
}

// ---- What is kept ----

HistoryPolicy history_policy_snapshot(settings::HistoryPolicyOwner& owner) {
  return owner.snapshot();
}

// The policy is written before the purge, which is given no policy of its own. If the write fails,
// nothing is purged.
std::expected<HistoryPolicy, std::string> set_history_policy(settings::HistoryPolicyOwner& owner,
                                                             history::History& history,
                                                             SnapshotOwner& snapshot, bool enabled,
                                                             std::optional<std::uint32_t> days) {
  const auto policy = owner.update({.enabled = enabled, .retention_days = days});
  if (!policy) return std::unexpected("history_policy_write");
  const auto purged = history.purge_expired();
  if (!purged) {
    // Only logged: the policy is stored by now, and an error would tell the page that its change
    // was lost.
    base::log_diagnostic(base::LogLevel::Warn, "Archive retention cleanup deferred");
  } else if (*purged) {
    // A purge that reports nothing removed leaves the snapshot asleep.
    snapshot.wake();
  }
  return *policy;
}

// Not in the middle of a dictation, which keeps the promise that it began with.
std::expected<void, std::nullptr_t> set_without_saving(settings::HistoryPolicyOwner& owner,
                                                       job::DictationControl* dictation,
                                                       bool enabled) {
  const bool live = dictation && dictation->latest_live();
  // While a dictation is live the owner isn't called at all. Both failures give the same null, so
  // the page can't tell a live dictation from a failed write. Without a dictation control none
  // counts as live.
  if (live || !owner.update({.without_saving = enabled})) return std::unexpected(nullptr);
  return {};
}

}  // namespace

// The texts after each handler are the argument keys, in the order of its parameters once the
// services are left out: "atEnd" and "enabled" fill `at_end` and `enabled`. Swapping two keys
// swaps the values.
void add_settings_commands(Commands& c) {
  c.add(kPlain, "get_app_settings", From::Pages, On::Pool, &get_app_settings);
  c.add(kPlain, "change_selected_language_setting", From::Pages, On::Turn,
        &set<&AppSettings::selected_language>, "language");
  c.add(kPlain, "change_spoken_languages_setting", From::Main, On::Turn,
        &set<&AppSettings::spoken_languages>, "languages");
  c.add(kPlain, "get_language_status", From::Nobody, On::Pool, &get_language_status, "modelId");
  c.add(kPlain, "change_app_language_setting", From::Main, On::Turn,
        &set<&AppSettings::app_language>, "language");
  // The second template argument is the fallback: an unknown theme is logged and stored as
  // `System`, and the command still succeeds.
  c.add(kPlain, "change_theme_setting", From::Main, On::Turn,
        &set_named<&AppSettings::theme, settings::Theme::System>, "theme");
  c.add(kPlain, "change_overlay_style_setting", From::Main, On::Turn,
        &set_named<&AppSettings::overlay_style, settings::OverlayStyle::Minimal>, "style");
  c.add(kPlain, "change_audio_feedback_setting", From::Main, On::Turn,
        &change_audio_feedback_setting, "enabled");
  c.add(kPlain, "change_recording_cue_setting", From::Main, On::Turn, &change_recording_cue_setting,
        "atEnd", "enabled");
  c.add(kPlain, "change_mute_while_recording_setting", From::Main, On::Turn,
        &set<&AppSettings::mute_while_recording>, "enabled");
  c.add(kPlain, "complete_onboarding", From::Pages, On::Turn, &complete_onboarding);
  c.add(kPatch, "product_settings_patch", From::Pages, On::Turn, &product_settings_patch, "patch",
        "expectedRevision");

  c.add(kHistory, "history_policy_snapshot", From::Pages, On::Turn, &history_policy_snapshot);
  c.add(kHistory, "set_history_policy", From::Pages, On::Pool, &set_history_policy, "enabled",
        "retention");
  c.add(kTray, "set_without_saving", From::Main, On::Turn, &set_without_saving, "enabled");
}

}  // namespace quillvox::commands
