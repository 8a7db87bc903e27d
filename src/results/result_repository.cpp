/*
 * Keeps the records of dictated texts in SQLite. `publish` turns a staged job into a result;
 * loading finds it again, and `pin` ties one of its texts to a descriptor and a hold. A result
 * stays while it is archived or is the last one of a session, and `release_unheld` deletes it once
 * neither is true. Readers load and pin within one `store_.write`, then open the text through
 * `texts_` after it. Practice takes the same way under a session id of its own. `start` clears
 * what other sessions left behind, `finish` what this one holds.
 */
#include "results/result_repository.h"

#include <algorithm>

#include "results/delivery_ledger.h"

namespace quillvox::results {

using enum ResultError::Kind;
using base::ResultVariant;
using base::Sqlite;
using base::Uuid;

namespace {

// In bytes, not in characters.
constexpr std::uint64_t kPreviewLength = 512;

// The stored delivery counts only while it agrees with the attempt that it came from. The last
// column says that the text's time in the history is over.
constexpr std::string_view kLoad = R"sql(
  SELECT j.account_id, j.generation, r.revision, r.original, r.ready, r.effective, r.archived,
    r.completeness, r.undo_token, r.delivery, r.delivery_reason,
    r.ordinary_attempt_id IS NULL OR EXISTS (
      SELECT 1 FROM ordinary_attached_attempt a
      WHERE a.attempt_id = r.ordinary_attempt_id AND a.operation_id = r.operation_id AND (
        (r.delivery = 'uncertain' AND r.delivery_reason = 'ordinary_dispatch_pending')
        OR (a.phase = 'terminal' AND a.delivery = r.delivery AND a.reason = r.delivery_reason))),
    r.archived = 1 AND EXISTS (
      SELECT 1 FROM history_text_retention JOIN history_entry h USING (operation_id)
      WHERE operation_id = r.operation_id
        AND unixepoch(h.created_at) + days * 86400 <= unixepoch())
  FROM result_entry r JOIN job_ledger j ON j.operation_id = r.operation_id
  WHERE r.operation_id = ?1 AND j.published = 1 AND (r.archived = 1 OR EXISTS (
    SELECT 1 FROM result_session_last l
    WHERE l.session_id = ?2 AND l.operation_id = r.operation_id)))sql";

std::string_view variant_name(ResultVariant variant) {
  return records::name_of(variant);
}

// Stores the description of a text, not its words. `pin` later rebuilds the descriptor from these
// columns.
void pin_published(Sqlite& db, const TextArtifactDescriptor& text) {
  db.run(
      "INSERT INTO result_artifact (artifact_id, operation_id, generation, part, revision, "
      "byte_length, sha256) VALUES (?, ?, ?, ?, ?, ?, ?)",
      text.artifact_id, operation_of(text), base::counter_blob(text.generation),
      variant_name(ResultVariant(text.part)), base::counter_blob(text.revision),
      base::counter_blob(text.byte_length), text.sha256);
}

// What a result says of its delivery. Nothing when no result can say that.
std::optional<base::ResultDelivery> delivery_of(const std::string& kind,
                                                const std::optional<std::string>& reason) {
  // A verified delivery has no reason; one that comes with a reason contradicts itself and gives
  // nothing.
  if (kind == "verified") {
    return reason ? std::nullopt : std::optional<base::ResultDelivery>(base::DeliveryVerified{});
  }
  // The other kinds need a reason of 1 to 128 bytes without control characters. The unsigned type
  // matters: in a signed one, the bytes of an accented letter would be negative and fall below
  // 0x20.
  const bool is_reason =
      reason && !reason->empty() && reason->size() <= 128 &&
      std::ranges::none_of(*reason, [](unsigned char c) { return c < 0x20 || c == 0x7F; });
  if (!is_reason) return {};
  if (kind == "manual") return base::DeliveryManual{*reason};
  if (kind == "uncertain") return base::DeliveryUncertain{*reason};
  return {};
}

// As much of the text's beginning as fits, cut between two characters as a user sees them.
std::expected<std::string, ResultError> preview_of(spool::TextArtifact& text) {
  // The character behind the cut takes part in the decision where to cut.
  auto window = text.read_span(0, std::min(kPreviewLength + 4, text.byte_length()));
  if (!window) return std::unexpected(ResultStorage);
  std::string_view whole = window->text();
  // A text of 600 bytes starts the search at 512, one of 300 at its own end.
  std::uint64_t end = std::min<std::uint64_t>(kPreviewLength, whole.size());
  for (; end > 0; --end) {
    // A byte of the form 10xxxxxx continues a character, so a cut before it would split that
    // character. If one of three bytes begins at 511, 512 is passed over and 511 is the next place
    // to try. This also spares the costlier question below.
    if (end < whole.size() && (whole[end] & 0xC0) == 0x80) continue;
    auto boundary = text.is_grapheme_boundary(end, *window);
    if (!boundary) return std::unexpected(ResultStorage);
    // If no boundary is found, `end` reaches 0 and the preview is empty.
    if (*boundary) break;
  }
  return std::string(whole.substr(0, end));
}

}  // namespace

