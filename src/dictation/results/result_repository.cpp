/*
 * Turns a committed dictation into a stored result, reads it back for a given revision, and
 * deletes its row once neither the history nor a session holds it. A caller's reference is
 * resolved to a row and its revision compared inside a store operation. Texts are pinned in that
 * operation and their files read after it, so slow reading doesn't hold up the store. The pins of
 * one text share an entry in texts_in_use_, which tells whether the file is still needed. start
 * has to come before the first publish, because it clears the last result of every session.
 */
#include "dictation/results/result_repository.h"

#include <algorithm>

#include "base/files.h"
#include "dictation/results/delivery_ledger.h"

namespace quillvox::results {

using enum ResultError::Kind;
using base::Sqlite;
using base::Uuid;
using state::ResultVariant;

namespace {

// The stored delivery counts only while it agrees with the attempt that it came from.
constexpr std::string_view kLoad = R"sql(
  SELECT j.account_id, j.generation, r.revision, r.original, r.ready, r.effective, r.archived,
    r.completeness, r.undo_token, r.delivery, r.delivery_reason,
    r.ordinary_attempt_id IS NULL OR EXISTS (
      SELECT 1 FROM ordinary_attached_attempt a
      WHERE a.attempt_id = r.ordinary_attempt_id AND a.operation_id = r.operation_id AND (
        (r.delivery = 'uncertain' AND r.delivery_reason = 'ordinary_dispatch_pending')
        OR (a.phase = 'terminal' AND a.delivery = r.delivery AND a.reason = r.delivery_reason))),
    r.previous_ready
  FROM result_entry r JOIN job_ledger j ON j.operation_id = r.operation_id
  WHERE r.operation_id = ?1 AND j.published = 1 AND (r.archived = 1 OR EXISTS (
    SELECT 1 FROM result_session_last l
    WHERE l.session_id = ?2 AND l.operation_id = r.operation_id)))sql";

std::string_view variant_name(ResultVariant variant) {
  return records::name_of(variant);
}

// A text with 30 days expires once 30 * 86400 = 2592000 seconds have passed since created_at, that
// second included. Without a retention row or a history entry the join is empty, and the text
// doesn't expire.
bool is_expired(Sqlite& db, const Uuid& operation_id) {
  return db
      .prepare(
          "SELECT 1 FROM history_text_retention JOIN history_entry USING (operation_id) "
          "WHERE operation_id = ? AND unixepoch(created_at) + days * 86400 <= unixepoch()")
      .bind(operation_id)
      .step();
}

// Receipts are of the signed-in account.
std::expected<Result, ResultError> load_receipt(Sqlite& db, const profile::Identity& who,
                                                const Uuid& receipt_id) {
  auto row = db.prepare(
                   "SELECT operation_id, generation, r.revision, original, ready "
                   "FROM result_receipt r JOIN job_ledger j USING (operation_id) "
                   "WHERE receipt_id = ? AND account_id = ? AND install_id = ?")
                 .bind(receipt_id, who.account, who.install);
  // The step comes first, since the row's columns can be read only after it. A receipt of another
  // account or installation looks the same to the caller as one that doesn't exist.
  if (!row.step() || is_expired(db, row.uuid(0))) return std::unexpected(NotFound);
  // The remaining fields keep their defaults: a receipt has no undo token and says nothing of
  // archiving or delivery.
  return Result{.operation_id = row.uuid(0),
                .account_id = who.account,
                .generation = row.counter(1),
                .revision = row.counter(2),
                .original = row.uuid(3),
                .ready = row.optional_uuid(4)};
}

// What a result says of its delivery. Nothing when no result can say that.
std::optional<state::ResultDelivery> delivery_of(const std::string& kind,
                                                 const std::optional<std::string>& reason) {
  // A verified delivery has no reason, and one that is stored with a reason contradicts itself.
  if (kind == "verified") {
    return reason ? std::nullopt : std::optional<state::ResultDelivery>(state::DeliveryVerified{});
  }
  // A reason has 1 to 128 bytes and no control characters. The lambda takes unsigned char because
  // the bytes of a non-ASCII character could be negative as plain char and would then count as
  // less than 0x20.
  const bool is_reason =
      reason && !reason->empty() && reason->size() <= 128 &&
      std::ranges::none_of(*reason, [](unsigned char c) { return c < 0x20 || c == 0x7F; });
  if (!is_reason) return {};
  if (kind == "manual") return state::DeliveryManual{*reason};
  if (kind == "uncertain") return state::DeliveryUncertain{*reason};
  return {};
}

// As much of the text's beginning as fits, cut between two characters as a user sees them.
std::expected<std::string, ResultError> preview_of(texts::TextArtifact& text) {
  // The character behind the cut takes part in the decision where to cut.
  auto window = text.read_span(0, std::min(kPreviewLength + 4, text.byte_length()));
  if (!window) return std::unexpected(ResultStorage);
  std::string_view whole = window->text();
  // A text of 300 bytes starts at its own end, 300; one of 2000 bytes starts at 512, with up to
  // 516 bytes in the window. Four more bytes are enough for the longest UTF-8 character.
  std::uint64_t end = std::min<std::uint64_t>(kPreviewLength, whole.size());
  // Walks back to the nearest place where a cut is allowed. With a three-byte character at bytes
  // 511 to 513, 512 is inside it and is skipped, and 511 is the first place asked about. If no
  // place fits, end reaches 0 and the preview is empty.
  for (; end > 0; --end) {
    // This cheap test for a UTF-8 continuation byte saves asking for a grapheme boundary inside a
    // character. At the window's end there is no byte to look at.
    if (end < whole.size() && (whole[end] & 0xC0) == 0x80) continue;
    auto boundary = text.is_grapheme_boundary(end, *window);
    if (!boundary) return std::unexpected(ResultStorage);
    if (*boundary) break;
  }
  return std::string(whole.substr(0, end));
}

// A dictation that is committed with its texts, and not published yet.
struct CommittedJob {
  std::string selected;  // which of them is the result's
  bool is_practice = false;
};
// The job must still be unpublished, so publishing the same dictation again finds nothing. The
// terminal intent must name the very bundle that was staged.
std::optional<CommittedJob> find_committed_job(Sqlite& db, const TextArtifactDescriptor& original) {
  auto row = db.prepare(
                   "SELECT s.selected, j.trial_context_id IS NOT NULL FROM job_ledger j "
                   "JOIN job_stage s USING (operation_id) "
                   "JOIN job_terminal_intent t USING (operation_id) "
                   "WHERE operation_id = ? AND j.account_id = ? AND j.capture_kind = 'dictation' "
                   "AND j.granted = 1 AND j.state = 'committed' AND j.disposition != 'discarded' "
                   "AND j.published = 0 AND t.decision = 'commit' "
                   "AND t.stage_bundle_id = s.bundle_id")
                 .bind(operation_of(original), account_of(original));
  if (!row.step()) return {};
  return CommittedJob{row.text(0), row.integer(1) != 0};
}

// The session's last result until now may go.
void make_last(Sqlite& db, const Uuid& operation, const Uuid& session) {
  // Read before the upsert, which overwrites it. The inner block ends the row's life before the
  // same table is written.
  std::optional<Uuid> previous;
  {
    auto row = db.prepare("SELECT operation_id FROM result_session_last WHERE session_id = ?")
                   .bind(session);
    if (row.step()) previous = row.uuid(0);
  }
  db.run(
      "INSERT INTO result_session_last (session_id, operation_id) VALUES (?, ?) "
      "ON CONFLICT (session_id) DO UPDATE SET operation_id = excluded.operation_id",
      session, operation);
  // Only now does the session's row name the new operation, so the old result can lose its hold.
  // If both are the same operation, it is still held and stays. The test matters: an empty id
  // would tell release_unheld to go through all results.
  if (previous) ResultRepository::release_unheld(db, previous);
}

}  // namespace

