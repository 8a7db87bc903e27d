/*
 * Keeps one consent in line between the service, the rows of the profile and the gate that sharing
 * goes through. The calls that touch the state lock the mutex and start with enter(), which loads
 * what is stored for whoever is signed in; ask() then puts the question, follow() adapts the state
 * to the answer, and open_gate() publishes it. now_ is what holds and stored_ what the rows say,
 * so save() writes only a difference. ask(), save() and open_gate() dereference who_, so none of
 * them may run before enter() has succeeded.
 */
#include "service/sharing/consent.h"

#include <algorithm>

#include "base/log.h"
#include "text/cleanup/text.h"

namespace quillvox::sharing {

using base::Sqlite;

struct ConsentRequest {
  bool enabled = false;
  std::optional<std::uint32_t> version;
  std::optional<std::string> policy;
  std::optional<Uuid> expected;  // only this one is taken back
};
RECORD(ConsentRequest, FIELD(enabled), FIELD(version, Omit), FIELD(policy, "policyId", Omit),
       FIELD(expected, "expectedConsentId", Omit))

struct ConsentReply {
  bool allowed = false;
  std::optional<bool> enabled;  // one of the two kinds says so in as many words
  std::optional<ConsentNotice> notice;
  bool paused = false;
  std::optional<Uuid> id;

