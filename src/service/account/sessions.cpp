/*
 * Asks with an access token and, if the service refuses it, gets a new one and asks once more. A
 * signed-in session is renewed in three steps: the request's name is stored, the service asked,
 * the new session stored, so that a renewal broken off in between can be repeated under the same
 * name. A guest's session stays in memory; only the secret that opens it is stored. Both ways hold
 * renewing_ throughout.
 */
#include "service/account/sessions.h"

namespace quillvox::account {

using base::Sqlite;
using profile::Identity;

Or<SecretText> Sessions::token_of(const Identity& who) {
  return store_.as(who, [](Sqlite&, const AuthRecord& record) -> Or<SecretText> {
    if (record.session_is_guest() || record.requires_login) {
      return std::unexpected(Refused::SessionRequired);
    }
    return record.session->access_token;
  });
}

Or<network::Answer> Sessions::request(const Identity& who, const Question& question) {
  for (bool is_renewed = false;; is_renewed = true) {
    const auto token = token_of(who);
    if (!token) return std::unexpected(token.error());
    auto answer = client_.ask(question, *token);
    // Changes nothing: it only finds out whether `who` still holds after the wait for the answer,
    // which is otherwise dropped.
    if (const auto same = store_.as(who, [](Sqlite&) {}); !same) {
      return std::unexpected(same.error());
    }
    if (!answer || is_renewed || refusal_of(*answer) != Refused::SessionRequired) return answer;
    if (const auto renewed = renew(who, *token); !renewed) {
      return std::unexpected(renewed.error());
    }
  }
}

Or<> Sessions::renew(const Identity& who, const SecretText& refused) {
  std::lock_guard lock(renewing_);
  std::string request;  // the same until an answer is stored, so that a lost one can be had again
  const auto session = store_.change([&](Sqlite&, AuthRecord& record) -> Or<Session> {
    if (record.identity(store_.install_id()) != who) return std::unexpected(Refused::Superseded);
    if (record.requires_login) return std::unexpected(Refused::SessionRequired);
    // Two threads are refused with token A. The first stores B; the second, let in after it, finds
    // B here, leaves `request` empty and asks again with B.
    if (record.session->access_token == refused) {
      if (!record.rotation_id) record.rotation_id = Uuid::random().text();
      request = *record.rotation_id;
    }
    return *record.session;
  });
  if (!session) return std::unexpected(session.error());
  if (request.empty()) return {};  // another request was quicker

  const auto next = client_.renew(session->refresh_token, request);
  const bool has_ended = !next && next.error() == Refused::SessionRequired;
  if (!next && !has_ended) return std::unexpected(next.error());
  if (next && next->account_id != who.account) return std::unexpected(Refused::AccessDenied);
  // The service was asked outside the store, so the record may have changed since. Only the very
  // session that was renewed is replaced.
  const auto stored = store_.change([&](Sqlite&, AuthRecord& record) -> Or<> {
    if (record.identity(store_.install_id()) != who || record.session != *session) {
      return std::unexpected(Refused::Superseded);
    }
    if (next) record.session = *next;
    record.requires_login = has_ended;
    record.rotation_id.reset();
    return {};
  });
  if (!stored || !has_ended) return stored;
  // Comes after the record is stored, and with renewing_ still held: the callback must not renew a
  // session on this thread, or it would lock twice.
  ended_();
  return std::unexpected(Refused::SessionRequired);
}

Or<network::Answer> Sessions::request_as_anybody(const Question& question) {
  const auto who = store_.current_session();
  if (!who) return std::unexpected(who.error());
  if (!who->is_local) {
    auto answer = request(who->identity, question);
    // An ended session falls through to the guest; other failures, such as Superseded, don't.
    if (answer || answer.error() != Refused::SessionRequired) return answer;
  }
  SecretText refused;
  for (bool is_renewed = false;; is_renewed = true) {
    const auto token = token_of_guest(refused);
    if (!token) return std::unexpected(token.error());
    auto answer = client_.ask(question, *token);
    if (!answer || is_renewed || refusal_of(*answer) != Refused::SessionRequired) return answer;
    refused = *token;
  }
}

Or<SecretText> Sessions::token_of_guest(const SecretText& refused) {
  std::lock_guard lock(renewing_);
  if (const auto known = guest(); known && known->access_token != refused) {
    return known->access_token;
  }
  // Stored before the service hears of it, so that the next start enters as the same guest.
  const auto secret = store_.change([](Sqlite&, AuthRecord& record) -> Or<SecretText> {
    if (record.guest_claimed) return std::unexpected(Refused::SessionRequired);
    if (!record.guest_secret) record.guest_secret = SecretText::random();
    return *record.guest_secret;
  });
  if (!secret) return std::unexpected(secret.error());
  const auto session = client_.enter_as_guest(store_.install_id(), *secret);
  if (!session) return std::unexpected(session.error());
  guest_.set(*session);
  return session->access_token;
}

}  // namespace quillvox::account