ResultRepository::ResultRepository(profile::AccessStore& store, ResultTexts texts)
    : store_(store), texts_(std::move(texts)) {}

// Everything that can be refused from the descriptors and the ledger is refused before the first
// write. After that an error leaves rows behind in the caller's transaction, which is why the
// caller has to roll back.
std::expected<void, ResultError> ResultRepository::publish(Sqlite& db,
                                                           const Publication& publication) const {
  const TextArtifactDescriptor& original = publication.original;
  const std::optional<TextArtifactDescriptor>& ready = publication.ready;
  if (ResultVariant(original.part) != ResultVariant::Original ||
      (ready && ResultVariant(ready->part) != ResultVariant::Ready)) {
    return std::unexpected(InvalidVariant);
  }
  // The first part of the scope is the profile. The prepared text must agree with the original in
  // the whole scope, not just in the profile.
  if (original.scope[0] != store_.profile_id() || (ready && ready->scope != original.scope)) {
    return std::unexpected(NotFound);
  }
  const auto job = find_committed_job(db, original);
  if (!job) return std::unexpected(NotFound);
  // The callbacks must fit the kind of job in the ledger: an ordinary dictation has to bring
  // archive, a practice one must not.
  if (job->is_practice ? bool(publication.archive) : !publication.archive) {
    return std::unexpected(StaleRevision);
  }
  if (job->is_practice && !publication.practise) return std::unexpected(IntegrationUnavailable);

  // The schema compares all of this with what was recognised and staged.
  const Uuid& operation = operation_of(original);
  // The rows of the texts go in before the result's row, which names them.
  pin_published(db, original);
  if (ready) pin_published(db, *ready);
  // The bundle comes from the job's stage, the effective variant from what was selected there. The
  // result starts at revision 1 and outside the history, until archive answers that it was taken.
  db.run(
      "INSERT INTO result_entry (operation_id, bundle_id, revision, original, ready, effective, "
      "archived, completeness) "
      "SELECT operation_id, bundle_id, ?2, ?3, ?4, ?5, 0, ?6 FROM job_stage WHERE operation_id = "
      "?1",
      operation, base::counter_blob(1), original.artifact_id,
      ready ? std::optional(ready->artifact_id) : std::nullopt, job->selected,
      records::name_of(publication.completeness));

  if (job->is_practice) {
    if (auto done = publication.practise(db, publication); !done) return done;
  } else {
    auto archived = publication.archive(db, publication);
    if (!archived) return std::unexpected(archived.error());
    // This has to come before any release_unheld below, which deletes rows that still have
    // archived = 0.
    if (*archived) db.run("UPDATE result_entry SET archived = 1 WHERE operation_id = ?", operation);
  }
  if (!publication.receipt) {
    // Practice results have a session id of their own, so that practising doesn't push out the
    // user's last real dictation.
    make_last(db, operation, job->is_practice ? practice_session_id_ : session_id_);
    return {};
  }
  if (!job->is_practice) {
    // The receipt copies the ids of the texts out of the result's row, so it can outlive that row.
    // Its own id is the job's recovery_id, and its revision is that of the terminal intent, not
    // the result's.
    db.run(
        "INSERT INTO result_receipt (receipt_id, operation_id, bundle_id, revision, original, "
        "ready, effective) "
        "SELECT j.recovery_id, operation_id, r.bundle_id, t.intent_revision, r.original, r.ready, "
        "r.effective FROM result_entry r JOIN job_terminal_intent t USING (operation_id) "
        "JOIN job_ledger j USING (operation_id) WHERE operation_id = ?",
        operation);
  }
  // No session holds a result that was published with a receipt. If the history didn't take it
  // either, its row goes at once and the receipt alone still names the texts.
  release_unheld(db, operation);
  return {};
}

