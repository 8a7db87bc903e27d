/*
 * A thread alternates between look(), which brings the view up to date and finds the next task,
 * and ask(), which puts the service's answer into contact_. Other threads call look() too, through
 * changed() and link_failed(), so the view has followed when those return. mutex_ guards what they
 * share, but isn't held while the service is asked; ask() therefore checks afterwards that
 * contact_ still belongs to the same identity.
 */
#include "service/account/standing.h"

#include <algorithm>

#include "base/thread.h"

namespace quillvox::account {

using namespace std::chrono_literals;
using base::Sqlite;
using profile::Identity;

namespace {

// Long enough, yet small enough to be added to the clock's time in wait_for, which the largest
// duration would overflow.
constexpr auto kForever = std::chrono::hours(24 * 365);
constexpr auto kPause = 30s;  // while the service can't be reached

const base::Clock& clock() {
  return base::Clock::system();
}

std::string text_of(std::int64_t unix_milliseconds) {
  const base::UtcTime time{std::chrono::milliseconds(unix_milliseconds)};
  return base::format_milliseconds(time);
}

// An expired code becomes Unavailable, so ask() tries again after kPause instead of giving up. An
// answer from a cache counts as malformed, since it says nothing about now.
Or<AccessReply> reply_in(const network::Answer& answer) {
  if (answer.status != 200) {
    const Refused refusal = refusal_of(answer);
    // Of codes, this question knows nothing.
    return std::unexpected(refusal == Refused::ChallengeExpired ? Refused::Unavailable : refusal);
  }
  const auto reply = records::from_json<AccessReply>(base::as_text(answer.body));
  if (!reply || !reply->time.ends_with('Z') || !base::parse_rfc3339(reply->time) ||
      !answer.is_uncached()) {
    return std::unexpected(Refused::Malformed);
  }
  return *reply;
}

}  // namespace

Standing::Standing(Sessions& sessions, profile::AccessStore& store)
    : sessions_(sessions), store_(store) {
  (void)look();
  thread_ = base::start_thread("account", [this](const std::stop_token& stop) { run(stop); });
}

void Standing::changed() {
  {
    std::lock_guard lock(mutex_);
    link_failure_.reset();
    // Set under the mutex, so a change between look() and the wait in run() isn't slept through.
    has_changed_ = true;
  }
  wake_.notify_all();
  (void)look();
}

void Standing::link_failed(AccountReason why) {
  {
    std::lock_guard lock(mutex_);
    link_failure_ = why;
  }
  (void)look();
}

void Standing::run(const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    const Task task = look();
    if (task.ask) {
      ask(*task.ask);
      continue;
    }
    std::unique_lock lock(mutex_);
    wake_.wait_for(lock, stop, task.rest, [&] { return has_changed_; });
    has_changed_ = false;
  }
}

Standing::Task Standing::look() {
  std::lock_guard lock(mutex_);
  Task task{.ask = {}, .rest = kForever};
  const auto record = store_.change([](Sqlite&, AuthRecord& now) { return now; });
  if (!record) return {.ask = {}, .rest = kPause};

  const auto now = base::unix_milliseconds(clock().utc());
  if (record->pending) {
    // At least 1 ms, so that a code past its time doesn't make run() loop without rest.
    task.rest =
        std::chrono::milliseconds(std::max<std::int64_t>(record->pending->expires - now, 1));
  }
  const auto who = record->identity(store_.install_id());
  if (!who || record->session_is_guest() || record->requires_login) {
    contact_.reset();
  } else {
    // Another identity starts afresh, so no reply shows up under a different account.
    if (!contact_ || contact_->who != *who) contact_ = Contact{*who};
    // From seconds to milliseconds: a limit at 1,000 s with now = 970,000 ms leaves 30,000. The
    // later of this and the pause in contact_ counts.
    const std::chrono::milliseconds forbidden(std::int64_t(record->service_retry_at) * 1000 - now);
    const auto wait =
        std::max<std::chrono::nanoseconds>(contact_->next - clock().monotonic(), forbidden);
    if (!contact_->is_over && wait <= 0s) task.ask = who;
    if (!contact_->is_over) task.rest = std::min(task.rest, wait);
  }

  view_.change([&](AccountView& shown) {
    AccountView next = view_of(*record);
    // The old revision goes in before the comparison, so only a difference in content counts it
    // up.
    next.revision = shown.revision;
    if (next == shown) return false;
    ++next.revision.value;
    shown = std::move(next);
    return true;
  });
  return task;
}

void Standing::ask(const Identity& who) {
  const auto answer = sessions_.request(who, {.path = "/v1/access"});
  const Or<AccessReply> reply = answer ? reply_in(*answer) : std::unexpected(answer.error());
  const auto failed_as = [&](Refused::Kind kind) { return !reply && reply.error().kind == kind; };
  std::optional<std::chrono::seconds> pause;
  if (failed_as(Refused::Unavailable) || failed_as(Refused::Storage)) pause = kPause;
  if (failed_as(Refused::RateLimited)) {
    pause = std::chrono::seconds(reply.error().retry_after_seconds);
    const auto until = (clock().utc() + *pause).time_since_epoch();
    (void)store_.change([&](Sqlite&, AuthRecord& record) {
      // Kept in the record, so it holds after a restart too. A longer limit stands, and parts of a
      // second round up: 1000.2 becomes 1001.
      record.service_retry_at = std::max<std::uint64_t>(
          record.service_retry_at, std::chrono::ceil<std::chrono::seconds>(until).count());
    });
  }

  std::lock_guard lock(mutex_);
  if (!contact_ || contact_->who != who) return;
  if (reply) {
    contact_->reply = *reply;
    contact_->replied_at = text_of(base::unix_milliseconds(clock().utc()));
  }
  contact_->is_offline = failed_as(Refused::Unavailable);
  // Success and a refusal without a pause both end the asking, until look() makes a new contact.
  contact_->is_over = !pause;
  contact_->next = clock().monotonic() + pause.value_or(0s);
}

AccountView Standing::view_of(const AuthRecord& record) const {
  AccountView view;
  if (record.pending && !record.pending->id.empty()) {
    const profile::Pending& code = *record.pending;
    view.auth = AuthCodeSent{*Uuid::parse(code.id), text_of(code.expires), text_of(code.resend)};
  }
  if (!record.session || record.session_is_guest()) {
    if (record.pending) view.email_hint = record.pending->hint;
    view.reason = link_failure_;
    return view;
  }
  view.mode = AccountMode::NeedsConnection;
  view.completed_challenge_id = record.completed_challenge_id;
  view.email_hint = record.email_hint;
  if (record.requires_login) view.reason = AccountReason::RequiresLogin;
  if (!contact_) return view;
  // Can't hide RequiresLogin: look() has dropped contact_ in that case.
  if (contact_->is_offline) view.reason = AccountReason::Offline;
  if (const auto& reply = contact_->reply) {
    view.mode = AccountMode::SignedIn;
    view.account_revision = reply->revision;
    view.server_time_micros = reply->time_micros;
    view.last_synced_at = contact_->replied_at;
  }
  return view;
}

}  // namespace quillvox::account
