/*
 * Joins what happens in the program to the two kinds of sharing, each with a Consent, a store of
 * things to send and an Errand. Events are added to the store first, and the errand is woken if
 * there is something for it; its work then settles the consent and sends. Gates, which follow the
 * history policy and the account, hold back what may not go. Only who_ is guarded by the mutex
 * here.
 */
#include "service/sharing/sharing.h"

namespace quillvox::sharing {

using namespace std::chrono_literals;

// Members are built in the order of their declaration, so the errands come after the consents and
// stores that their functions use, and are destroyed before them.
Sharing::Sharing(const Around& around)
    : around_(around),
      requests_(around.account),
      reports_(requests_, around.store, around.history, around.results, around.recordings),
      to_dictations_(kDictations, requests_, around.store),
      to_program_reports_(kProgramReports, requests_, around.store),
      dictations_({.consent = to_dictations_,
                   .requests = requests_,
                   .store = around.store,
                   .results = around.results,
                   .history = around.history,
                   .recordings = around.recordings,
                   .settings = around.settings,
                   .pause = around.pause}),
      program_reports_(to_program_reports_, requests_),
      send_dictations_("share-texts", around.pause,
                       [this] {
                         // Settling comes before sending. Its result is kept in a variable so that
                         // send runs whatever it was.
                         const bool is_withdrawn = to_dictations_.settle(life_);
                         return dictations_.send() || is_withdrawn;
                       }),
      send_program_reports_("share-checks", around.pause, [this] {
        const bool is_withdrawn = to_program_reports_.settle(life_);
        return program_reports_.send() || is_withdrawn;
      }) {
  // Subscribes before the present state is read at the end of the constructor; the other way
  // round, a change in between would be lost.
  subscriptions_.push_back(around_.policy.watch().subscribe(
      [this](const settings::HistoryPolicy& policy, std::uint64_t) { follow(policy); }));
  subscriptions_.push_back(
      around_.account.view().subscribe([this](auto&&...) { follow_account(); }));
  subscriptions_.push_back(around_.recordings.changes().subscribe([this](auto&&...) {
    if (to_dictations_.gate().now()) send_dictations_.wake();
  }));
  subscriptions_.push_back(around_.listeners.add(*this));
  follow(around_.policy.snapshot());
  follow_account();
}

Sharing::~Sharing() {
  // Goes first, so that no subscription opens a gate or wakes an errand while the rest is being
  // shut down.
  subscriptions_.clear();
  life_.stop();
  for (Consent* consent : {&to_dictations_, &to_program_reports_}) consent->gate().set({});
}

// ---- What changes what may be shared ----

void Sharing::follow(const settings::HistoryPolicy& policy) {
  // Dictations need a history that is kept, program reports don't: with the history disabled but
  // saving allowed, only the latter may go.
  to_dictations_.gate().allow(policy.enabled && !policy.without_saving);
  to_program_reports_.gate().allow(!policy.without_saving);
}

void Sharing::follow_account() {
  const auto now = around_.store.current_session();
  // If the session can't be read, gates and who_ stay as they were.
  if (!now) return;
  const auto who = now->is_local ? std::nullopt : std::optional(now->identity);
  {
    std::lock_guard lock(mutex_);
    // The view also changes for other reasons; without this, each change would empty the gates of
    // the same user.
    if (who == who_) return;
    who_ = who;
  }
  for (const Topic topic : {Topic::Dictations, Topic::Program}) {
    // What the last user consented to must not hold for the next one. The errand settles the
    // consent anew, outside the lock.
    consent_to(topic).gate().set({});
    if (who) errand_for(topic).wake();
  }
}

Or<> Sharing::check_scope(const std::string& account_scope) {
  const auto now = around_.store.current_session();
  // The page may still show an account that has since been replaced. A local user never matches.
  const bool is_same = now && !now->is_local && now->scope().text() == account_scope;
  return is_same ? Or<>() : std::unexpected(Refusal::SessionRequired);
}

Or<ConsentView> Sharing::give(Topic topic, const std::string& account_scope,
                              const std::string& policy) {
  if (const auto same = check_scope(account_scope); !same) return std::unexpected(same.error());
  // Recordings must be kept for at least a day before dictations can be consented to; with 0 days
  // only Topic::Program is possible.
  const auto keeps = around_.policy.snapshot();
  const auto recordings = around_.recordings.status({});
  const bool is_possible =
      !keeps.without_saving &&
      (topic == Topic::Program || (keeps.enabled && recordings && recordings->days > 0));
  if (!is_possible) return std::unexpected(Refusal::Unavailable);
  return consent_to(topic).give(policy);
}

Or<ConsentView> Sharing::take_back(Topic topic, const std::string& account_scope) {
  if (const auto same = check_scope(account_scope); !same) return std::unexpected(same.error());
  auto view = consent_to(topic).take_back();
  // The caller doesn't wait for the deletion; the errand takes it up.
  if (view && view->pending_deletion) errand_for(topic).wake();
  return view;
}

void Sharing::say_goodbye() {
  // Each consent gets 3 seconds of its own, one after the other, and signing out doesn't depend on
  // the result.
  for (const Topic topic : {Topic::Dictations, Topic::Program}) {
    (void)consent_to(topic).settle(base::OperationBudget::lasting(3s));
  }
}

// ---- What is shared ----

void Sharing::finished(const state::Finished& dictation) {
  if (dictations_.add(dictation)) send_dictations_.wake();
}

void Sharing::settled(const state::Finished& dictation) {
  if (program_reports_.add(dictation)) send_program_reports_.wake();
}

void Sharing::checked(const state::Step& step) {
  if (program_reports_.add(step)) send_program_reports_.wake();
}

Or<SentReport> Sharing::send(const Report& report) {
  auto sent = reports_.send(report);
  // A report that the service already had leaves the shared dictation's correction alone. Whatever
  // becomes of the correction, the caller gets the report's result.
  const bool is_new = sent && !sent->was_known;
  if (is_new && dictations_.correct(report.dictation.id, report.correction)) {
    send_dictations_.wake();
  }
  return sent;
}

std::expected<state::ResultView, results::ResultError> Sharing::edit(
    const results::ResultReference& result, std::string text, bool is_typed) {
  auto edited = dictations_.edit(result, std::move(text), is_typed);
  if (edited && is_typed && to_dictations_.gate().now()) send_dictations_.wake();
  return edited;
}

}  // namespace quillvox::sharing