void ResultRepository::pin_published(Sqlite& db, const TextArtifactDescriptor& text) {
  db.run(
      "INSERT INTO result_artifact (artifact_id, operation_id, generation, part, revision, "
      "byte_length, sha256) VALUES (?, ?, ?, ?, ?, ?, ?)",
      text.artifact_id, operation_of(text), base::counter_blob(text.generation),
      variant_name(ResultVariant(text.part)), base::counter_blob(text.revision),
      base::counter_blob(text.byte_length), text.sha256);
}

// Attempts to deliver a result keep its texts' rows by themselves.
void ResultRepository::release_unheld(Sqlite& db, const std::optional<Uuid>& operation_id) {
  // A null ?1 means every operation. Only rows go here; the files are left to retire_texts, which
  // callers run after the transaction.
  db.run(
      "DELETE FROM result_entry WHERE archived = 0 AND (?1 IS NULL OR operation_id = ?1) "
      "AND NOT EXISTS (SELECT 1 FROM result_session_last l "
      "                WHERE l.operation_id = result_entry.operation_id)",
      operation_id);
}

std::expected<Result, ResultError> ResultRepository::load(Sqlite& db,
                                                          const Uuid& operation_id) const {
  // Bound to the ordinary session, so a practice result that isn't archived is NotFound here even
  // while it is the last one of its own session.
  auto row = db.prepare(kLoad).bind(operation_id, session_id_);
  if (!row.step()) return std::unexpected(NotFound);
  const bool is_archived = row.integer(6) != 0;
  // A text whose time is over counts as gone at once, even if its row is still there or it is the
  // session's last result.
  if (is_archived && is_expired(db, operation_id)) return std::unexpected(NotFound);
  const auto effective = records::from_name<ResultVariant>(row.text(5));
  const auto completeness = records::from_name<Completeness>(row.text(7));
  // Column 11 says whether the stored delivery agrees with its attempt. A result without an
  // attempt passes, and its stored delivery is taken. On a mismatch the result is reported as
  // delivered by hand, so a success that the attempt doesn't bear out is never shown.
  const auto delivery = row.integer(11) ? delivery_of(row.text(9), row.optional_text(10))
                                        : state::DeliveryManual{"manual_delivery"};
  // A name that isn't known is an error of the storage; no default takes its place.
  if (!effective || !completeness || !delivery) return std::unexpected(ResultStorage);
  return Result{.operation_id = operation_id,
                .account_id = row.uuid(0),
                .generation = row.counter(1),
                .revision = row.counter(2),
                .original = row.uuid(3),
                .ready = row.optional_uuid(4),
                .effective = *effective,
                .archived = is_archived,
                .completeness = *completeness,
                .undo_token = row.optional_uuid(8),
                .previous_ready = row.optional_uuid(12),
                .delivery = *delivery};
}

