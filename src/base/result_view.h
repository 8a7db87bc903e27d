// A finished dictation as the pages show it and act on it.
#pragma once

#include "base/records.h"

namespace quillvox::base {

enum class ResultVariant : std::uint8_t { Original, Ready };  // Ready: the prepared text
// These texts are what gets written, not the names of the enumerators.
TEXTS(ResultVariant, {Original, "original"}, {Ready, "ready"})

// How the text reached the window it was meant for.
struct DeliveryVerified {};
// The reason goes beside the tag in the same object, as in {"kind":"manual","reason":"..."}.
struct DeliveryManual {
  std::string reason;
};
struct DeliveryUncertain {
  std::string reason;
};
RECORD_AS(DeliveryManual, "ResultDelivery::Manual", {}, FIELD(reason))
RECORD_AS(DeliveryUncertain, "ResultDelivery::Uncertain", {}, FIELD(reason))
using ResultDelivery = std::variant<DeliveryVerified, DeliveryManual, DeliveryUncertain>;
// The texts must stand in the order of the variant's types, because the writer looks them up by
// index. DeliveryVerified has no members and is written as {"kind":"verified"}.
UNION(ResultDelivery, "kind", "verified", "manual", "uncertain")

struct ResultUndo {
  std::string token;
  std::string result_revision;  // the revision that the undo applies to
};
RECORD(ResultUndo, FIELD(token), FIELD(result_revision, "resultRevision"))

// Names one generation of a result.
struct ResultToken {
  std::string id;
  std::string generation;
};
RECORD(ResultToken, FIELD(id), FIELD(generation))

struct OperationToken {
  // Unlike the id of ResultToken, this must be a UUID: other text is refused on reading.
  Uuid id;
  std::string generation;
};
RECORD(OperationToken, FIELD(id), FIELD(generation))

struct ResultView {
  std::string id;
  std::string revision;
  // The braces make this Original, the enumerator with value 0, until it is set.
  ResultVariant effective_variant{};
  bool has_ready = false;
  std::string completeness;
  ResultDelivery delivery;
  std::string preview;
  // Its field has no Omit rule, so without an undo the key is still written, with null.
  std::optional<ResultUndo> undo;
  ResultToken token;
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

struct OperationOutcome {
  ResultToken token;
  std::string operation_id;
  OutcomeText outcome{};
  // With Omit, the key is left out altogether when there is no value, unlike undo in ResultView.
  std::optional<std::string> recovery_id;
};
RECORD(OperationOutcome, FIELD(token), FIELD(operation_id, "operationId"), FIELD(outcome),
       FIELD(recovery_id, "recoveryId", Omit))

// What came of correcting a span of the result.
struct CorrectionApplied {
  // Carries the whole view of the result, nested under its own key and not mixed with the tag.
  ResultView handle;
};
struct CorrectionRuleConflict {
  std::string proposal_id;
  std::string result_revision;
  std::string rule_revision;
  std::string existing_replacement;
};
// This and the next four types have no members; the tag alone says what happened.
struct CorrectionNeedsWorkingCopy {};
struct CorrectionStaleResult {};
struct CorrectionStaleRule {};
struct CorrectionInvalidSpan {};
struct CorrectionIneligible {};
RECORD_AS(CorrectionApplied, "CorrectionOutcome::Applied", {}, FIELD(handle))
RECORD_AS(CorrectionRuleConflict, "CorrectionOutcome::RuleConflict", {},
          FIELD(proposal_id, "proposalId"), FIELD(result_revision, "resultRevision"),
          FIELD(rule_revision, "ruleRevision"), FIELD(existing_replacement, "existingReplacement"))
using CorrectionOutcome =
    std::variant<CorrectionApplied, CorrectionRuleConflict, CorrectionNeedsWorkingCopy,
                 CorrectionStaleResult, CorrectionStaleRule, CorrectionInvalidSpan,
                 CorrectionIneligible>;
// Seven texts for seven types, matched by position: a type added in the middle of the variant
// needs its text at the same place, or the later ones shift.
UNION(CorrectionOutcome, "kind", "applied", "rule_conflict", "working_copy_required",
      "stale_result", "stale_rule", "invalid_span", "ineligible")

struct CorrectionProposalReply {
  bool can_remember = false;
};
RECORD(CorrectionProposalReply, FIELD(can_remember, "canRemember"))

// The reply of the commands on a result is one of these, told apart by its shape.
using ResultCommandReply =
    std::variant<CorrectionProposalReply, CorrectionOutcome, ResultView, Uuid>;
// Being untagged, it is written as the bare content, and these four texts don't appear. A Uuid
// goes out as a plain string, the other three as objects.
UNION(ResultCommandReply, Untagged, "canRemember", "correction", "result", "id")

}  // namespace quillvox::base
