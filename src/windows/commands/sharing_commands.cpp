// What the user sends to the makers, and takes back.
#include "service/sharing/sharing.h"
#include "text/cleanup/text.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {
namespace {

using sharing::Or;
using sharing::Sharing;
using sharing::Topic;

// Hands requests about recognition reports and consents to `Sharing`, after checking the arguments
// that it shouldn't see. A report is addressed by the dictation's id together with its revision, a
// consent by its topic, which is fixed at compile time. Failures come back as a `sharing::Refusal`
// inside `Or`, and the `Refusals` tables hold the JSON texts for what goes wrong outside the
// handlers.
constexpr Refusals kReports{.identifier = "\"not_found\"",
                            .revision = "\"invalid_revision\"",
                            .service = "\"history_unavailable\"",
                            .crash = "\"history_worker\"",
                            .window = "\"history_unavailable\""};

Or<sharing::ReportPreview> recognition_report_preview(Sharing& sharing, base::Uuid id,
                                                      records::Counter revision) {
  return sharing.reports().preview({id, revision.value});
}

// A correction goes only if the user has typed it here: what they paste may come from anywhere.
Or<sharing::SentReport> submit_recognition_report(Sharing& sharing, base::Uuid id,
                                                  records::Counter revision, std::string correction,
                                                  bool include_audio,
                                                  std::optional<bool> typed_correction) {
  // A missing flag counts as not typed. The report still goes, only with an empty correction, and
  // so does one whose correction is nothing but blanks. A correction that is kept is sent
  // untrimmed, since `trim` serves the test alone.
  if (!typed_correction.value_or(false) || cleanup::trim(correction).empty()) correction.clear();
  return sharing.send({.dictation = {id, revision.value},
                       .correction = std::move(correction),
                       .with_recording = include_audio});
}

Or<sharing::ReportList> list_recognition_reports(Sharing& sharing) {
  return sharing.reports().list();
}

Or<> delete_recognition_report(Sharing& sharing, base::Uuid id, records::Counter revision,
                               std::optional<std::string> report_id) {
  const auto report = report_id ? records::parse_canonical_uuid(*report_id) : std::nullopt;
  // A missing id and an unreadable one both leave `report` empty. Only the missing one may reach
  // `remove` like that, so the unreadable one is turned away here.
  if (report_id && !report) return std::unexpected(sharing::Refusal::NotFound);
  return sharing.reports().remove({id, revision.value}, report);
}

// ---- Consents ----

constexpr Refusals kConsents{
    .service = "\"unavailable\"", .crash = "\"unavailable\"", .window = "\"unavailable\""};
// The page has to send this very number, to give and to take back alike: 1 or 3 is answered with
// `Unavailable`.
constexpr std::uint32_t kVersion = 2;  // of what a consent means

// The topic is a template argument, so it comes from the command's name and not from the page.
template <Topic kTopic>
Or<sharing::ConsentView> look(Sharing& sharing) {
  return sharing.look(kTopic);
}

template <Topic kTopic>
Or<sharing::ConsentView> change(Sharing& sharing, bool enabled, std::uint32_t version,
                                std::string account_scope, std::optional<std::string> policy) {
  // Giving needs a policy, taking back doesn't: `enabled` without one is refused, while false
  // without one goes through.
  if (version != kVersion || (enabled && !policy)) {
    return std::unexpected(sharing::Refusal::Unavailable);
  }
  // `policy` is read only when giving, and the test above has made sure that it is there.
  return enabled ? sharing.give(kTopic, account_scope, *policy)
                 : sharing.take_back(kTopic, account_scope);
}

}  // namespace

// Keys follow the order of the handlers' parameters, not their names: "expectedAccountScopeId"
// fills `account_scope` and "policyId" fills `policy`.
void add_sharing_commands(Commands& c) {
  c.add(kReports, "recognition_report_preview", From::Main, On::Pool, &recognition_report_preview,
        "id", "revision");
  c.add(kReports, "submit_recognition_report", From::Main, On::Pool, &submit_recognition_report,
        "id", "revision", "correction", "includeAudio", "typedCorrection");
  c.add(kReports, "list_recognition_reports", From::Main, On::Pool, &list_recognition_reports);
  c.add(kReports, "delete_recognition_report", From::Main, On::Pool, &delete_recognition_report,
        "id", "revision", "reportId");

  c.add(kConsents, "corpus_status", From::Main, On::Pool, &look<Topic::Dictations>);
  c.add(kConsents, "diagnostics_status", From::Main, On::Pool, &look<Topic::Program>);
  c.add(kConsents, "set_corpus_consent", From::Main, On::Pool, &change<Topic::Dictations>,
        "enabled", "version", "expectedAccountScopeId", "policyId");
  c.add(kConsents, "set_diagnostics_consent", From::Main, On::Pool, &change<Topic::Program>,
        "enabled", "version", "expectedAccountScopeId", "policyId");
}

}  // namespace quillvox::commands
