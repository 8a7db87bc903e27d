// What is kept of a finished dictation, and for how long.
//
// The policy stands in the settings file: history_enabled, history_retention_days,
// history_policy_revision and, beside the settings' members, "without_saving". The profile database
// keeps for each dictation the policy under which it was spoken. Both change in one step, and a
// stricter policy makes the rows that exist stricter, never looser.
//
// Whoever takes data under one policy and uses it later (a word that was corrected, a field's
// context) notes the revision first and drops the data if it is another by then.
#pragma once

#include "base/uuid.h"
#include "base/watch.h"
#include "store/profile/access_store.h"
#include "store/settings/settings_store.h"

namespace quillvox::settings {

struct HistoryPolicy {
  records::Counter revision;  // grows by one with each change of the other three
  bool enabled = false;       // texts of new dictations are kept; never while without_saving
  std::optional<std::uint32_t> retention_days;  // none: without a limit; never 0
  bool without_saving = false;                  // the user's switch: nothing is kept or learnt
  bool operator==(const HistoryPolicy&) const = default;
};
RECORD(HistoryPolicy, FIELD(revision), FIELD(enabled), FIELD(retention_days, "retentionDays"),
       FIELD(without_saving, "withoutSaving", Omit))

// What isn't set stays as it is.
struct HistoryPolicyChange {
  std::optional<bool> enabled = {};
  std::optional<std::optional<std::uint32_t>> retention_days = {};
  std::optional<RecordingRetentionPeriod> period = {};  // only written down for older versions
  std::optional<bool> without_saving = {};
};

enum class HistoryPolicyError : std::uint8_t { InvalidRetention, RevisionExhausted, Storage };
TEXTS(HistoryPolicyError, {InvalidRetention, "invalid_retention"},
      {RevisionExhausted, "policy_revision_exhausted"}, {Storage, "storage"})

// The only one that changes the policy. Made when settings and profile are open; both must outlive
// it. Any thread may call it; readers never wait. `update` waits for the disk, and must not be
// called inside an operation of the profile store.
class HistoryPolicyOwner {
 public:
  HistoryPolicyOwner(SettingsStore& settings, profile::AccessStore& profile);

  HistoryPolicy snapshot() const;
  // Nothing while the user works without saving.
  std::optional<std::uint64_t> saving_revision() const;

  std::expected<HistoryPolicy, HistoryPolicyError> update(const HistoryPolicyChange& change);

  base::Watch<HistoryPolicy>& watch() { return watch_; }

 private:
  SettingsStore& settings_;
  profile::AccessStore& profile_;
  base::Watch<HistoryPolicy> watch_;
};

// The start-up's call once the profile is open and the dictionary has looked for older words,
// before the owner is made. Repairs a damaged settings file if nothing is lost by that, and makes
// the stored rows as strict as the policy.
std::expected<void, SettingsError> open_with_profile(SettingsStore& settings,
                                                     profile::AccessStore& profile);

// Inside an operation of the profile store:

// Makes the rows of earlier dictations as strict as the policy.
void apply_history_retention(base::Sqlite& db, const HistoryPolicy& policy);
// Notes the policy of a dictation, once; answers false when that was done before.
bool record_capture_policy(base::Sqlite& db, const HistoryPolicy& policy,
                           const base::Uuid& operation);
// How long the text of a dictation is kept: the stricter of what held when it began and of now.
void limit_text(base::Sqlite& db, const HistoryPolicy& policy, const base::Uuid& operation);
// The texts of dictations that have begun aren't kept.
void keep_no_texts(base::Sqlite& db);
bool capture_saves_text(base::Sqlite& db, const base::Uuid& operation);
bool capture_allows_learning(base::Sqlite& db, const base::Uuid& operation);
// Whether a damaged settings file may be replaced: not before the dictionary has taken over the
// words that it may hold, or has kept a copy.
bool may_repair_settings(base::Sqlite& db);

}  // namespace quillvox::settings
