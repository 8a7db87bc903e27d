/*
 * Checks what a user typed or opened, and carries a sign-in from the sent code to the stored
 * session, or a sign-out back to the local user. Starting a sign-in records an attempt and then
 * lets the service's answer complete it or close it. Code and link meet in one exchange, which
 * trades the proof for a session and stores it while dictations are paused. Threads share their
 * state through the sign-in record, so what a step finds there decides, not what an earlier step
 * saw. Farewells to the service run on a pool of their own and their results are dropped.
 */
#include "service/account/account.h"

#include <algorithm>

#include "text/cleanup/text.h"

namespace quillvox::account {

using namespace std::chrono_literals;

namespace {

std::int64_t now() {
  return base::unix_milliseconds(base::Clock::system().utc());
}

// Whether somebody can be reached there is for the service to find out.
bool may_be_address(std::string_view text) {
  constexpr std::size_t kLongest = 254;
  // The parameter is unsigned so that bytes from 0x80 up, as in UTF-8 letters, don't turn negative
  // and count as below 0x20.
  const auto is_control = [](unsigned char c) { return c < 0x20 || c == 0x7f; };
  // U+0080 to U+009F are controls, too.
  for (std::size_t at = 0; (at = text.find('\xc2', at)) != text.npos; ++at) {
    // In UTF-8 these controls are 0xC2 followed by 0x80 to 0x9F. U+0085 is C2 85 and is refused;
    // U+00A0 is C2 A0 and passes.
    if (at + 1 < text.size() && std::uint8_t(text[at + 1]) < 0xa0) return false;
  }
  return !text.empty() && text.size() <= kLongest && std::ranges::none_of(text, is_control);
}

// Compares with '0' and '9' directly, so the locale has no say and digits of other scripts don't
// pass.
bool is_code(std::string_view text) {
  return text.size() == 6 && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

}  // namespace

// The callback reaches standing_, which is built after sessions_, so it must not run before
// standing_ exists.
Account::Account(Service service, profile::AccessStore& store,
                 job::DictationCoordinator& dictations, job::Recovery& unfinished)
    : store_(store),
      dictations_(dictations),
      unfinished_(unfinished),
      client_(std::move(service), life_),
      sessions_(client_, store, [this] { standing_.changed(); }),
      standing_(sessions_, store) {}

// ---- Signing in ----

Or<Uuid> Account::begin(std::string_view text) {
  const std::string_view address = cleanup::trim(text);
  if (!may_be_address(address)) return std::unexpected(Refused::Malformed);
  if (const auto free = check_all_is_finished(); !free) return std::unexpected(free.error());

  Attempt attempt{.challenge = new_challenge(address, now())};
  // The attempt is on record before the service is asked. Its number lets give_up name this very
  // attempt later, even if no answer with an id ever came.
  const auto number =
      change([&](AuthRecord& record) { return open_challenge(record, attempt.challenge); });
  if (!number) return std::unexpected(number.error());
  attempt.number = *number;
  const auto sent = client_.send_code(address, store_.install_id(), attempt.challenge);
  if (!sent) {
    // These three refusals end the attempt for good. After any other, such as Unavailable, the
    // record is told that it isn't over.
    return give_up(attempt, sent.error(),
                   {Refused::AccessDenied, Refused::SessionRequired, Refused::RateLimited});
  }
  // The service chooses the id, and the later requests need it: resend and cancel put it into
  // their path, exchange into its body.
  attempt.challenge.id = sent->challenge.text();
  if (const auto kept = keep(std::move(attempt), sent->timing); !kept) {
    return std::unexpected(kept.error());
  }
  return sent->challenge;
}

Or<> Account::resend(const Uuid& challenge) {
  const auto attempt =
      change([&](AuthRecord& record) { return find_challenge(record, challenge); });
  if (!attempt) return std::unexpected(attempt.error());
  const auto timing = client_.send_code_again(attempt->challenge);
  if (!timing) return give_up(*attempt, timing.error(), {Refused::ChallengeExpired});
  return keep(*attempt, *timing);
}

Or<> Account::cancel(const Uuid& challenge) {
  const auto cancelled =
      change([&](AuthRecord& record) { return cancel_challenge(record, challenge); });
  if (!cancelled) return std::unexpected(cancelled.error());
  // The record has let go of the challenge by now, so the caller's result doesn't depend on the
  // service. The task keeps its own copy, as the local one ends with this call.
  farewells_.post([this, challenge = *cancelled] { (void)client_.cancel(challenge); });
  return {};
}

Or<> Account::verify(const Uuid& challenge, std::string_view code) {
  if (!is_code(code)) return std::unexpected(Refused::Malformed);
  // A challenge that isn't found goes in as an error, and exchange hands it back before asking the
  // service.
  return exchange(change([&](AuthRecord& record) { return find_challenge(record, challenge); }),
                  {"otp", code});
}

bool Account::open_link(std::string_view text) {
  const auto link = read_link(text);
  if (link) links_.post([this, link = *link] { follow(link); });
  return link.has_value();
}

void Account::follow(const SignInLink& link) {
  if (view().value().completed_challenge_id == link.challenge) return;  // it was opened twice
  const auto done = exchange(change([&](AuthRecord& record) {
                               return find_challenge(record, link.challenge, link.state.view());
                             }),
                             {"grant", link.grant.view()});
  // Of unfinished dictations the page tells by itself.
  if (done || done.error() == Refused::CoordinationRequired) return;
  const auto why = done.error().kind;
  // To the page a rate limit is the same as being offline: the link may still be good. Other
  // refusals are shown as a failed link.
  const bool is_offline = why == Refused::Unavailable || why == Refused::RateLimited;
  standing_.link_failed(is_offline ? AccountReason::Offline : AccountReason::LinkFailed);
}

// The service can shorten a code's life, never lengthen it.
Or<> Account::keep(Attempt attempt, const Timing& timing) {
  Pending& challenge = attempt.challenge;
  // Both times are cut to the earliest limit. If we allow until 600, and the service says 500 with
  // a resend at 550, then both become 500. The resend is cut second because it needs the new
  // expiry.
  challenge.expires = std::min(challenge.expires, timing.expires);
  challenge.resend = std::min(challenge.expires, timing.resend);
  if (!challenge.is_live(now())) return std::unexpected(Refused::ChallengeExpired);
  return change([&](AuthRecord& record) { return store_challenge(record, attempt); });
}

std::unexpected<Refused> Account::give_up(const Attempt& attempt, Refused why,
                                          std::initializer_list<Refused::Kind> for_good) {
  // The caller lists the refusals that end an attempt. Its own reason is returned unless noting it
  // fails; then that error comes first.
  const bool is_over = std::ranges::find(for_good, why.kind) != for_good.end();
  const auto noted =
      change([&](AuthRecord& record) { return refuse_challenge(record, attempt.number, is_over); });
  return std::unexpected(noted ? why : noted.error());
}

Or<> Account::check_all_is_finished() {
  const auto who = store_.current_session();
  if (!who) return std::unexpected(who.error());
  if (!who->is_local) return {};  // whoever comes back finds their own
  const auto unfinished = unfinished_.list();
  if (!unfinished) return std::unexpected(unfinished.error());
  if (!unfinished->entries.empty()) return std::unexpected(Refused::CoordinationRequired);
  return {};
}

Or<> Account::exchange(const Or<Attempt>& attempt, const Proof& proof) {
  if (!attempt) return std::unexpected(attempt.error());
  if (const auto free = check_all_is_finished(); !free) return free;
  const auto guest = sessions_.guest();
  auto session =
      client_.exchange(attempt->challenge, proof, guest ? guest->access_token : SecretText());
  // The service may have ended the guest's session, which says nothing about the challenge. So the
  // same proof is tried once more without a guest's token.
  if (!session && guest && session.error() == Refused::SessionRequired) {
    session = client_.exchange(attempt->challenge, proof, {});
  }
  if (!session) return give_up(*attempt, session.error(), {Refused::ChallengeExpired});
  const auto done = let_in(*attempt, *session);
  // The service has opened a session that was not stored here, so nobody could use or end it
  // later. Its refresh token is handed back.
  if (!done) forget(session->refresh_token);
  return done;
}

Or<> Account::let_in(const Attempt& attempt, const Session& session) {
  do {
    const auto pause = dictations_.pause();
    // In a do-while, continue jumps to the condition: it sleeps 50 ms and tries again, until life_
    // is stopped and the sleep returns false.
    if (!pause) continue;  // somebody dictates
    // Asked again under the pause, since a dictation may have been left unfinished while exchange
    // waited for the service.
    if (const auto free = check_all_is_finished(); !free) return free;
    const auto guest = sessions_.guest();
    // The guest's account can become the user's own: the service then answers with the same
    // account id. Only in that case is the guest forgotten, and only once the record holds the new
    // session.
    const bool was_guest = guest && guest->account_id == session.account_id;
    const auto done =
        change([&](AuthRecord& record) { return sign_in(record, attempt, session, was_guest); });
    if (!done) return std::unexpected(done.error());
    if (!*done) return std::unexpected(Refused::CoordinationRequired);
    if (was_guest) sessions_.forget_guest();
    return {};
  } while (life_.sleep_for(50ms));
  return std::unexpected(Refused::Unavailable);
}

// ---- Signing out ----

Or<SignOut> Account::sign_out(std::uint64_t seen_revision, bool delete_unfinished) {
  const auto who = store_.current_session();
  if (!who) return std::unexpected(who.error());
  if (who->is_local) return std::unexpected(Refused::SessionRequired);
  // Held until the function returns, so no dictation starts between the look at the unfinished
  // ones and the change of account.
  const auto pause = dictations_.pause();
  if (!pause && pause.error()) return SignOutBusy{*pause.error()};
  if (!pause) return std::unexpected(Refused::CoordinationRequired);

  const auto unfinished = unfinished_.list();
  if (!unfinished) return std::unexpected(unfinished.error());
  const auto& [revision, entries] = *unfinished;
  // The user decided about the list of seen_revision. If they saw 7 and it is 8 now, they must
  // look again, even if they agreed to deletion.
  if (revision.value != seen_revision || (!entries.empty() && !delete_unfinished)) {
    return SignOutUndecided{};
  }
  for (const job::RecoveryEntry& entry : entries) {
    const auto deleted = unfinished_.discard(entry.id, entry.revision.value);
    // A failed deletion returns before the record is touched, so the user stays signed in.
    if (!deleted) return std::unexpected(deleted.error());
  }
  const auto token = change([](AuthRecord& record) { return account::sign_out(record); });
  if (!token) return std::unexpected(token.error());
  // Comes last: the computer is signed out even if the service can't be reached.
  forget(*token);
  return SignedOut{};
}

void Account::forget(const SecretText& refresh_token) {
  farewells_.post([this, refresh_token] { (void)client_.forget(refresh_token); });
}

}  // namespace quillvox::account
