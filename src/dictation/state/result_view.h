// A finished dictation as the pages show it and act on it.
#pragma once

#include "store/recordings/dictation_id.h"

namespace quillvox::state {

// Original comes first and is therefore what the empty braces in ResultView give.
enum class ResultVariant : std::uint8_t { Original, Ready };  // Ready: the prepared text
TEXTS(ResultVariant, {Original, "original"}, {Ready, "ready"})

// How the text reached the window it was meant for.
struct DeliveryVerified {};
// Nothing but the reason tells the pages why the text has to be fetched by hand.
struct DeliveryManual {
  std::string reason;
};
struct DeliveryUncertain {
  std::string reason;
};
RECORD_AS(DeliveryManual, "ResultDelivery::Manual", {}, FIELD(reason))
RECORD_AS(DeliveryUncertain, "ResultDelivery::Uncertain", {}, FIELD(reason))
using ResultDelivery = std::variant<DeliveryVerified, DeliveryManual, DeliveryUncertain>;
// The kinds stand in the order of the variant's alternatives: DeliveryManual is the second, and so
// is "manual". A new alternative needs its word at the same position. The variant starts out with
// its first alternative, so a ResultView whose delivery is left unset says "verified".
UNION(ResultDelivery, "kind", "verified", "manual", "uncertain")

struct ResultUndo {
  base::Uuid token;
  // To be compared with the revision of the result: if that has moved from 4 to 5, an undo made
  // for 4 no longer fits.
  records::Counter result_revision;  // the revision that the undo applies to
};
RECORD(ResultUndo, FIELD(token), FIELD(result_revision, "resultRevision"))

enum class Completeness : std::uint8_t { Unknown, Complete, Partial };
TEXTS(Completeness, {Unknown, "unknown"}, {Complete, "complete"}, {Partial, "partial"})

struct ResultView {
  base::Uuid id;
  records::Counter revision;
  ResultVariant effective_variant{};
  bool has_ready = false;
  // Unknown unless it is set, as that is the first enumerator.
  Completeness completeness{};
  ResultDelivery delivery;
  std::string preview;
  std::optional<ResultUndo> undo;
  // Not to be confused with the token of the undo, which is a plain Uuid, nor with the id of the
  // result itself.
  recordings::DictationId token;  // of the dictation
  bool is_archived = false;
};
RECORD(ResultView, FIELD(id), FIELD(revision), FIELD(effective_variant, "effectiveVariant"),
       FIELD(has_ready, "hasReady"), FIELD(completeness), FIELD(delivery), FIELD(preview),
       FIELD(undo), FIELD(token), FIELD(is_archived, "isArchived"))

enum class OutcomeText : std::uint8_t {
  AcceptedBeforeCommit,
  DeliveryRevokedAfterCommit,
  AlreadyTerminal,
};
TEXTS(OutcomeText, {AcceptedBeforeCommit, "accepted_before_commit"},
      {DeliveryRevokedAfterCommit, "delivery_revoked_after_commit"},
      {AlreadyTerminal, "already_terminal"})

struct DictationOutcome {
  recordings::DictationId token;
  base::Uuid operation_id;
  // The empty braces mean AcceptedBeforeCommit, so a forgotten outcome looks like an accepted one.
  OutcomeText outcome{};
  std::optional<base::Uuid> recovery_id;
};
RECORD(DictationOutcome, FIELD(token), FIELD(operation_id, "operationId"), FIELD(outcome),
       FIELD(recovery_id, "recoveryId", Omit))

// What came of correcting a span of the result.
struct CorrectionApplied {
  // A full ResultView with its revision, so the receiver can replace what it shows without asking
  // again.
  ResultView handle;
};
// Result and rule have a revision each, and the outcomes below also tell a stale result from a
// stale rule.
struct CorrectionRuleConflict {
  base::Uuid proposal_id;
  records::Counter result_revision;
  records::Counter rule_revision;
  std::string existing_replacement;
};
struct CorrectionNeedsWorkingCopy {};
struct CorrectionStaleResult {};
struct CorrectionStaleRule {};
struct CorrectionInvalidSpan {};
struct CorrectionIneligible {};
// Two alternatives have fields and need a record. The other five are empty, and the kind alone
// tells them apart.
RECORD_AS(CorrectionApplied, "CorrectionOutcome::Applied", {}, FIELD(handle))
RECORD_AS(CorrectionRuleConflict, "CorrectionOutcome::RuleConflict", {},
          FIELD(proposal_id, "proposalId"), FIELD(result_revision, "resultRevision"),
          FIELD(rule_revision, "ruleRevision"), FIELD(existing_replacement, "existingReplacement"))
using CorrectionOutcome =
    std::variant<CorrectionApplied, CorrectionRuleConflict, CorrectionNeedsWorkingCopy,
                 CorrectionStaleResult, CorrectionStaleRule, CorrectionInvalidSpan,
                 CorrectionIneligible>;
// Seven words for seven alternatives, again paired by position: the third,
// CorrectionNeedsWorkingCopy, goes by "working_copy_required". Reordering one list without the
// other would mislabel the outcomes.
UNION(CorrectionOutcome, "kind", "applied", "rule_conflict", "working_copy_required",
      "stale_result", "stale_rule", "invalid_span", "ineligible")

struct CorrectionProposalReply {
  bool can_remember = false;
};
RECORD(CorrectionProposalReply, FIELD(can_remember, "canRemember"))

}  // namespace quillvox::state
