// What signing in and out changes in the sign-in record: steps for AccessStore::change, which
// stores what they did. One that answers an error is rolled back.
#pragma once

#include "store/profile/auth_record.h"

namespace quillvox::account {

using base::Uuid;
using profile::AuthRecord, profile::Pending, profile::Refused, profile::SecretText,
    profile::Session;

template <class T = void>
using Or = std::expected<T, Refused>;

// A code that somebody was sent, or is about to be. Its number tells it from later ones.
struct Attempt {
  std::uint64_t number = 0;
  Pending challenge;
};

Pending new_challenge(std::string_view address, std::int64_t now);

// Before the service is asked for a code. The code of an earlier attempt is good until it answers.
Or<std::uint64_t> open_challenge(AuthRecord& record, Pending challenge);
// Once it has answered, also when it has sent the code again.
Or<> store_challenge(AuthRecord& record, const Attempt& attempt);
// The service has refused it. `for_good`: nothing can come of it any more.
Or<> refuse_challenge(AuthRecord& record, std::uint64_t number, bool for_good);
// The user has another idea. Answers the challenge, so that the service can be told.
Or<Pending> cancel_challenge(AuthRecord& record, const Uuid& id);

// For a code that was typed.
Or<Attempt> find_challenge(const AuthRecord& record, const Uuid& id);
// For a link, whose state proves that we have asked for it. It works even if the service's answer
// to that was lost.
Or<Attempt> find_challenge(const AuthRecord& record, const Uuid& id, std::string_view state);

// False: another account has a session here, or this one needs no other. The code is used up, and
// that is stored. `was_guest`: the account is the one that the service's guest had.
Or<bool> sign_in(AuthRecord& record, const Attempt& attempt, Session session, bool was_guest);
// The local user comes back. Answers the token that the service can forget.
Or<SecretText> sign_out(AuthRecord& record);

}  // namespace quillvox::account