ResultRepository::ResultRepository(profile::AccessStore& store, ResultTexts texts)
    : store_(store), texts_(std::move(texts)) {}

// Checks first, then writes several rows through the caller's `db`. `practise` and `archive` can
// still fail after the first inserts, so on an error the caller has to undo the whole write.
std::expected<void, ResultError> ResultRepository::publish(Sqlite& db,
                                                           const Publication& publication) const {
  const TextArtifactDescriptor& original = publication.original;
  const std::optional<TextArtifactDescriptor>& ready = publication.ready;
  const Uuid& operation = operation_of(original);
  if (ResultVariant(original.part) != ResultVariant::Original ||
      (ready && ResultVariant(ready->part) != ResultVariant::Ready)) {
    return std::unexpected(InvalidVariant);
  }
  // The operation and the account are taken from the original alone, so the ready text has to
  // share its whole scope.
  if (original.scope[0] != store_.profile_id() || (ready && ready->scope != original.scope)) {
    return std::unexpected(NotFound);
  }

  std::string selected;
  bool is_practice = false;
  {
    // Finds the job only if it is a granted, committed dictation that is neither discarded nor
    // published yet, and if the decision to commit names the very bundle that was staged. Whatever
    // else is the case, the answer is `NotFound`. The block ends this statement before the writes
    // begin.
    auto job = db.prepare(
                     "SELECT s.selected, j.trial_context_id IS NOT NULL FROM job_ledger j "
                     "JOIN job_stage s USING (operation_id) "
                     "JOIN job_terminal_intent t USING (operation_id) "
                     "WHERE operation_id = ? AND j.account_id = ? AND j.capture_kind = 'dictation' "
                     "AND j.granted = 1 AND j.state = 'committed' AND j.disposition != 'discarded' "
                     "AND j.published = 0 AND t.decision = 'commit' "
                     "AND t.stage_bundle_id = s.bundle_id")
                   .bind(operation, account_of(original));
    if (!job.step()) return std::unexpected(NotFound);
    selected = job.text(0);
    is_practice = job.integer(1) != 0;
  }
  // Practice mustn't bring an archive step, and an ordinary dictation must. Both this and the next
  // check stand before the first insert.
  if (is_practice ? bool(publication.archive) : !publication.archive) {
    return std::unexpected(StaleRevision);
  }
  if (is_practice && !publication.practise) return std::unexpected(IntegrationUnavailable);

  // The schema compares all of this with what was recognised and staged.
  pin_published(db, original);
  if (ready) pin_published(db, *ready);
  // A new result starts with revision 1 and unarchived. The bundle's id is copied from the stage,
  // and a missing ready text is stored as NULL.
  db.run(
      "INSERT INTO result_entry (operation_id, bundle_id, revision, original, ready, effective, "
      "archived, completeness) "
      "SELECT operation_id, bundle_id, ?2, ?3, ?4, ?5, 0, ?6 FROM job_stage WHERE operation_id = "
      "?1",
      operation, base::counter_blob(1), original.artifact_id,
      ready ? std::optional(ready->artifact_id) : std::nullopt, selected,
      records::name_of(publication.completeness));

  if (is_practice) {
    if (auto done = publication.practise(db, publication); !done) return done;
  } else {
    // The entry is already there when the callback runs. Its answer tells whether the history took
    // the text, and only then is the flag set that keeps the entry without a session.
    auto archived = publication.archive(db, publication);
    if (!archived) return std::unexpected(archived.error());
    if (*archived) db.run("UPDATE result_entry SET archived = 1 WHERE operation_id = ?", operation);
  }

  // With a receipt, the result doesn't become the session's last one, so an unarchived entry is
  // deleted right here. The receipt's row is copied from that entry and has to be written before.
  // Practice writes no such row.
  if (publication.receipt) {
    if (!is_practice) {
      db.run(
          "INSERT INTO result_receipt (receipt_id, operation_id, bundle_id, revision, original, "
          "ready, effective) "
          "SELECT j.recovery_id, operation_id, r.bundle_id, t.intent_revision, r.original, "
          "r.ready, "
          "r.effective FROM result_entry r JOIN job_terminal_intent t USING (operation_id) "
          "JOIN job_ledger j USING (operation_id) WHERE operation_id = ?",
          operation);
    }
    release_unheld(db, operation);
    return {};
  }
  // Practice has its own last result, so trying something out doesn't push away the last real
  // dictation.
  const Uuid& session = is_practice ? practice_session_id_ : session_id_;
  std::optional<Uuid> previous;
  {
    auto row = db.prepare("SELECT operation_id FROM result_session_last WHERE session_id = ?")
                   .bind(session);
    // Has to be read before the insert below, which overwrites it.
    if (row.step()) previous = row.uuid(0);
  }
  db.run(
      "INSERT INTO result_session_last (session_id, operation_id) VALUES (?, ?) "
      "ON CONFLICT (session_id) DO UPDATE SET operation_id = excluded.operation_id",
      session, operation);
  // Comes after the replacement: until then the session's row still held the earlier result, and
  // nothing would be deleted. An archived one stays in either case.
  if (previous) release_unheld(db, previous);
  return {};
}

