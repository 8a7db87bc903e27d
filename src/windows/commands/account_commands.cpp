// Signing in and out at the makers' service. What comes of it stands in the account's view.
#include "base/log.h"
#include "service/account/account.h"
#include "service/sharing/sharing.h"
#include "system/desktop/entries.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {

// Names the sign-in that has begun. The page sends the same identifier back to resend the code,
// verify it or cancel.
struct CodeRequested {
  base::Uuid challenge_id;
};
RECORD(CodeRequested, FIELD(challenge_id, "challengeId"))

// What signing out would leave behind, or the dictation that is in its way.
struct DictationOnItsWay {
  recordings::DictationId token;
};
RECORD_AS(DictationOnItsWay, "SignOutHindrance::Busy", {}, FIELD(token))
using SignOutHindrance = std::variant<DictationOnItsWay>;
// The page tells a hindrance by its `kind`, "busy"; the outer union below is declared without a
// tag of its own.
UNION(SignOutHindrance, "kind", "busy")
using SignOutPreview = std::variant<job::RecoveryList, SignOutHindrance>;
UNION(SignOutPreview, Untagged, "", "")

namespace {

using account::Account;
using profile::Refused;

// No identifier or revision is given here, so both fall back to `arguments`: a badly written
// challengeId is "malformed", too. Being exact, it also refuses keys that a command doesn't
// declare.
constexpr Refusals kAccount{.arguments = R"({"code":"malformed"})",
                            .service = R"({"code":"unprovisioned"})",
                            .crash = R"({"code":"storage"})",
                            .exact = true};

std::expected<CodeRequested, Refused> auth_begin(Account& account, std::string email) {
  // The e-mail holds a link, too. Without it there is still the code.
  if (const auto kept = desktop::keep_link_entry(); !kept) {
    base::log_diagnostic(base::LogLevel::Warn, "links can't sign in: " + kept.error());
  }
  // The link entry above may fail with no more than a warning; only a failure here reaches the
  // page as an error.
  const auto challenge = account.begin(email);
  if (!challenge) return std::unexpected(challenge.error());
  return CodeRequested{*challenge};
}

std::expected<void, Refused> auth_resend(Account& account, base::Uuid challenge) {
  return account.resend(challenge);
}

std::expected<void, Refused> auth_verify_code(Account& account, base::Uuid challenge,
                                              std::string code) {
  return account.verify(challenge, code);
}

std::expected<void, Refused> auth_cancel(Account& account, base::Uuid challenge) {
  return account.cancel(challenge);
}

// A hindrance is a result, not an error: the page gets it as a successful answer. Errors are left
// for a missing session and for a list that can't be read.
std::expected<SignOutPreview, Refused> auth_sign_out_preview(Account& account,
                                                             job::DictationControl& dictations,
                                                             job::Recovery& recovery) {
  if (account.view().value().mode == account::AccountMode::SignedOut) {
    return std::unexpected(Refused::SessionRequired);
  }
  // Comes before the list is read: while a dictation is live, the page learns only of that one,
  // not of unfinished ones.
  if (const auto live = dictations.latest_live()) return SignOutHindrance{DictationOnItsWay{*live}};
  auto unfinished = recovery.list();
  if (!unfinished) return std::unexpected(unfinished.error());
  return std::move(*unfinished);
}

// Sharing is a pointer because it may not have started; signing out must work without it. By
// reference, the call would be refused as "unprovisioned".
std::expected<account::SignOut, Refused> auth_sign_out(Account& account, sharing::Sharing* sharing,
                                                       records::Counter revision,
                                                       bool discard_pending) {
  // Before the account signs out, while the session still stands.
  if (sharing) sharing->say_goodbye();
  return account.sign_out(revision.value, discard_pending);
}

}  // namespace

// Keys belong to the parameters taken by value, from left to right: in auth_sign_out the account
// and sharing come from the App, so "expectedPendingRevision" fills `revision` and
// "discardPending" the bool. The compiler checks only how many keys there are; two in the wrong
// order would still build.
void add_account_commands(Commands& c) {
  c.add(kAccount, "auth_begin", From::Main, On::Pool, &auth_begin, "email");
  c.add(kAccount, "auth_resend", From::Main, On::Pool, &auth_resend, "challengeId");
  c.add(kAccount, "auth_verify_code", From::Main, On::Pool, &auth_verify_code, "challengeId",
        "code");
  c.add(kAccount, "auth_cancel", From::Main, On::Pool, &auth_cancel, "challengeId");
  c.add(kAccount, "auth_sign_out_preview", From::Main, On::Pool, &auth_sign_out_preview);
  c.add(kAccount, "auth_sign_out", From::Main, On::Pool, &auth_sign_out, "expectedPendingRevision",
        "discardPending");
}

}  // namespace quillvox::commands
