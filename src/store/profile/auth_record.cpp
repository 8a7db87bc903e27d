/*
 * Changes the sign-in record and carries it to and from JSON. A new session calls off the
 * challenges under way and raises the counters, so work begun under an earlier number can be told
 * from current work; a counter at its end makes the change fail. Both readers parse through one
 * helper that wipes the parsed tree, and the writer wipes its plain text once a secret copy
 * exists. The two descriptions at the end tell the records code how a secret text and an opening
 * look in JSON.
 */
#include "store/profile/auth_record.h"

#include <algorithm>
#include <limits>

#include "base/encoding.h"
#include "base/random.h"
#include "base/time.h"

namespace quillvox::profile {
namespace {

void wipe(std::string& text) {
  base::wipe(text.data(), text.size());
}
// Recurses because secrets can lie deep: the verifier in `opening` is a member of an object inside
// a list.
void wipe(records::Value& value) {
  wipe(value.text);
  for (records::Member& member : value.members) wipe(member.value);
}

// The reader's message may quote a secret: it ends here.
template <class Record>
std::optional<Record> read_secret(base::ByteView text) {
  auto value = records::parse(base::as_text(text));
  if (!value) return {};
  auto record = records::from_value<Record>(*value);
  // Wiped before the result is looked at, so a text that parses but doesn't fit the record leaves
  // no tokens in the tree either.
  wipe(*value);
  return record ? std::optional(std::move(*record)) : std::nullopt;
}

}  // namespace

SecretText SecretText::random() {
  auto bytes = base::random_bytes<32>();
  std::string text = base::to_base64url(bytes);
  SecretText secret(text);
  // The secret has its own copy by now, so both plain forms can go.
  base::wipe(bytes.data(), bytes.size());
  wipe(text);
  return secret;
}

// The service's `expires` can shorten the ten minutes but not stretch them. With started =
// 1,000,000 and expires = 5,000,000, `last` is 1,600,000 and the final live millisecond is
// 1,599,999. A clock set back to before `started` ends the challenge too.
bool Pending::is_live(std::int64_t now) const {
  constexpr std::int64_t kLongest = 10 * 60 * 1000;
  // `started` may come from a stored record, and a signed sum past the maximum would be undefined,
  // so the limit is tested by subtraction.
  const std::int64_t last = started > std::numeric_limits<std::int64_t>::max() - kLongest
                                ? std::numeric_limits<std::int64_t>::max()
                                : started + kLongest;
  return started <= now && now < std::min(expires, last);
}

std::optional<Identity> AuthRecord::identity(const base::Uuid& install) const {
  if (!session) return {};
  return Identity{session->account_id, install, generation};
}

// An empty guest_account equals no account id, so the answer is then false.
bool AuthRecord::session_is_guest() const {
  return session && guest_account == session->account_id;
}

void AuthRecord::drop_expired(std::int64_t now) {
  if (pending && !pending->is_live(now)) pending.reset();
  if (opening && !opening->pending.is_live(now)) opening.reset();
}

// At the maximum the counter stays as it is: wrapping to 0 would hand out old numbers again.
std::expected<void, Refused> count_up(std::uint64_t& counter) {
  if (counter == std::numeric_limits<std::uint64_t>::max()) {
    return std::unexpected(Refused::Storage);
  }
  ++counter;
  return {};
}

std::expected<void, Refused> AuthRecord::restart_attempts() {
  if (auto counted = count_up(begin_fence); !counted) return counted;
  // The new number must exceed both. With issued = 4 and attempt = 6, both end up as 7.
  issued = std::max(issued, attempt);
  if (auto counted = count_up(issued); !counted) return counted;
  attempt = issued;
  pending.reset();
  opening.reset();
  return {};
}

// Signing in again with the same account raises `generation` but not `scope_epoch`. The guest
// fields stay, so the local user can return later under the same account. After a refusal some
// counters may already have risen while the old session is still in place.
std::expected<void, Refused> AuthRecord::begin_session(Session next) {
  if (!session || session->account_id != next.account_id) {
    if (auto counted = count_up(scope_epoch); !counted) return counted;
  }
  if (auto counted = count_up(generation); !counted) return counted;
  if (auto restarted = restart_attempts(); !restarted) return restarted;
  session = std::move(next);
  completed_challenge_id.reset();
  requires_login = false;
  email_hint.reset();
  rotation_id.reset();
  return {};
}

base::SecretBytes write_auth_record(const AuthRecord& record) {
  std::string text = records::to_json(record);
  base::SecretBytes secret = base::secret_copy(base::as_bytes(text));
  wipe(text);
  return secret;
}

std::optional<AuthRecord> read_auth_record(base::ByteView text) {
  return read_secret<AuthRecord>(text);
}

std::optional<Session> read_session(base::ByteView text) {
  auto session = read_secret<Session>(text);
  // An identifier has one form, though the reader takes others.
  if (!session || !base::as_text(text).contains(session->account_id.text()) ||
      !is_token(session->access_token.view()) || !is_token(session->refresh_token.view()) ||
      !session->expires_at.ends_with('Z') || !base::parse_rfc3339(session->expires_at)) {
    return {};
  }
  return session;
}

// 32 bytes are 256 bits, which at 6 bits a character take 43 characters without padding. The
// alphabet is that of base64url, so '+', '/' and '=' are refused.
bool is_token(std::string_view text) {
  return text.size() == 43 && std::ranges::all_of(text, [](char c) {
           return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
                  c == '-' || c == '_';
         });
}

}  // namespace quillvox::profile

namespace quillvox::records {

template <>
const Type& Description<profile::SecretText>::type() {
  static constexpr Type type{
      .kind = Type::Kind::Leaf,
      .name = "a string",
      .read = [](void* self, const Value& value) -> std::expected<void, Refusal> {
        if (value.kind != Value::Kind::Text) return std::unexpected(Refusal{});
        *static_cast<profile::SecretText*>(self) = profile::SecretText(value.text);
        return {};
      },
      .write =
          [](const void* self, std::string& out) {
            // The string writer takes a std::string, so a plain copy is needed for a moment.
            std::string text(static_cast<const profile::SecretText*>(self)->view());
            type_of<std::string>().write(&text, out);
            base::wipe(text.data(), text.size());
          },
  };
  return type;
}

template <>
const Type& Description<profile::Opening>::type() {
  static constexpr Type type{
      .kind = Type::Kind::Leaf,
      .name = "a tuple of size 2",
      .read = [](void* self, const Value& value) -> std::expected<void, Refusal> {
        if (value.kind != Value::Kind::List || value.members.size() != 2) {
          return std::unexpected(Refusal{});
        }
        auto attempt = from_value<std::uint64_t>(value.members[0].value);
        auto pending = from_value<profile::Pending>(value.members[1].value);
        // Both parts are converted before anything is assigned, so a refusal leaves the target as
        // it was.
        if (!attempt || !pending) return std::unexpected(Refusal{});
        *static_cast<profile::Opening*>(self) = {*attempt, std::move(*pending)};
        return {};
      },
      .write =
          [](const void* self, std::string& out) {
            const auto& opening = *static_cast<const profile::Opening*>(self);
            std::string pending = to_json(opening.pending);
            out += '[' + std::to_string(opening.attempt) + ',' + pending + ']';
            // This text holds the verifier. What went into `out` is left to the caller, as
            // write_auth_record does it.
            base::wipe(pending.data(), pending.size());
          },
  };
  return type;
}

}  // namespace quillvox::records