std::expected<PinnedText, ResultError> ResultRepository::pin(Sqlite& db, const Result& result,
                                                             ResultVariant variant) {
  // Only the prepared text can be missing, as each result has an original.
  const auto id = variant == ResultVariant::Original ? result.original : result.ready;
  if (!id) return std::unexpected(InvalidVariant);
  return pin(db, result, *id);
}

// A prepared text may be the original's file.
std::expected<PinnedText, ResultError> ResultRepository::pin(Sqlite& db, const Result& result,
                                                             const Uuid& artifact_id) {
  auto row = db.prepare(
                   "SELECT generation, revision, byte_length, sha256, part FROM result_artifact "
                   "WHERE operation_id = ? AND artifact_id = ?")
                 .bind(result.operation_id, artifact_id);
  // The part is that of the text's own row, not the one the caller asked for: after a working copy
  // or its like, ready names a text that was stored as the original. Describing it as a prepared
  // text would not match its row.
  const auto part = row.step() ? records::from_name<ResultVariant>(row.text(4)) : std::nullopt;
  if (!part) return std::unexpected(ResultStorage);
  // Drops the entries whose last pin is gone, so the map doesn't grow with every text that was
  // ever read.
  std::erase_if(texts_in_use_, [](const auto& entry) { return entry.second.expired(); });
  // All pins of one text share a single token, and the weak entry expires with the last of them.
  // What the token holds doesn't matter, only how long it lives.
  auto in_use = texts_in_use_[artifact_id].lock();
  if (!in_use) texts_in_use_[artifact_id] = in_use = std::make_shared<char>();
  const TextOwner owner{result.account_id, result.operation_id, row.counter(0)};
  return PinnedText{
      texts_.describe(owner, *part, artifact_id, row.counter(1), row.counter(2), row.digest(3)),
      in_use};
}

std::expected<std::optional<Result>, ResultError> ResultRepository::last_result(
    const std::optional<Uuid>& account_id) {
  return store_.write([&](Sqlite& db) -> std::expected<std::optional<Result>, ResultError> {
    auto row = db.prepare("SELECT operation_id FROM result_session_last WHERE session_id = ?")
                   .bind(session_id_);
    if (!row.step()) return std::nullopt;
    auto result = load(db, row.uuid(0));
    // A last result that can't be found, perhaps because it has expired, is no failure: the caller
    // gets an empty answer. Other errors are passed on.
    if (!result && result.error() != NotFound) return std::unexpected(result.error());
    if (!result || (account_id && result->account_id != *account_id)) return std::nullopt;
    return std::move(*result);
  });
}

