// What people send to the makers, each kind only if they want to. README.md in `service` lists it
// all.
//
// The road of a dictation knows nothing of it: this is one of those who are told how dictations
// went. Without a consent nothing is asked and no thread runs.
#pragma once

#include "dictation/state/listener.h"
#include "service/sharing/dictations.h"
#include "service/sharing/errand.h"
#include "service/sharing/program_reports.h"
#include "service/sharing/reports.h"

namespace quillvox::sharing {

// The two things that a consent can be to.
enum class Topic : std::uint8_t { Dictations, Program };

// There is one where the makers have a service. Any thread may call it but the GTK thread.
class Sharing final : public state::Listener {
 public:
  // All of it outlives this.
  struct Around {
    account::Account& account;
    profile::AccessStore& store;
    results::ResultRepository& results;
    history::History& history;
    history::KeptRecordings& recordings;
    settings::HistoryPolicyOwner& policy;
    settings::ProductSettingsOwner& settings;
    state::Listeners& listeners;
    std::chrono::seconds pause{60};  // before something that failed is tried again
  };
  explicit Sharing(const Around& around);
  ~Sharing() override;

  // Reports on single dictations: what else there is to do with them.
  Reports& reports() { return reports_; }
  Or<SentReport> send(const Report& report);

  Or<ConsentView> look(Topic topic) { return consent_to(topic).look(); }
  // In the name of the account that the page shows.
  Or<ConsentView> give(Topic topic, const std::string& account_scope, const std::string& policy);
  Or<ConsentView> take_back(Topic topic, const std::string& account_scope);

  // Edits a text in the history, of which the service may have a copy.
  std::expected<state::ResultView, results::ResultError> edit(
      const results::ResultReference& result, std::string text, bool is_typed);

  // Something happened that isn't part of a dictation. Never waits.
  void checked(const state::Step& step);

  // Before somebody signs out: what they took back is said once more, since nobody could later.
  void say_goodbye();

 private:
  void finished(const state::Finished& dictation) override;
  void settled(const state::Finished& dictation) override;
  void follow_account();
  void follow(const settings::HistoryPolicy& policy);
  Or<> check_scope(const std::string& account_scope);
  Consent& consent_to(Topic topic) {
    return topic == Topic::Dictations ? to_dictations_ : to_program_reports_;
  }
  Errand& errand_for(Topic topic) {
    return topic == Topic::Dictations ? send_dictations_ : send_program_reports_;
  }

  const Around around_;
  const base::OperationBudget life_;
  const Requests requests_;
  Reports reports_;
  Consent to_dictations_, to_program_reports_;
  SharedDictations dictations_;
  ProgramReports program_reports_;
  std::mutex mutex_;
  std::optional<Identity> who_;  // is signed in
  Errand send_dictations_, send_program_reports_;
  std::vector<base::Subscription> subscriptions_;  // last member
};

}  // namespace quillvox::sharing
