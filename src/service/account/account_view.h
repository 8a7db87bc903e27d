// How it stands with the user's account at the makers' service, as the pages see it.
#pragma once

#include "base/records.h"

namespace quillvox::account {

struct AuthIdle {
  bool operator==(const AuthIdle&) const = default;
};
struct AuthCodeSent {
  base::Uuid challenge_id;
  std::string expires_at;
  std::string resend_at;  // from when on the code may be asked for again
  bool operator==(const AuthCodeSent&) const = default;
};
RECORD_AS(AuthCodeSent, "AuthView::CodeSent", {}, FIELD(challenge_id, "challengeId"),
          FIELD(expires_at, "expiresAt"), FIELD(resend_at, "resendAt"))
using AuthView = std::variant<AuthIdle, AuthCodeSent>;
UNION(AuthView, "stage", "idle", "code_sent")

enum class AccountMode : std::uint8_t {
  SignedOut,        // the computer's local user is here
  NeedsConnection,  // somebody has signed in; the service hasn't answered them since the start
  SignedIn,
};
TEXTS(AccountMode, {SignedOut, "signed_out"}, {NeedsConnection, "needs_connection"},
      {SignedIn, "signed_in"})

enum class AccountReason : std::uint8_t {
  Offline,        // the service can't be reached
  RequiresLogin,  // it has ended the session: only the same account can come back
  LinkFailed,     // that was to sign in, until the next attempt
};
TEXTS(AccountReason, {Offline, "offline"}, {RequiresLogin, "requires_login"},
      {LinkFailed, "link_failed"})

struct AccountView {
  static constexpr std::string_view event_name = "access-state";
  records::Counter revision;
  std::optional<base::Uuid> completed_challenge_id;
  std::optional<records::Counter> account_revision;
  std::optional<records::Counter> server_time_micros;
  bool is_guest = false;  // never: the service's guests don't take the local user's place
  std::optional<std::string> last_synced_at;
  std::optional<std::string> email_hint;
  AuthView auth;
  AccountMode mode{};
  std::optional<AccountReason> reason;

  bool operator==(const AccountView&) const = default;
};
RECORD(AccountView, FIELD(revision), FIELD(completed_challenge_id, "completedChallengeId"),
       FIELD(account_revision, "accountRevision"), FIELD(server_time_micros, "serverTimeMicros"),
       FIELD(is_guest, "isGuest"), FIELD(last_synced_at, "lastSyncedAt"),
       FIELD(email_hint, "emailHint"), FIELD(auth), FIELD(mode), FIELD(reason))

}  // namespace quillvox::account
