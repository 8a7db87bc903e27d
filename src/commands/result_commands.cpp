// Reading and copying what was dictated.
#include "base/product.h"
#include "commands/all_commands.h"
#include "commands/core.h"
#include "commands/services.h"
#include "commands/snapshot_owner.h"
#include "results/text_replay.h"
#include "shortcut/shortcuts.h"

namespace quillvox::commands {

// ---- What the pages get ----

struct ReplayArmed {
  ReplayIntent intent;
};
// An ordinary outcome and not an error. The reason is "shortcut_conflict" or "not_registered",
// both chosen in arm_result_replay.
struct ReplayUnavailable {
  std::string reason;
};
RECORD_AS(ReplayArmed, "ReplayOutcome::Armed", {}, FIELD(intent))
RECORD_AS(ReplayUnavailable, "ReplayOutcome::Unavailable", {}, FIELD(reason))
using ReplayOutcome = std::variant<ReplayArmed, ReplayUnavailable>;
// The tags stand in the order of the variant's alternatives: "armed" for ReplayArmed,
// "unavailable" for ReplayUnavailable. Change both together.
UNION(ReplayOutcome, "kind", "armed", "unavailable")

ReplayIntent replay_intent(const results::ArmedText& text) {
  // Filled by position, so the order must follow the fields of ReplayIntent. The remaining time
  // goes out as a bare count in the unit of time_left; nothing is converted here.
  return {text.intent_id,
          text.result_id,
          {text.revision},
          text.variant,
          {static_cast<std::uint64_t>(text.time_left.count())}};
}

namespace {

// The inner quotes belong to the values: each one is already a complete JSON string.
constexpr Refusals kResults{.identifier = "\"not_found\"",
                            .revision = "\"invalid_revision\"",
                            .service = "\"result_unavailable\"",
                            .crash = "\"result_worker\""};
constexpr Refusals kCopies{.arguments = "\"invalid_copy_request\"",
                           .identifier = "\"not_found\"",
                           .revision = "\"invalid_revision\"",
                           .service = "\"integration_unavailable\"",
                           .crash = "\"result_storage\"",
                           .exact = true};

// Offset and limit go on as they came; judging them is left to Results::read.
std::expected<ResultTextPage, results::ResultError> read_result(base::Uuid id,
                                                                records::Counter revision,
                                                                base::ResultVariant variant,
                                                                records::Counter offset,
                                                                std::uint32_t limit, Results& all) {
  return all.read({id, revision.value}, variant, offset.value, limit);
}

std::expected<base::ResultView, results::ResultError> result_snapshot(base::Uuid id, Results& all) {
  return all.view(id);
}

// Three answers are possible: an error, success with nothing in it, or success with a view.
std::expected<std::optional<base::ResultView>, results::ResultError> last_result(Results& all) {
  return all.last();
}

// Never fails for a well-formed request: whoever can't tell hasn't seen the text arrive.
bool confirm_ordinary_paste(base::Uuid id, records::Counter revision, Results* all) {
  return all && all->confirm_paste({id, revision.value});
}

// Never fails at all.
bool ordinary_result_copied(std::optional<records::Value> id,
                            std::optional<records::Value> revision, Results* all) {
  // A missing id, revision or service counts as "not copied". Text that doesn't parse, such as
  // "abc" for the revision, ends the same way before the service is asked.
  if (!id || !revision || !all) return false;
  auto known = records::parse_canonical_uuid(id->text);
  auto number = records::parse_canonical_decimal_u64(revision->text);
  return known && number && all->on_clipboard({*known, *number});
}

std::expected<void, results::ResultError> copy_result(const Caller& caller, Results& all,
                                                      base::Uuid id, records::Counter revision,
                                                      base::ResultVariant variant) {
  // The last argument is true only if the call came from the indicator's window.
  return all.copy({id, revision.value}, variant, caller.window == base::kIndicatorWindow);
}

// ---- Inserting a text once more ----

// Without the key that inserts it, nothing is armed.
std::expected<ReplayOutcome, results::ResultError> arm_result_replay(
    shortcut::Shortcuts* shortcuts, results::TextReplay& replay, SnapshotOwner* snapshot,
    base::Uuid id, records::Counter revision, base::ResultVariant variant) {
  using shortcut::RegistrationState;
  // Without the shortcut service the key counts as Unavailable, so the page hears
  // "not_registered".
  const auto key =
      shortcuts ? shortcuts->status().value().repeat_last : RegistrationState::Unavailable;
  if (key == RegistrationState::Conflict) return ReplayUnavailable{"shortcut_conflict"};
  if (key != RegistrationState::Available) return ReplayUnavailable{"not_registered"};
  // Armed only after both checks of the key, so a refusal on its account leaves the replay as it
  // was.
  const auto armed = replay.arm(id, revision.value, variant);
  if (!armed) return std::unexpected(armed.error());
  // Woken only once a text is armed; an error has returned above.
  if (snapshot) snapshot->wake();
  return ReplayArmed{replay_intent(*armed)};
}

// The snapshot's owner is woken whether or not the intent was still armed, as cancel reports
// nothing back here.
void cancel_result_replay(results::TextReplay& replay, SnapshotOwner* snapshot, base::Uuid intent) {
  replay.cancel(intent);
  if (snapshot) snapshot->wake();
}

}  // namespace

// The names after each function belong to the parameters that the page sends, in their order.
// Services and the Caller get no name: arm_result_replay takes six parameters but lists three.
void add_result_commands(Commands& c) {
  c.add(kResults, "read_result", From::Pages, On::Pool, &read_result, "id", "revision", "variant",
        "offset", "limit");
  c.add(kResults, "result_snapshot", From::Pages, On::Pool, &result_snapshot, "resultId");
  c.add(kResults, "last_result", From::Pages, On::Pool, &last_result);
  c.add(kResults, "confirm_ordinary_paste", From::Pages, On::Pool, &confirm_ordinary_paste, "id",
        "revision");
  c.add(kResults, "ordinary_result_copied", From::Pages, On::Pool, &ordinary_result_copied, "id",
        "revision");
  c.add(kCopies, "copy_result", From::Pages, On::Pool, &copy_result, "id", "revision", "variant");
  // Arming and cancelling are registered for From::Main, unlike the commands above.
  c.add(kCopies, "arm_result_replay", From::Main, On::Pool, &arm_result_replay, "id", "revision",
        "variant");
  c.add(kCopies, "cancel_result_replay", From::Main, On::Pool, &cancel_result_replay, "intentId");
}

}  // namespace quillvox::commands