std::expected<std::optional<profile::Identity>, ResultError> ResultRepository::reader_of(
    const ResultReference& reference) const {
  // An empty identity marks an ordinary result. The identity for a receipt is fetched before the
  // operation, because store_.as is called with it.
  if (!reference.is_receipt) return std::nullopt;
  const auto session = store_.current_session();
  if (!session) return std::unexpected(ResultError(session.error()));
  return session->identity;
}

std::expected<Result, ResultError> ResultRepository::find(
    Sqlite& db, const ResultReference& reference,
    const std::optional<profile::Identity>& who) const {
  auto result = who ? load_receipt(db, *who, reference.id) : load(db, reference.id);
  // This holds for receipts too: the caller must name the revision that the receipt has.
  if (result && result->revision != reference.revision) return std::unexpected(StaleRevision);
  return result;
}

std::expected<void, ResultError> ResultRepository::with(const ResultReference& reference,
                                                        const Use& use) {
  const auto who = reader_of(reference);
  if (!who) return std::unexpected(who.error());
  const auto run = [&](Sqlite& db) -> std::expected<void, ResultError> {
    const auto result = find(db, reference, *who);
    if (!result) return std::unexpected(result.error());
    return use(db, *result);
  };
  // A receipt is handled as the identity that reader_of found, an ordinary result by a plain
  // write. Either way the lookup and the use share one operation, so nothing changes the row
  // between them.
  return *who ? store_.as(**who, run) : store_.write(run);
}

std::expected<void, ResultError> ResultRepository::while_it_holds(
    const ResultReference& reference,
    const std::function<std::expected<void, ResultError>()>& act) const {
  const auto who = reader_of(reference);
  if (!who) return std::unexpected(who.error());
  // The effect has to live until act has returned, which is why it is a local variable here.
  // Letting go of it after the check would open a gap in which the result could be changed or
  // deleted.
  auto effect = store_.effect(std::chrono::seconds(1));
  if (!effect) return std::unexpected(ResultError(effect.error()));
  const auto result = effect->write([&](Sqlite& db) { return find(db, reference, *who); });
  if (!result) return std::unexpected(result.error());
  return act();
}

// The pin leaves the operation with the caller, who can then read the file without the store. An
// edit meanwhile makes a new revision but doesn't take this file away.
std::expected<PinnedText, ResultError> ResultRepository::pin_revision(
    const ResultReference& reference, ResultVariant variant) {
  PinnedText pinned;
  const auto found =
      with(reference, [&](Sqlite& db, const Result& result) -> std::expected<void, ResultError> {
        auto text = pin(db, result, variant);
        if (!text) return std::unexpected(text.error());
        pinned = std::move(*text);
        return {};
      });
  if (!found) return std::unexpected(found.error());
  return pinned;
}

std::expected<base::SecretBytes, ResultError> ResultRepository::read_text(
    const ResultReference& result, ResultVariant variant) {
  const auto pinned = pin_revision(result, variant);
  if (!pinned) return std::unexpected(pinned.error());
  auto text = texts_.read(pinned->text);
  // The clipboard can't carry a text with a NUL in it. Pages and exports don't make this test.
  if (text && std::ranges::find(*text, 0) != text->end())
    return std::unexpected(InvalidClipboardText);
  return text;
}

std::expected<ResultTextWindow, ResultError> ResultRepository::read_window(
    const ResultReference& result, ResultVariant variant, std::uint64_t start,
    std::uint64_t length) {
  const auto pinned = pin_revision(result, variant);
  if (!pinned) return std::unexpected(pinned.error());
  auto text = texts_.open_text(pinned->text);
  if (!text) return std::unexpected(text.error());
  return read_text_window(*text, start, length);
}