// Attempts to deliver a result keep its texts' rows by themselves.
void ResultRepository::release_unheld(Sqlite& db, const std::optional<Uuid>& operation_id) {
  // Without an operation this sweeps the whole table. ?1 stands in two places but is bound once. A
  // last result is spared whichever session it belongs to.
  db.run(
      "DELETE FROM result_entry WHERE archived = 0 AND (?1 IS NULL OR operation_id = ?1) "
      "AND NOT EXISTS (SELECT 1 FROM result_session_last l "
      "                WHERE l.operation_id = result_entry.operation_id)",
      operation_id);
}

std::expected<Result, ResultError> ResultRepository::load(Sqlite& db,
                                                          const Uuid& operation_id) const {
  return load_for(db, session_id_, operation_id);
}

// `publish` leaves practice results unarchived, so the practice session's row is what makes them
// visible. `load`, which asks with the other session's id, doesn't find them.
std::expected<Result, ResultError> ResultRepository::load_practice(Sqlite& db,
                                                                   const Uuid& operation_id) const {
  return load_for(db, practice_session_id_, operation_id);
}

std::expected<Result, ResultError> ResultRepository::load_for(Sqlite& db, const Uuid& session_id,
                                                              const Uuid& operation_id) const {
  auto row = db.prepare(kLoad).bind(operation_id, session_id);
  // Column 12 is true once an archived text's time is over. With 30 days, that is from 2,592,000
  // seconds after its creation on. The row may still exist then, but the result counts as gone,
  // even if it is the session's last.
  if (!row.step() || row.integer(12)) return std::unexpected(NotFound);
  const auto effective = records::from_name<ResultVariant>(row.text(5));
  const auto completeness = records::from_name<Completeness>(row.text(7));
  // Column 11 tells whether the stored delivery agrees with its attempt. If it doesn't, the result
  // falls back to manual delivery and claims nothing about what was inserted.
  const auto delivery = row.integer(11) ? delivery_of(row.text(9), row.optional_text(10))
                                        : base::DeliveryManual{"manual_delivery"};
  // A name or a reason that can't be understood means that the stored data is damaged, which is
  // reported rather than replaced by a default.
  if (!effective || !completeness || !delivery) return std::unexpected(ResultStorage);
  return Result{.operation_id = operation_id,
                .account_id = row.uuid(0),
                .generation = row.counter(1),
                .revision = row.counter(2),
                .original = row.uuid(3),
                .ready = row.optional_uuid(4),
                .effective = *effective,
                .archived = row.integer(6) != 0,
                .completeness = *completeness,
                .undo_token = row.optional_uuid(8),
                .delivery = *delivery};
}

