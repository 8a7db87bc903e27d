/*
 * Derives the history policy from the stored settings, changes it there and in the profile
 * database together, and applies it to the rows of single dictations. An update works out the new
 * values in the settings store's first callback, tightens the rows and publishes the settings in
 * the second, and tells the watch last. A dictation's row is written once by
 * record_capture_policy; after that the functions here only tighten it or read it.
 */
#include "store/settings/history_policy.h"

#include <limits>

namespace quillvox::settings {
namespace {

using enum HistoryPolicyError;

// The stored history_enabled is masked, not changed: with it on and without_saving on, enabled is
// false, and it is true again once without_saving is off.
HistoryPolicy policy_of(const StoredSettings& stored) {
  HistoryPolicy policy;
  policy.revision.value = stored.settings.history_policy_revision;
  policy.without_saving = stored.without_saving();
  policy.enabled = stored.settings.history_enabled && !policy.without_saving;
  policy.retention_days = stored.settings.history_retention_days;
  return policy;
}

}  // namespace

// watch_ starts from snapshot(), which reads settings_, so settings_ must stay declared before it.
HistoryPolicyOwner::HistoryPolicyOwner(SettingsStore& settings, profile::AccessStore& profile)
    : settings_(settings), profile_(profile), watch_(snapshot()) {}

HistoryPolicy HistoryPolicyOwner::snapshot() const {
  return policy_of(*settings_.stored());
}

std::optional<std::uint64_t> HistoryPolicyOwner::saving_revision() const {
  const HistoryPolicy policy = snapshot();
  if (policy.without_saving) return {};
  return policy.revision.value;
}

std::expected<HistoryPolicy, HistoryPolicyError> HistoryPolicyOwner::update(
    const HistoryPolicyChange& change) {
  // Only a given limit of 0 is refused. A change to no limit holds an empty inner optional, which
  // doesn't equal 0.
  if (change.retention_days && *change.retention_days == 0u) {
    return std::unexpected(InvalidRetention);
  }
  bool exhausted = false;
  HistoryPolicy policy;
  const auto done = settings_.update_stored(
      [&](StoredSettings& stored) {
        AppSettings& settings = stored.settings;
        const bool enabled = change.enabled.value_or(settings.history_enabled);
        const auto days = change.retention_days.value_or(settings.history_retention_days);
        const bool without_saving = change.without_saving.value_or(stored.without_saving());
        // Compares the stored switches, not the masked policy: turning history on while
        // without_saving is on counts as a change, though enabled stays false. The recording
        // period doesn't count.
        const bool changed = enabled != settings.history_enabled ||
                             days != settings.history_retention_days ||
                             without_saving != stored.without_saving();
        // Checked before a setting is assigned, so a refusal leaves them all as they were.
        // Wrapping to 0 would make the newest policy look like the oldest. A request that changes
        // nothing still passes at the maximum.
        exhausted = changed &&
                    settings.history_policy_revision == std::numeric_limits<std::uint64_t>::max();
        if (exhausted) return false;
        settings.history_policy_revision += changed;
        settings.history_enabled = enabled;
        settings.history_retention_days = days;
        if (change.period) settings.recording_retention_period = *change.period;
        if (change.without_saving) {
          stored.members.set("without_saving", records::to_value(without_saving));
        }
        // Taken after the assignments, since the second callback, the watch and the caller all use
        // this copy.
        policy = policy_of(stored);
        return true;
      },
      [&](const StoredSettings&,
          const SettingsStore::Publish& publish) -> std::expected<void, SettingsError> {
        using profile::Refused;
        const auto written = profile_.write([&](base::Sqlite& db) -> std::expected<void, Refused> {
          apply_history_retention(db, policy);
          // Inside the transaction: no dictation can be stored under the old policy after it.
          if (!publish()) return std::unexpected(Refused(Refused::Storage));
          return {};
        });
        if (!written) return std::unexpected(SettingsError::Unwritable);
        return {};
      });
  // Tested before `done`, so that an exhausted counter gets its own error and isn't reported as
  // Storage.
  if (exhausted) return std::unexpected(RevisionExhausted);
  if (!done) return std::unexpected(Storage);
  // Two updates may arrive here in the other order: once revision 9 is published, 8 is dropped. An
  // update that changed nothing has an equal revision and wakes nobody.
  watch_.change([&](HistoryPolicy& published) {
    if (policy.revision <= published.revision) return false;
    published = policy;
    return true;
  });
  return policy;
}

std::expected<void, SettingsError> open_with_profile(SettingsStore& settings,
                                                     profile::AccessStore& profile) {
  // If the profile can't answer, value_or(false) forbids the repair.
  auto opened = settings.open([&] { return profile.write(may_repair_settings).value_or(false); });
  if (!opened) return opened;
  const auto stored = settings.stored();
  // A failure is logged by the profile store, and the next start tries again.
  (void)profile.write([&](base::Sqlite& db) { apply_history_retention(db, policy_of(*stored)); });
  return {};
}

// With a limit of 30 days, rows with NULL (no limit) or 90 become 30 and a row with 7 stays. A
// policy without a limit leaves the days alone. Running it again changes nothing more, so each
// start may do so.
void apply_history_retention(base::Sqlite& db, const HistoryPolicy& policy) {
  if (policy.retention_days) {
    db.run("UPDATE history_text_retention SET days = ?1 WHERE days IS NULL OR days > ?1",
           *policy.retention_days);
    db.run("UPDATE history_capture_policy SET days = ?1 WHERE days IS NULL OR days > ?1",
           *policy.retention_days);
  }
  if (!policy.enabled) keep_no_texts(db);
  if (policy.without_saving) {
    db.run("UPDATE history_capture_policy SET learn = 0 WHERE learn <> 0");
  }
}

// SQL's min() skips NULL: 90 and 14 give 14, 30 and no limit give 30, and only two NULLs give no
// limit. Without a row for the dictation, the present policy alone decides.
void limit_text(base::Sqlite& db, const HistoryPolicy& policy, const base::Uuid& operation) {
  db.run(
      "INSERT INTO history_text_retention (operation_id, days) SELECT ?1, min(days) FROM ("
      "  SELECT days FROM history_capture_policy WHERE operation_id = ?1 UNION ALL SELECT ?2)",
      operation, policy.retention_days);
}

void keep_no_texts(base::Sqlite& db) {
  db.run("UPDATE history_capture_policy SET save_text = 0 WHERE save_text <> 0");
}

// OR IGNORE keeps the first row, so a policy loosened during a dictation doesn't loosen that
// dictation; the count of inserted rows is then 0.
bool record_capture_policy(base::Sqlite& db, const HistoryPolicy& policy,
                           const base::Uuid& operation) {
  return db.run(
             "INSERT OR IGNORE INTO history_capture_policy (operation_id, save_text, learn, days) "
             "VALUES (?, ?, ?, ?)",
             operation.bytes, policy.enabled, !policy.without_saving, policy.retention_days) > 0;
}

// A dictation without a row counts as saving its text; only a row with save_text = 0 forbids it.
bool capture_saves_text(base::Sqlite& db, const base::Uuid& operation) {
  return !db.prepare(
                "SELECT 1 FROM history_capture_policy WHERE operation_id = ? AND save_text = 0")
              .bind(operation.bytes)
              .step();
}

// The opposite default to capture_saves_text: without a row, learning isn't allowed.
bool capture_allows_learning(base::Sqlite& db, const base::Uuid& operation) {
  return db.prepare("SELECT 1 FROM history_capture_policy WHERE operation_id = ? AND learn <> 0")
      .bind(operation.bytes)
      .step();
}

// One row in either table is enough.
bool may_repair_settings(base::Sqlite& db) {
  return db
      .prepare("SELECT 1 FROM dictionary_import UNION ALL SELECT 1 FROM dictionary_recovery_source")
      .step();
}

}  // namespace quillvox::settings