std::expected<void, ResultError> ResultRepository::export_text(const ResultReference& result,
                                                               ResultVariant variant,
                                                               const std::filesystem::path& path) {
  const auto pinned = pin_revision(result, variant);
  if (!pinned) return std::unexpected(pinned.error());
  const auto text = texts_.read(pinned->text);
  if (!text) return std::unexpected(text.error());
  // The text is written in full to a staged file first, so a full disk or a failed write leaves
  // the file at path as it was.
  auto file = base::StagedFile::create(path);
  if (!file || !base::write_all(file->descriptor(), *text) || !file->finish()) {
    return std::unexpected(ResultStorage);
  }
  // Writing may take a while, so the revision is checked once more, and the file is put in place
  // within the same operation. If the result was edited or removed meanwhile, nothing is
  // published.
  return with(result, [&](Sqlite&, const Result&) -> std::expected<void, ResultError> {
    if (!file->publish()) return std::unexpected(ResultStorage);
    return {};
  });
}

std::expected<std::string, ResultError> ResultRepository::preview(const PinnedText& pinned) const {
  auto text = texts_.open_text(pinned.text);
  if (!text) return std::unexpected(text.error());
  return preview_of(*text);
}

std::expected<state::ResultView, ResultError> ResultRepository::view(const Uuid& operation_id) {
  Result result;
  // Loading and pinning share one operation, so the fields and the text belong to the same
  // revision. The preview is read afterwards, with the file kept by the pin.
  const auto pinned = store_.write([&](Sqlite& db) -> std::expected<PinnedText, ResultError> {
    auto loaded = load(db, operation_id);
    if (!loaded) return std::unexpected(loaded.error());
    result = *loaded;
    return pin(db, result, result.effective);
  });
  if (!pinned) return std::unexpected(pinned.error());
  auto beginning = preview(*pinned);
  if (!beginning) return std::unexpected(beginning.error());

  state::ResultView view{.id = operation_id,
                         .revision = {result.revision},
                         .effective_variant = result.effective,
                         .has_ready = result.ready.has_value(),
                         .completeness = result.completeness,
                         .delivery = result.delivery,
                         .preview = std::move(*beginning),
                         .token = {operation_id, {result.generation}},
                         .is_archived = result.archived};
  // The undo carries the revision of this view, since edit refuses a token that comes with another
  // revision.
  if (result.undo_token) view.undo = state::ResultUndo{*result.undo_token, view.revision};
  return view;
}

std::expected<std::optional<state::ResultView>, ResultError> ResultRepository::last_result_view() {
  // The result can go between the two calls. The next round then finds its successor, or none, and
  // the loop ends; an error other than NotFound ends it as well.
  for (;;) {
    auto last = last_result();
    if (!last) return std::unexpected(last.error());
    if (!*last) return std::nullopt;
    auto seen = view((*last)->operation_id);
    if (seen) return std::move(*seen);
    // A newer dictation may have taken its place meanwhile.
    if (seen.error() != NotFound) return std::unexpected(seen.error());
  }
}

std::expected<void, ResultError> ResultRepository::remove_receipt(const ResultReference& receipt) {
  const auto removed = with(receipt, [&](Sqlite& db, const Result& result) {
    db.run("DELETE FROM result_receipt WHERE receipt_id = ?", receipt.id);
    // The result itself stays if the history or a session holds it.
    release_unheld(db, result.operation_id);
    return std::expected<void, ResultError>();
  });
  // Only after the transaction has succeeded: until then the receipt may still name the files.
  if (removed) retire_texts();
  return removed;
}

std::expected<void, ResultError> ResultRepository::start() {
  auto done = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    project_delivery(db);
    // Session ids are random for each run, so rows of an earlier run can't match again and would
    // hold their results for ever. They must go before release_unheld, which spares whatever a
    // session names.
    db.run("DELETE FROM result_session_last");
    release_unheld(db);
    return {};
  });
  return done;
}

std::expected<void, ResultError> ResultRepository::finish() {
  auto done = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    // With the session rows gone, what isn't archived has no holder left, and the next call
    // deletes it.
    db.run("DELETE FROM result_session_last");
    release_unheld(db);
    return {};
  });
  // Whatever takes longer is still queued at the next start.
  retire_texts(base::OperationBudget::lasting(std::chrono::seconds(1)));
  // The answer is that of the database work alone; files that are left over don't make it fail.
  return done;
}

}  // namespace quillvox::results
