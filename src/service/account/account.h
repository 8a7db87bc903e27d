// Signing in and out at the makers' service.
//
// Nobody needs it to dictate. Dictations belong to whoever has the computer: its local user, or who
// has signed in. So that none is lost, nobody signs in while there are unfinished ones, and the
// moment in which the account changes pauses all dictations (job::DictationCoordinator::Pause).
//
// Each flow is a step on the sign-in record, a question to the service, and a second step that
// stores the answer if the record still fits. Any thread may call it but GTK's: the caller waits
// for the answer.
#pragma once

#include "base/thread.h"
#include "dictation/job/coordinator.h"
#include "dictation/job/recovery.h"
#include "service/account/link.h"
#include "service/account/standing.h"

namespace quillvox::account {

// How signing out went.
struct SignOutBusy {
  recordings::DictationId token;  // this dictation is on its way
};
struct SignOutUndecided {};  // there are other unfinished dictations than the user saw
struct SignedOut {};
RECORD_AS(SignOutBusy, "SignOut::Busy", {}, FIELD(token))
using SignOut = std::variant<SignOutBusy, SignOutUndecided, SignedOut>;
UNION(SignOut, "kind", "busy", "needs_decision", "signed_out")

class Account {
 public:
  Account(Service service, profile::AccessStore& store, job::DictationCoordinator& dictations,
          job::Recovery& unfinished);
  ~Account() { stop(); }
  // At the program's end: whatever waits for the service ends within milliseconds.
  void stop() { life_.stop(); }

  base::Watch<AccountView>& view() { return standing_.view(); }

  // Sends a code to this address. Answers the name by which the others know it.
  // CoordinationRequired, as from `verify`: somebody is signed in, or there are unfinished
  // dictations.
  Or<Uuid> begin(std::string_view address);
  Or<> resend(const Uuid& challenge);
  Or<> cancel(const Uuid& challenge);
  // Signs in with the code. Whoever dictates meanwhile is waited for.
  Or<> verify(const Uuid& challenge, std::string_view code);
  // The same with a link, but returns at once: the view tells how it went. False: it is another
  // link, and nothing happens.
  bool open_link(std::string_view link);

  // The user has seen the unfinished dictations of this revision, and may want them deleted.
  Or<SignOut> sign_out(std::uint64_t seen_revision, bool delete_unfinished);

  // For whatever else the service offers: see sessions.h.
  Or<network::Answer> request(const profile::Identity& who, const Question& question) {
    return sessions_.request(who, question);
  }
  Or<network::Answer> request_as_anybody(const Question& question) {
    return sessions_.request_as_anybody(question);
  }
  // What the service tells without being told who asks.
  Or<network::Answer> request_as_nobody(const Question& question) const {
    return client_.ask(question);
  }
  const Service& service() const { return client_.service(); }

 private:
  // Runs a step on the sign-in record. The view has followed when it returns.
  template <class Step>
  auto change(const Step& step) {
    auto done = store_.change([&](base::Sqlite&, AuthRecord& record) { return step(record); });
    standing_.changed();
    return done;
  }
  Or<> check_all_is_finished();
  Or<> keep(Attempt attempt, const Timing& timing);
  std::unexpected<Refused> give_up(const Attempt& attempt, Refused why,
                                   std::initializer_list<Refused::Kind> for_good);
  Or<> exchange(const Or<Attempt>& attempt, const Proof& proof);
  Or<> let_in(const Attempt& attempt, const Session& session);
  void forget(const SecretText& refresh_token);
  void follow(const SignInLink& link);

  const base::OperationBudget life_;
  profile::AccessStore& store_;
  job::DictationCoordinator& dictations_;
  job::Recovery& unfinished_;
  const Client client_;
  Sessions sessions_;
  Standing standing_;
  base::TaskPool farewells_{1, "farewells"};  // to the service: nobody waits for its answer
  base::TaskPool links_{1, "links"};          // one by one: opened twice, a link is used once
};

}  // namespace quillvox::account
