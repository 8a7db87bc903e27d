// Keeps the view of the account true: as the sign-in record says, and as the service answers.
//
// Its thread sleeps while nobody is signed in and no code is waited for. It tells the service of a
// session that is new here, and tries again every 30 seconds while that can't be reached.
#pragma once

#include <condition_variable>
#include <thread>

#include "service/account/account_view.h"
#include "service/account/sessions.h"

namespace quillvox::account {

// What the service says to whoever is signed in.
struct AccessReply {
  records::Counter revision;  // of the account
  std::string time;
  records::Counter time_micros;
};
RECORD(AccessReply, FIELD(revision, "accountRevision"), FIELD(time, "serverTime"),
       FIELD(time_micros, "serverTimeMicros"))

class Standing {
 public:
  Standing(Sessions& sessions, profile::AccessStore& store);

  base::Watch<AccountView>& view() { return view_; }

  // The sign-in record may be another one. The view has followed when this returns.
  void changed();
  // Why a link didn't sign in. The view says so until the next change.
  void link_failed(AccountReason why);

 private:
  // With the service, in the name of one session.
  struct Contact {
    profile::Identity who;
    std::optional<AccessReply> reply = {};
    std::string replied_at = {};
    bool is_offline = false;
    bool is_over = false;           // there is nothing more to ask
    base::MonotonicTime next = {};  // not before
  };
  struct Task {
    std::optional<profile::Identity> ask;  // in this one's name, now
    std::chrono::nanoseconds rest;         // or else there is nothing to do for so long
  };

  void run(const std::stop_token& stop);
  Task look();
  void ask(const profile::Identity& who);
  AccountView view_of(const AuthRecord& record) const;

  Sessions& sessions_;
  profile::AccessStore& store_;
  base::Watch<AccountView> view_;

  std::mutex mutex_;
  std::condition_variable_any wake_;
  bool has_changed_ = false;
  std::optional<Contact> contact_;
  std::optional<AccountReason> link_failure_;
  std::jthread thread_;  // last member: it ends before what it uses
};

}  // namespace quillvox::account