std::expected<PinnedText, ResultError> ResultRepository::pin(Sqlite& db, const Result& result,
                                                             ResultVariant variant) {
  // A result without a ready text has nothing to pin for that variant, which is the caller's
  // mistake. A missing artifact row further down is a contradiction within the store.
  const auto id = variant == ResultVariant::Original ? result.original : result.ready;
  if (!id) return std::unexpected(InvalidVariant);
  auto row = db.prepare(
                   "SELECT generation, revision, byte_length, sha256 FROM result_artifact "
                   "WHERE operation_id = ? AND artifact_id = ? AND part = ?")
                 .bind(result.operation_id, *id, variant_name(variant));
  if (!row.step()) return std::unexpected(ResultStorage);
  // Drops the entries whose last holder is gone, or the map would grow with each text that was
  // ever pinned.
  std::erase_if(texts_in_use_, [](const auto& entry) { return entry.second.expired(); });
  // Pins of the same text share one hold. The map has just a weak pointer to it, so the entry
  // expires by itself when the last `PinnedText` goes.
  auto in_use = texts_in_use_[*id].lock();
  // The character means nothing; it is there to be counted.
  if (!in_use) texts_in_use_[*id] = in_use = std::make_shared<char>();
  const TextOwner owner{result.account_id, result.operation_id, row.counter(0)};
  return PinnedText{
      texts_.describe(owner, variant, *id, row.counter(1), row.counter(2), row.digest(3)), in_use};
}

std::expected<std::optional<Result>, ResultError> ResultRepository::last_result(
    const std::optional<Uuid>& account_id) {
  return store_.write([&](Sqlite& db) -> std::expected<std::optional<Result>, ResultError> {
    auto row = db.prepare("SELECT operation_id FROM result_session_last WHERE session_id = ?")
                   .bind(session_id_);
    if (!row.step()) return std::nullopt;
    auto result = load(db, row.uuid(0));
    // A last result whose time in the history has run out is no error here: there simply is none.
    // The same goes for one of another account.
    if (!result && result.error() != NotFound) return std::unexpected(result.error());
    if (!result || (account_id && result->account_id != *account_id)) return std::nullopt;
    return std::move(*result);
  });
}

std::expected<PinnedText, ResultError> ResultRepository::pin_revision(const Uuid& operation_id,
                                                                      std::uint64_t revision,
                                                                      ResultVariant variant) {
  // Loading, comparing the revision and pinning happen in one write, so that the pinned text
  // belongs to the revision that was compared.
  return store_.write([&](Sqlite& db) -> std::expected<PinnedText, ResultError> {
    auto result = load(db, operation_id);
    if (!result) return std::unexpected(result.error());
    if (result->revision != revision) return std::unexpected(StaleRevision);
    return pin(db, *result, variant);
  });
}

std::expected<base::SecretBytes, ResultError> ResultRepository::read_text(const Uuid& operation_id,
                                                                          std::uint64_t revision,
                                                                          ResultVariant variant) {
  // Kept as a local until the end, because its hold marks the text as in use while it is read,
  // after the write is over.
  const auto pinned = pin_revision(operation_id, revision, variant);
  if (!pinned) return std::unexpected(pinned.error());
  auto text = texts_.read(pinned->text);
  // Text with a zero byte is refused as a whole, since a receiver that takes it for a C string
  // would stop there.
  if (text && std::ranges::find(*text, 0) != text->end())
    return std::unexpected(InvalidClipboardText);
  return text;
}

std::expected<ResultTextWindow, ResultError> ResultRepository::read_window(const Uuid& operation_id,
                                                                           std::uint64_t revision,
                                                                           ResultVariant variant,
                                                                           std::uint64_t start,
                                                                           std::uint64_t length) {
  const auto pinned = pin_revision(operation_id, revision, variant);
  if (!pinned) return std::unexpected(pinned.error());
  auto text = texts_.open_text(pinned->text);
  if (!text) return std::unexpected(text.error());
  return read_text_window(*text, start, length);
}

