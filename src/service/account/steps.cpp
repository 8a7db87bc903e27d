/*
 * Takes the sign-in record from a wanted code to a session and back, without asking the service or
 * storing anything itself: callers do both around these steps. A new challenge waits in `opening`
 * beside an older `pending` one until store_challenge() moves it there. Each attempt has a number,
 * which later steps compare, so an answer to an overtaken attempt gives Superseded and leaves the
 * record as it is.
 */
#include "service/account/steps.h"

#include <algorithm>
#include <vector>

#include "store/profile/guest_session.h"

namespace quillvox::account {
namespace {

constexpr std::int64_t kLongest = 10 * 60 * 1000;

// "j…@e…": the first character on both sides.
std::optional<std::string> hint_of(std::string_view address) {
  // The last '@' parts the address, since a quoted name may contain others. An empty side gives no
  // hint, so first() has a character to start from.
  const auto at = address.rfind('@');
  if (at == address.npos || at == 0 || at + 1 == address.size()) return {};
  const auto first = [](std::string_view text) {
    // Bytes of the form 10xxxxxx continue a UTF-8 character: "é" is C3 A9, so `end` goes to 2 and
    // the character stays whole.
    std::size_t end = 1;
    while (end < text.size() && (text[end] & 0xc0) == 0x80) ++end;
    return std::string(text.substr(0, end));
  };
  return first(address) + "…@" + first(address.substr(at + 1)) + "…";
}

bool is_pending(const AuthRecord& record, std::uint64_t number) {
  return record.pending && record.attempt == number;
}
bool is_opening(const AuthRecord& record, std::uint64_t number) {
  return record.opening && record.opening->attempt == number;
}
void drop_challenge(AuthRecord& record, std::uint64_t number) {
  if (is_pending(record, number)) {
    record.pending.reset();
  } else if (is_opening(record, number)) {
    record.opening.reset();
  }
}

}  // namespace

// The id is left empty, as it is the service that gives one in CodeSent. Until expiry there are
// ten minutes, 600,000 ms.
Pending new_challenge(std::string_view address, std::int64_t now) {
  return {.id = {},
          .verifier = SecretText::random(),
          .hint = hint_of(address),
          .state = SecretText::random(),
          .started = now,
          .expires = now + kLongest,
          .resend = now};
}

Or<std::uint64_t> open_challenge(AuthRecord& record, Pending challenge) {
  if (record.session && !record.session_is_guest() && !record.requires_login) {
    return std::unexpected(Refused::CoordinationRequired);
  }
  // With issued at 3 and attempt at 5, counting goes on from 5, so no number in use is given
  // twice.
  record.issued = std::max(record.issued, record.attempt);
  if (const auto counted = profile::count_up(record.issued); !counted) {
    return std::unexpected(counted.error());
  }
  // The pending one stays, so its code still works while the new one is on its way. An earlier
  // opening is replaced.
  record.opening = profile::Opening{record.issued, std::move(challenge)};
  return record.issued;
}

Or<> store_challenge(AuthRecord& record, const Attempt& attempt) {
  if (is_opening(record, attempt.number)) {
    record.opening.reset();
    record.attempt = attempt.number;
  } else if (!is_pending(record, attempt.number)) {
    return std::unexpected(Refused::Superseded);
  }
  record.pending = attempt.challenge;
  return {};
}

Or<> refuse_challenge(AuthRecord& record, std::uint64_t number, bool for_good) {
  if (!is_pending(record, number) && !is_opening(record, number)) {
    return std::unexpected(Refused::Superseded);
  }
  if (for_good) drop_challenge(record, number);
  return {};
}

Or<Pending> cancel_challenge(AuthRecord& record, const Uuid& id) {
  if (!record.pending || record.pending->id != id.text()) {
    return std::unexpected(Refused::Superseded);
  }
  Pending cancelled = std::move(*record.pending);
  if (const auto restarted = record.restart_attempts(); !restarted) {
    return std::unexpected(restarted.error());
  }
  return cancelled;
}

Or<Attempt> find_challenge(const AuthRecord& record, const Uuid& id) {
  if (!record.pending) return std::unexpected(Refused::ChallengeExpired);
  if (record.pending->id != id.text()) return std::unexpected(Refused::Superseded);
  return Attempt{record.attempt, *record.pending};
}

// For links. The state picks the challenge, and one still opening counts too, as the e-mail can be
// quicker than the service's answer. Its missing id is taken from the link, in the copy only.
Or<Attempt> find_challenge(const AuthRecord& record, const Uuid& id, std::string_view state) {
  std::vector<Attempt> attempts;
  if (record.pending) attempts.push_back({record.attempt, *record.pending});
  if (record.opening) attempts.push_back({record.opening->attempt, record.opening->pending});
  for (Attempt& attempt : attempts) {
    Pending& challenge = attempt.challenge;
    if (challenge.state.view() != state) continue;
    if (challenge.id.empty()) challenge.id = id.text();
    if (challenge.id == id.text()) return attempt;
  }
  return std::unexpected(attempts.empty() ? Refused::ChallengeExpired : Refused::AccessDenied);
}

// False isn't an error: somebody is signed in already, so the challenge is used up and the new
// session not taken. A session that requires login gives way only to one of the same account.
Or<bool> sign_in(AuthRecord& record, const Attempt& attempt, Session session, bool was_guest) {
  if (!is_pending(record, attempt.number) && !is_opening(record, attempt.number)) {
    return std::unexpected(Refused::Superseded);
  }
  const bool is_free = !record.session || record.session_is_guest();
  const bool comes_back =
      !is_free && record.requires_login && record.session->account_id == session.account_id;
  if (!is_free && !comes_back) {
    drop_challenge(record, attempt.number);
    return false;
  }
  if (was_guest) {  // no guest comes any more
    record.guest_secret.reset();
    record.guest_claimed = true;
  }
  if (const auto begun = record.begin_session(std::move(session)); !begun) {
    return std::unexpected(begun.error());
  }
  record.email_hint = attempt.challenge.hint;
  record.completed_challenge_id = Uuid::parse(attempt.challenge.id);
  return true;
}

Or<SecretText> sign_out(AuthRecord& record) {
  if (!record.session || record.session_is_guest()) {
    return std::unexpected(Refused::SessionRequired);
  }
  // Copied first, as the record is about to lose the session; Client::forget() needs it.
  SecretText refresh_token = record.session->refresh_token;
  const auto begun = profile::begin_local_session(record);
  if (!begun) return std::unexpected(begun.error());
  return refresh_token;
}

}  // namespace quillvox::account