  bool names(const ConsentState& consent) const { return id && id == consent.id; }
};
RECORD(ConsentReply, FIELD(allowed), FIELD(enabled, NotNull), FIELD(notice),
       FIELD(paused, Defaulted), FIELD(id, "consentId", Required))

namespace {

bool is_line(std::string_view text, std::size_t longest) {
  // Leaves out the control characters 0 to 31 and 127 to 159, so a line break or a tab fails. The
  // length is counted in characters, not in bytes.
  const auto is_plain = [](char32_t c) { return c >= 32 && (c < 127 || c > 159); };
  return !cleanup::trim(text).empty() && cleanup::count_characters(text) <= longest &&
         cleanup::all_characters(text, is_plain);
}

// An answer that contradicts itself, or what was asked, is none.
bool is_consistent(const ConsentReply& reply, const std::string* wanted_policy) {
  // Without `enabled`, the id is compared with itself and passes; `enabled` true without an id, or
  // false with one, is refused.
  if (reply.enabled.value_or(reply.id.has_value()) != reply.id.has_value()) return false;
  if (reply.id && reply.id->is_nil()) return false;
  if (reply.allowed != reply.notice.has_value()) return false;
  if (reply.notice && !reply.notice->is_valid()) return false;
  // A paused answer has to name a consent and can't be allowed, so by the check on the notice it
  // carries none. follow() relies on that.
  if (reply.paused && (!reply.id || reply.allowed)) return false;
  return !wanted_policy || (reply.id && reply.allowed && reply.notice->policy == *wanted_policy);
}

ConsentIssue issue_of(Refusal refusal) {
  if (refusal == Refusal::Unsupported) return ConsentIssue::Unsupported;
  const bool is_session = refusal == Refusal::SessionRequired || refusal == Refusal::SessionChanged;
  return is_session ? ConsentIssue::Session : ConsentIssue::Unavailable;
}

}  // namespace

bool is_policy(std::string_view text) {
  return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

bool ConsentNotice::is_valid() const {
  return is_line(operator_name, 256) && is_line(contact, 254) && contact.contains('@') &&
         is_line(country, 96) && is_policy(policy);
}

// ---- What the pages ask for ----

Or<ConsentView> Consent::look() {
  std::lock_guard lock(mutex_);
  const auto who = enter();
  if (!who) return ConsentView{.issue = issue_of(who.error())};
  return end(ask(nullptr));
}

Or<ConsentView> Consent::give(const std::string& policy) {
  std::lock_guard lock(mutex_);
  if (const auto who = enter(); !who) return std::unexpected(who.error());
  // A withdrawn consent blocks a new one until the service has confirmed the withdrawal. An active
  // one may be given again, for example under another policy.
  const bool is_free = now_.kind == ConsentState::None || now_.kind == ConsentState::Active ||
                       (now_.kind == ConsentState::Old && kind_.replaces_old);
  if (!is_policy(policy) || !is_free) return std::unexpected(Refusal::Unavailable);
  const auto reply = ask(&policy);
  if (!reply) return std::unexpected(reply.error());
  // set() changes now_ and the gate before it writes, so after a failed write the earlier state
  // has to be put back.
  const ConsentState before = now_;
  if (!set({ConsentState::Active, reply->id, policy})) {
    set(before);
    return std::unexpected(Refusal::Unavailable);
  }
  return end(reply);
}

Or<ConsentView> Consent::take_back() {
  // Comes before the lock, because another call may hold the mutex for as long as the service
  // takes to answer.
  gate_.bar(true);  // which also ends what others ask the service for
  std::lock_guard lock(mutex_);
  const auto who = enter();
  // It may have been given on another computer.
  const auto given = now_.id ? now_.id : remote_;
  if (who && now_.kind != ConsentState::Withdrawn && given) set({ConsentState::Withdrawn, given});
  // The gate is emptied before the bar is lifted; the other way round, the old terms could be
  // picked up in between. This also covers the case that enter() failed and set() wasn't called.
  gate_.set({});
  gate_.bar(false);
  if (!who) return std::unexpected(who.error());
  return end(ask(nullptr));
}

Or<ConsentView> Consent::end(const Or<ConsentReply>& reply) {
  // Without an answer the state stays as it is, so an active consent opens the gate even while the
  // service can't be reached.
  if (reply) follow(*reply);
  open_gate();
  ConsentView view{.enabled = now_.kind == ConsentState::Active,
                   .remote_enabled = now_.kind == ConsentState::Old,
                   .pending_deletion = now_.kind == ConsentState::Withdrawn,
                   .online = reply.has_value()};
  if (reply) {
    view.allowed = reply->allowed;
    view.remote_enabled = reply->id.has_value();
    view.paused = reply->paused;
    view.notice = reply->notice;
  } else {
    view.issue = issue_of(reply.error());
  }
  return view;
}

// ---- For whoever shares ----

bool Consent::settle(const base::OperationBudget& budget) {
  std::lock_guard lock(mutex_);
  if (!enter()) return false;
  // Tries again to write what couldn't be written earlier; if nothing differs, it does nothing.
  save();
  open_gate();
  if (now_.kind != ConsentState::Withdrawn) return false;
  const auto reply = ask(nullptr, budget);
  if (reply) follow(*reply);
  // Without a session, nobody can say it.
  if (!reply && issue_of(reply.error()) == ConsentIssue::Session) return false;
  return now_.kind == ConsentState::Withdrawn;
}

Or<> Consent::confirm(const Permission& permission) {
  std::lock_guard lock(mutex_);
  if (const auto who = enter(); !who) return std::unexpected(who.error());
  const auto reply = ask(nullptr, permission.holds);
  if (!reply) return std::unexpected(reply.error());
  follow(*reply);
  // `holds` is looked at only after follow(), which may have closed the gate. A pause refuses
  // sharing for now but leaves the consent standing.
  const bool holds = permission.holds.may_continue() && !reply->paused;
  return holds ? Or<>() : std::unexpected(Refusal::Unavailable);
}

// ---- With the mutex locked ----

// Whoever is signed in now, with their consent.
Or<Identity> Consent::enter() {
  const auto now = store_.current_session();
  if (!now || now->is_local) {
    who_.reset();
    gate_.set({});
    return std::unexpected(Refusal::SessionRequired);
  }
  // The rows are read only when the identity changes: reading them on each call would overwrite a
  // now_ that couldn't be written yet.
  if (who_ == now->identity) return now->identity;
  const auto read =
      store_.as(now->identity, [&](Sqlite& db) { return kind_.read(db, now->identity); });
  if (!read) return std::unexpected(Refusal::Unavailable);
  who_ = now->identity;
  now_ = stored_ = *read;
  remote_ = read->id;
  return now->identity;
}

// One that was taken back is all that there is to say, until the service has heard it.
Or<ConsentReply> Consent::ask(const std::string* wanted_policy,
                              const base::OperationBudget& budget) {
  const Route* route = &kind_.change;
  Body body;
  if (now_.kind == ConsentState::Withdrawn) {
    body = Body(ConsentRequest{.expected = now_.id});
  } else if (wanted_policy) {
    body = Body(ConsentRequest{.enabled = true, .version = 2, .policy = *wanted_policy});
  } else {
    route = &kind_.status;
    body = Body::of_json(kind_.question);
  }
  auto reply = requests_.ask<ConsentReply>(*who_, *route, body, budget);
  if (!reply) return reply;
  // A confirmed withdrawal may come back as allowed but without a notice, which is_consistent()
  // would refuse. Clearing `allowed` lets it count, so that follow() can drop the consent.
  if (now_.kind == ConsentState::Withdrawn && !reply->id && !reply->notice) reply->allowed = false;
  if (!is_consistent(*reply, wanted_policy)) return std::unexpected(Refusal::Unavailable);
  remote_ = reply->id;
  return reply;
}

void Consent::follow(const ConsentReply& reply) {
  const bool is_same = reply.names(now_);
  bool stays = false;
  // A withdrawn consent stays until the service no longer names its id. An active one stays if the
  // id is the same and the policy too, or if the answer is paused and has no notice to compare.
  // None and Old never stay, but remote_ keeps an id that the service named, for take_back().
  if (now_.kind == ConsentState::Withdrawn) {
    stays = is_same;
  } else if (now_.kind == ConsentState::Active) {
    stays = is_same && (reply.paused || (reply.notice && reply.notice->policy == now_.policy));
  }
  if (!stays) set({});
}

// Or closes it.
void Consent::open_gate() {
  const bool is_active = now_.kind == ConsentState::Active;
  gate_.set(is_active ? std::optional(Terms{*who_, *now_.id, now_.policy}) : std::nullopt);
}

// False: it couldn't be written, and holds only for this run.
bool Consent::set(ConsentState now) {
  // Memory and gate come first, so a withdrawal takes effect even if the write fails.
  now_ = std::move(now);
  open_gate();
  return save();
}

bool Consent::save() {
  if (now_ == stored_) return true;
  const auto written = store_.as(*who_, [&](Sqlite& db) { kind_.write(db, *who_, stored_, now_); });
  // Moves on only after a successful write, so the next save() still passes what really stands in
  // the rows as `before`.
  if (written) stored_ = now_;
  if (!written) base::log_diagnostic(base::LogLevel::Warn, "A consent can't be written down");
  return written.has_value();
}

}  // namespace quillvox::sharing
