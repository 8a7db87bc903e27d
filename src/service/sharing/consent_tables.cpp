// The rows in which the profile keeps both consents, for each account on its own.
#include <stdexcept>

#include "service/sharing/consent.h"

namespace quillvox::sharing {

using base::Sqlite;

namespace {

// Throws on a malformed or nil id, so that a damaged row isn't taken for a profile without any
// consent.
Uuid consent_in(const std::string& text) {
  const auto id = Uuid::parse(text);
  if (!id || id->is_nil()) throw std::runtime_error("a stored consent has no valid name");
  return *id;
}

// ---- To share dictations ----

ConsentState read_dictations(Sqlite& db, const Identity& who) {
  // The state follows from which rows exist: no opt-in row is None, one with a null consent is
  // Withdrawn, one without a valid policy is Old, and one with a policy is Active.
  auto row = db.prepare(
                   "SELECT o.consent, p.policy_id, w.expected FROM corpus_opt_in o "
                   "LEFT JOIN corpus_policy_v2 p USING (consent) "
                   "LEFT JOIN corpus_withdrawal_v2 w USING (account, install) "
                   "WHERE o.account = ? AND o.install = ?")
                 .bind(who.account.text(), who.install.text());
  if (!row.step()) return {};
  const auto consent = row.optional_text(0), expected = row.optional_text(2);
  if (!consent) {
    // A withdrawal may stand without an id; the request to the service then leaves out
    // expectedConsentId.
    return {ConsentState::Withdrawn,
            expected ? std::optional(consent_in(*expected)) : std::nullopt};
  }
  const std::string policy = row.optional_text(1).value_or("");
  // A malformed policy counts as a missing one. The consent is then Old, which doesn't open the
  // gate but can still be taken back.
  if (!is_policy(policy)) return {ConsentState::Old, consent_in(*consent)};
  return {ConsentState::Active, consent_in(*consent), policy};
}

// With the row of a consent go all dictations that wait under it.
void write_dictations(Sqlite& db, const Identity& who, const ConsentState& before,
                      const ConsentState& now) {
  const std::string account = who.account.text(), install = who.install.text();
  const bool is_active = now.kind == ConsentState::Active;
  // If an active consent keeps its id and only the policy changes, the row must stay, because
  // deleting it would take the waiting dictations along. Another id, or any other kind, replaces
  // the row.
  const bool stays = is_active && before.kind == ConsentState::Active && before.id == now.id;
  if (!stays) {
    db.run("DELETE FROM corpus_opt_in WHERE account = ? AND install = ?", account, install);
    if (now.kind == ConsentState::None) return;
    // The null consent is what read_dictations() recognises a withdrawal by; the id itself goes
    // into the withdrawal table below.
    db.run("INSERT INTO corpus_opt_in (account, install, consent) VALUES (?, ?, ?)", account,
           install, is_active ? std::optional(now.id->text()) : std::nullopt);
  }
  if (is_active) {
    db.run(
        "INSERT INTO corpus_policy_v2 (consent, policy_id) VALUES (?, ?) "
        "ON CONFLICT (consent) DO UPDATE SET policy_id = excluded.policy_id",
        now.id->text(), now.policy);
  } else if (now.id) {
    db.run("INSERT INTO corpus_withdrawal_v2 (account, install, expected) VALUES (?, ?, ?)",
           account, install, now.id->text());
  }
}

// ---- To share reports on how the program runs ----

ConsentState read_program_reports(Sqlite& db, const Identity& who) {
  // The third column tells which table a row came from. If both have one, the order puts 2 before
  // 1, so the newer table wins.
  auto row = db.prepare(
                   "SELECT consent, policy_id, 2 FROM diagnostics_opt_in_v2 "
                   "WHERE account = ?1 AND install = ?2 "
                   "UNION ALL SELECT consent, policy_id, 1 FROM diagnostics_opt_in "
                   "WHERE account = ?1 AND install = ?2 ORDER BY 3 DESC LIMIT 1")
                 .bind(who.account.text(), who.install.text());
  if (!row.step()) return {};
  const Uuid consent = consent_in(row.text(0));
  const auto policy = row.optional_text(1);
  // Looked at before the table is, so a row without a policy is a withdrawal in either of them.
  if (!policy) return {ConsentState::Withdrawn, consent};
  // A row of the older table is Old even if its policy is well formed.
  if (row.integer(2) == 1 || !is_policy(*policy)) return {ConsentState::Old, consent};
  return {ConsentState::Active, consent, *policy};
}

void write_program_reports(Sqlite& db, const Identity& who, const ConsentState&,
                           const ConsentState& now) {
  const std::string account = who.account.text(), install = who.install.text();
  // Both tables are cleared whatever comes next: a row left in the older one would show up again
  // in read_program_reports() once the newer one is empty.
  db.run("DELETE FROM diagnostics_opt_in WHERE account = ? AND install = ?", account, install);
  db.run("DELETE FROM diagnostics_opt_in_v2 WHERE account = ? AND install = ?", account, install);
  if (now.kind == ConsentState::None) return;
  const bool is_active = now.kind == ConsentState::Active;
  // Needs an id for a withdrawal too. Consent::take_back() sets none without one, and
  // read_program_reports() always supplies it.
  db.run(
      "INSERT INTO diagnostics_opt_in_v2 (account, install, consent, policy_id) "
      "VALUES (?, ?, ?, ?)",
      account, install, now.id->text(), is_active ? std::optional(now.policy) : std::nullopt);
}

}  // namespace

// Holds only constants and function pointers, and constinit has it ready before any code runs at
// start-up. With replaces_old, Consent::give() accepts a new consent while an old one stands.
constinit const ConsentKind kDictations{.status = kDictationsStatus,
                                        .change = {"/v1/corpus/consent", Route::Dictations},
                                        .question = R"({"version":2})",
                                        .replaces_old = true,
                                        .read = read_dictations,
                                        .write = write_dictations};

// The empty question means that the status request says nothing. Without replaces_old,
// Consent::give() refuses as long as the state is Old.
constinit const ConsentKind kProgramReports{.status = {"/v1/diagnostics/v2/status"},
                                            .change = {"/v1/diagnostics/v2/consent"},
                                            .question = "",
                                            .replaces_old = false,
                                            .read = read_program_reports,
                                            .write = write_program_reports};

}  // namespace quillvox::sharing
