// The sign-in record: everything about who is signed in on this installation.
//
// It is one JSON object, compact and with its members in the order of the struct, sealed in
// auth_install.sealed_record. `opening` is written as [number, challenge]. Unknown members are
// refused, so the list of members can't grow without a new version of the profile.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/records.h"
#include "base/uuid.h"
#include "store/profile/refused.h"

namespace quillvox::profile {

// Who is signed in, and since when: `generation` rises with every change of account or session.
// Whatever is begun for an identity is written only while it is still the same.
struct Identity {
  base::Uuid account;
  base::Uuid install;
  std::uint64_t generation = 0;

  bool operator==(const Identity&) const = default;
};

// A token or another text that must not stay behind in memory.
class SecretText {
 public:
  SecretText() = default;
  explicit SecretText(std::string_view text) : bytes_(base::secret_copy(base::as_bytes(text))) {}
  static SecretText random();  // 32 random bytes, in 43 characters
  std::string_view view() const { return base::as_text(bytes_); }
  const base::SecretBytes& bytes() const { return bytes_; }
  bool operator==(const SecretText&) const = default;

 private:
  base::SecretBytes bytes_;
};

// The tokens of a signed-in account, as the service hands them out.
struct Session {
  base::Uuid account_id;
  SecretText access_token;
  SecretText refresh_token;
  std::string expires_at;  // RFC 3339, UTC

  bool operator==(const Session&) const = default;
};

// A code that was sent by e-mail. Times are Unix milliseconds.
struct Pending {
  std::string id;  // empty until the service has answered
  SecretText verifier;
  std::optional<std::string> hint;
  SecretText state;
  std::int64_t started = 0;
  std::int64_t expires = 0;
  std::int64_t resend = 0;

  // Never longer than ten minutes, whatever the service says.
  bool is_live(std::int64_t now) const;
  bool operator==(const Pending&) const = default;
};

struct Opening {
  std::uint64_t attempt = 0;
  Pending pending;

  bool operator==(const Opening&) const = default;
};

struct AuthRecord {
  std::uint64_t generation = 0;
  std::uint64_t scope_epoch = 0;   // rises when another account moves in
  std::uint64_t attempt = 0;       // the number of `pending`
  std::optional<Pending> pending;  // the challenge that the user may answer
  std::uint64_t issued = 0;        // the highest number handed out
  std::uint64_t begin_fence = 0;   // rises when all attempts are called off
  std::optional<Opening> opening;  // a challenge that the service hasn't answered yet
  std::optional<Session> session;
  std::optional<base::Uuid> completed_challenge_id;
  bool requires_login = false;  // the service no longer accepts the session
  std::optional<std::string> email_hint;
  std::optional<std::string> rotation_id;   // of the session refresh that is under way
  std::optional<SecretText> guest_secret;   // by which the service knows a guest again
  std::optional<base::Uuid> guest_account;  // of the local user, also while somebody is signed in
  bool guest_claimed = false;               // the service's guest has become a user of it
  bool guest_claim_recovery = false;
  std::uint64_t service_retry_at = 0;  // Unix seconds; the service asked for no calls before

  std::optional<Identity> identity(const base::Uuid& install) const;  // none: nobody is signed in
  bool session_is_guest() const;  // the local user is here: nobody is signed in at the service
  void drop_expired(std::int64_t now);  // challenges whose time is over
  // Calls off every sign-in that is under way. Storage: the numbers are used up.
  std::expected<void, Refused> restart_attempts();
  // From now on somebody else is here, or the same one with another session.
  std::expected<void, Refused> begin_session(Session next);

  bool operator==(const AuthRecord&) const = default;
};

// The texts are secret as a whole.
base::SecretBytes write_auth_record(const AuthRecord& record);
std::optional<AuthRecord> read_auth_record(base::ByteView text);
std::optional<Session> read_session(base::ByteView text);  // from the service, so it is checked
bool is_token(std::string_view text);                      // as SecretText::random() makes them

// Adds one, but never past the end.
std::expected<void, Refused> count_up(std::uint64_t& counter);

}  // namespace quillvox::profile

template <>
const quillvox::records::Type&
quillvox::records::Description<quillvox::profile::SecretText>::type();
template <>
const quillvox::records::Type& quillvox::records::Description<quillvox::profile::Opening>::type();

namespace quillvox::profile {

RECORD_AS(Session, "Session", Strict | NoArray, FIELD(account_id, "accountId"),
          FIELD(access_token, "accessToken"), FIELD(refresh_token, "refreshToken"),
          FIELD(expires_at, "expiresAt"))
RECORD_AS(Pending, "Pending", NoArray, FIELD(id), FIELD(verifier), FIELD(hint), FIELD(state),
          FIELD(started), FIELD(expires), FIELD(resend))
RECORD_AS(AuthRecord, "Record", Strict | NoArray, FIELD(generation), FIELD(scope_epoch, Defaulted),
          FIELD(attempt), FIELD(pending), FIELD(issued, Defaulted), FIELD(begin_fence, Defaulted),
          FIELD(opening), FIELD(session), FIELD(completed_challenge_id), FIELD(requires_login),
          FIELD(email_hint), FIELD(rotation_id), FIELD(guest_secret), FIELD(guest_account),
          FIELD(guest_claimed, Defaulted), FIELD(guest_claim_recovery, Defaulted),
          FIELD(service_retry_at, Defaulted))

}  // namespace quillvox::profile