std::expected<std::string, ResultError> ResultRepository::preview(const PinnedText& pinned) const {
  auto text = texts_.open_text(pinned.text);
  if (!text) return std::unexpected(text.error());
  return preview_of(*text);
}

std::expected<base::ResultView, ResultError> ResultRepository::view(const Uuid& operation_id) {
  Result result;
  // The result and the pin come from the same write and therefore match. The preview is read
  // afterwards, so that the write doesn't wait for it.
  const auto pinned = store_.write([&](Sqlite& db) -> std::expected<PinnedText, ResultError> {
    auto loaded = load(db, operation_id);
    if (!loaded) return std::unexpected(loaded.error());
    result = *loaded;
    return pin(db, result, result.effective);
  });
  if (!pinned) return std::unexpected(pinned.error());
  auto beginning = preview(*pinned);
  if (!beginning) return std::unexpected(beginning.error());

  base::ResultView view{.id = operation_id,
                        .revision = {result.revision},
                        .effective_variant = result.effective,
                        .has_ready = result.ready.has_value(),
                        .completeness = result.completeness,
                        .delivery = result.delivery,
                        .preview = std::move(*beginning),
                        .token = {operation_id, {result.generation}},
                        .is_archived = result.archived};
  // The undo carries the revision that was shown, which ties it to that state of the result.
  if (result.undo_token) view.undo = base::ResultUndo{*result.undo_token, view.revision};
  return view;
}

std::expected<std::optional<base::ResultView>, ResultError> ResultRepository::last_result_view() {
  // Finding the last result and viewing it are two separate writes, so the result can vanish in
  // between. The loop then asks anew. An expired text doesn't keep it turning, because
  // `last_result` answers nothing for that one.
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

std::expected<void, ResultError> ResultRepository::record_delivery(const Uuid& operation_id,
                                                                   std::uint64_t revision,
                                                                   RecordedDelivery delivery) {
  return store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    auto result = load(db, operation_id);
    if (!result) return std::unexpected(result.error());
    // Details are kept for archived results alone, and a report on another revision comes too
    // late. Both are dropped without an error.
    if (!result->archived || result->revision != revision) return {};
    // Once a delivery is verified, later reports don't change it. IS NOT matters here: it also
    // holds for NULL, so a row that has no delivery yet gets one, which != would prevent.
    db.run(
        "INSERT INTO history_details (operation_id, delivery) VALUES (?, ?) "
        "ON CONFLICT (operation_id) DO UPDATE SET delivery = excluded.delivery "
        "WHERE delivery IS NOT 'verified'",
        operation_id, records::name_of(delivery));
    return {};
  });
}

std::expected<void, ResultError> ResultRepository::release_practice_last(const Uuid& operation_id) {
  return store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    // Deletes nothing if a newer practice has taken the place meanwhile; `publish` has then
    // already released this result.
    if (db.run("DELETE FROM result_session_last WHERE session_id = ? AND operation_id = ?",
               practice_session_id_, operation_id)) {
      release_unheld(db, operation_id);
    }
    return {};
  });
}

std::expected<void, ResultError> ResultRepository::start() {
  auto done = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    // Runs while the entries of earlier sessions are still there; the two steps after it may
    // delete them.
    project_delivery(db);
    // Rows of other session ids are left from earlier runs. Without them, their unarchived results
    // lose their last hold and go in the sweep.
    db.run("DELETE FROM result_session_last WHERE session_id NOT IN (?, ?)", session_id_,
           practice_session_id_);
    release_unheld(db);
    return {};
  });
  return done;
}

std::expected<void, ResultError> ResultRepository::finish() {
  auto done = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    // Gives up the holds of both sessions before the sweep, which would otherwise spare their
    // results. If the process ends without this, the next `start` does the same work.
    db.run("DELETE FROM result_session_last WHERE session_id IN (?, ?)", session_id_,
           practice_session_id_);
    release_unheld(db);
    return {};
  });
  // Whatever takes longer is still queued at the next start.
  retire_texts(base::OperationBudget::lasting(std::chrono::seconds(1)));
  return done;
}

}  // namespace quillvox::results
