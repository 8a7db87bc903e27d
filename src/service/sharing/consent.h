// A consent to share something on and on, until the user takes it back.
//
// There are two, to share dictations and to share reports on how the program runs, and one routine
// for both. The service says how a consent stands; what the profile has of it is brought in line
// with each answer. Only one thing never waits for the service: a consent that was taken back ends
// at once, and the service is told until it has confirmed that.
#pragma once

#include "service/sharing/permission.h"
#include "service/sharing/requests.h"

namespace quillvox::sharing {

// To whom it all goes, and on which terms.
struct ConsentNotice {
  std::string operator_name, contact, country, policy;
  bool is_valid() const;
};
RECORD(ConsentNotice, FIELD(operator_name, "operator"), FIELD(contact), FIELD(country),
       FIELD(policy, "policyId"))
bool is_policy(std::string_view text);  // 64 hexadecimal digits

enum class ConsentIssue : std::uint8_t { Unsupported, Session, Unavailable };
TEXTS(ConsentIssue, {Unsupported, "unsupported"}, {Session, "session"},
      {Unavailable, "unavailable"})

// As the pages see it.
struct ConsentView {
  bool allowed = false;         // by the service: it can be given
  bool enabled = false;         // here
  bool remote_enabled = false;  // the account has given it, here or elsewhere
  bool paused = false;          // by the service, which takes nothing now
  std::optional<ConsentNotice> notice;
  bool pending_deletion = false;  // taken back, which the service hasn't confirmed
  bool online = false;            // the service has answered
  std::optional<ConsentIssue> issue;
};
RECORD(ConsentView, FIELD(allowed), FIELD(enabled), FIELD(remote_enabled, "remoteEnabled"),
       FIELD(paused), FIELD(notice), FIELD(pending_deletion, "pendingDeletion"), FIELD(online),
       FIELD(issue))

// How a consent stands by the profile.
struct ConsentState {
  enum Kind : std::uint8_t {
    None,
    Active,
    Withdrawn,  // which the service hasn't confirmed
    Old,        // of an earlier version, without terms: it can only be taken back
  };
  Kind kind = None;
  std::optional<Uuid> id = {};
  std::string policy = {};  // of an active one
  bool operator==(const ConsentState&) const = default;
};

// What differs between the two.
struct ConsentKind {
  Route status, change;
  std::string_view question;  // what the status request says, as JSON; empty: nothing
  bool replaces_old;          // it can be given before an old one was taken back
  // Both inside an operation of the store. `before` is what stands there.
  ConsentState (*read)(base::Sqlite&, const Identity&);
  void (*write)(base::Sqlite&, const Identity&, const ConsentState& before, const ConsentState&);
};
extern const ConsentKind kDictations, kProgramReports;

// What the service says.
struct ConsentReply;

class Consent {
 public:
  // All must outlive it.
  Consent(const ConsentKind& kind, const Requests& requests, profile::AccessStore& store)
      : kind_(kind), requests_(requests), store_(store) {}

  Gate& gate() { return gate_; }

  // What the pages ask for. Each waits for the service.
  Or<ConsentView> look();
  Or<ConsentView> give(const std::string& policy);
  // Nothing is shared any more from the call on, whatever the service says.
  Or<ConsentView> take_back();

  // For whoever shares: looks who is signed in, and tells the service of a consent that was taken
  // back. Answers whether that has to be said again.
  bool settle(const base::OperationBudget& budget = {});
  // Success: the service still holds it, on the same terms, and takes what is shared under it.
  Or<> confirm(const Permission& permission);

 private:
  Or<Identity> enter();
  Or<ConsentReply> ask(const std::string* wanted_policy, const base::OperationBudget& budget = {});
  Or<ConsentView> end(const Or<ConsentReply>& reply);
  void follow(const ConsentReply& reply);
  void open_gate();
  bool set(ConsentState now);
  bool save();

  const ConsentKind& kind_;
  const Requests& requests_;
  profile::AccessStore& store_;
  Gate gate_;

  std::mutex mutex_;  // held while the service is asked, never while something is shared
  std::optional<Identity> who_;
  ConsentState now_, stored_;   // they differ as long as the disk is full
  std::optional<Uuid> remote_;  // the one that the service named last
};

}  // namespace quillvox::sharing
