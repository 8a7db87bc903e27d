/*
 * Sends a user's report on a dictation, with its texts and, if wanted, a correction and the
 * recording, and lists or deletes the reports that the service holds. A dictation has at most one
 * row in history_feedback, which keeps the report's id, its expiry and whether it was deleted.
 * `send` looks at that row first, then asks the service, and submits when neither knows of a
 * report; `list` brings the rows in line with the service's receipts. `send`, `list` and `remove`
 * share `one_` and answer Busy instead of waiting for each other, while `preview` does without it.
 */
#include "service/sharing/reports.h"

#include <algorithm>

#include "service/sharing/dictated.h"
#include "service/sharing/sound_upload.h"
#include "text/cleanup/text.h"

namespace quillvox::sharing {

using base::Sqlite;
using profile::AuthRecord;
using results::ResultError;

namespace {

constexpr Route kSend{.path = "/v1/feedback", .patience = kUpload};
constexpr Route kSendPiece{.path = "/v1/feedback/chunks", .patience = kUpload};
constexpr Route kReceipts{.path = "/v1/feedback/receipts"};
constexpr Route kDelete{.path = "/v1/feedback/delete"};

constexpr std::size_t kLongestCorrection = 200'000;  // characters

std::string number_of(const Uuid& report) {
  // A UUID is written with 36 characters, so this leaves the last eight.
  return report.text().substr(28);
}

bool is_past(const std::string& time) {
  // A time that can't be read counts as not yet past.
  const auto then = base::parse_rfc3339(time);
  return then && *then <= base::Clock::system().utc();
}

}  // namespace

// ---- What travels ----

struct ReportPiece {
  Uuid operation_id;
  std::uint64_t index = 0;
};
RECORD(ReportPiece, FIELD(operation_id, "operationId"), FIELD(index))

struct ReportContent {
  Uuid operation_id;
  std::string language, original, ready;
  std::optional<std::string> correction;
  std::optional<std::uint64_t> chunks;
};
RECORD(ReportContent, FIELD(operation_id, "operationId"), FIELD(language),
       FIELD(original, "rawText"), FIELD(ready, "finalText"), FIELD(correction, Omit),
       FIELD(chunks, "audioChunks", Omit))

struct ReportTaken {
  Uuid id;
  std::string expires_at;
};
RECORD(ReportTaken, FIELD(id), FIELD(expires_at, "expiresAt"))

struct ReceiptsAfter {
  std::optional<Uuid> operation_id;  // of this one alone
  std::optional<Uuid> after;         // from there on
};
RECORD(ReceiptsAfter, FIELD(operation_id, "operationId", Omit), FIELD(after, Omit))

struct ReportId {
  Uuid id;
};
RECORD(ReportId, FIELD(id))
struct ReportDeletion {
  bool deleted = false;
};
RECORD(ReportDeletion, FIELD(deleted))

struct Receipt {
  Uuid id, operation_id;
  bool has_audio = false;
  std::string submitted_at, expires_at;

  bool is_valid() const {
    // One receipt that fails this spoils its whole page, since ids and times go from here into
    // rows and lists as they are.
    return !id.is_nil() && !operation_id.is_nil() && base::parse_rfc3339(submitted_at) &&
           base::parse_rfc3339(expires_at);
  }
};
RECORD_AS(Receipt, "Metadata", Strict, FIELD(id), FIELD(operation_id, "operationId"),
          FIELD(has_audio, "hasAudio"), FIELD(submitted_at, "submittedAt"),
          FIELD(expires_at, "expiresAt"))
struct ReceiptPage {
  std::vector<Receipt> reports;
  std::optional<Uuid> next;  // where the next page begins
};
RECORD_AS(ReceiptPage, "Page", Strict, FIELD(reports), FIELD(next, Required))

// What this computer knows of a dictation's report.
struct ReportRow {
  Uuid report;
  std::string expires_at;
  bool deleted = false;
};

// ---- Sending ----

Or<std::optional<ReportRow>> Reports::find(const Identity& who, const Dictation& dictation) {
  // No row is no error: the answer is then empty, and `send` goes on from there. A dictation that
  // is no longer archived passes if it has a row, and its revision isn't compared, so its report
  // can still be deleted. One that is archived must have the revision that the caller saw, or the
  // user would act on a text that has changed since.
  std::optional<ReportRow> found;
  const auto done =
      store_.as(who, [&](Sqlite& db, const AuthRecord& record) -> std::expected<void, ResultError> {
        if (!is_theirs(db, record, who, dictation.id)) {
          return std::unexpected(ResultError::NotFound);
        }
        auto row = db.prepare(
                         "SELECT report_id, expires_at, deleted FROM history_feedback "
                         "WHERE operation_id = ?")
                       .bind(dictation.id);
        if (row.step()) found = {row.uuid(0), row.text(1), row.integer(2) != 0};
        const auto result = results_.load(db, dictation.id);
        const bool is_listed = result && result->archived;
        if (!is_listed) {  // its report may have outlived it
          return found ? std::expected<void, ResultError>()
                       : std::unexpected(ResultError(ResultError::NotFound));
        }
        if (result->revision != dictation.revision) {
          return std::unexpected(ResultError::StaleRevision);
        }
        return {};
      });
  if (!done) return refused(done.error());
  return found;
}

Or<Identity> Reports::reader() {
  // Read once for each call and handed on from there, so that all its steps work for the same
  // user.
  const auto now = store_.current_session();
  if (!now) return std::unexpected(Refusal::SessionRequired);
  return now->identity;
}

Or<ReportPreview> Reports::preview(const Dictation& dictation) {
  const auto who = reader();
  if (!who) return std::unexpected(who.error());
  const auto known = find(*who, dictation);
  if (!known) return std::unexpected(known.error());
  auto dictated = read_dictated(store_, results_, *who, dictation.id);
  if (!dictated) return std::unexpected(dictated.error());
  ReportPreview preview{.original = std::move(dictated->original),
                        .ready = std::move(dictated->ready)};
  if (const auto& report = *known) {
    preview.reported = true;
    // An expired report shows as deleted, though its row isn't marked so.
    preview.deleted = report->deleted || is_past(report->expires_at);
    preview.expires_at = report->expires_at;
    preview.number = number_of(report->report);
  }
  return preview;
}

Or<SentReport> Reports::send(const Report& report) {
  // Held to the end, so that no second report of the same dictation can start between the look at
  // the row and the new row.
  const std::unique_lock turn(one_, std::try_to_lock);
  if (!turn) return std::unexpected(Refusal::Busy);
  const auto who = reader();
  if (!who) return std::unexpected(who.error());
  const Uuid& dictation = report.dictation.id;
  const auto known = find(*who, report.dictation);
  if (!known) return std::unexpected(known.error());
  if (const auto& row = *known) {
    // A deleted report keeps its row while the history has the entry, and that row keeps the
    // dictation from being reported again.
    if (row->deleted) return std::unexpected(Refusal::ReportDeleted);
    return SentReport{.was_known = true, .number = number_of(row->report)};
  }
  if (cleanup::count_characters(report.correction) > kLongestCorrection) {
    return std::unexpected(Refusal::TooLarge);
  }
  // The answer to an earlier attempt may have been lost.
  const auto earlier = find_at_service(*who, dictation);
  // If the service can't tell, nothing is sent, since a report may be there already.
  if (!earlier) return std::unexpected(earlier.error());
  if (*earlier) return **earlier;
  auto sent = submit(*who, report);
  // The service has a report after all, perhaps one that arrived since the question above. Its
  // receipt is fetched and answered as known; if there is none, the refusal stands.
  if (sent || sent.error() != Refusal::ReportSubmitted) return sent;
  const auto other = find_at_service(*who, dictation);
  if (!other) return std::unexpected(other.error());
  if (*other) return **other;
  return sent;
}

// The order matters: the pieces of the recording go first, then the dictation is looked up again,
// then the report itself goes, and its row is written last. The second look also finds a text that
// was edited during the upload, as its revision no longer fits.
Or<SentReport> Reports::submit(const Identity& who, const Report& report) {
  const Uuid& dictation = report.dictation.id;
  auto dictated = read_dictated(store_, results_, who, dictation);
  if (!dictated) return std::unexpected(dictated.error());
  SoundUpload sound;
  if (report.with_recording) {
    const auto kept = recordings_.status({&dictation, 1});
    if (!kept) return refused(kept.error());
    // Whoever asked for the recording to go along gets a refusal if none is kept, not a report
    // without it.
    if (kept->recordings.empty()) return std::unexpected(Refusal::NotFound);
    auto sent = upload_sound(recordings_, kept->recordings.front(),
                             [&](std::uint64_t index, base::SecretBytes piece) {
                               // Each piece names its dictation and its index, because it travels
                               // in a request of its own, ahead of the report it belongs to.
                               Body body(ReportPiece{dictation, index});
                               body.put_first("chunkBase64", std::move(piece));
                               return requests_.ask<PieceReceived>(who, kSendPiece, body);
                             });
    if (!sent) return std::unexpected(sent.error());
    sound = std::move(*sent);
  }
  ReportContent content{.operation_id = dictation,
                        .language = std::move(dictated->language),
                        .original = std::move(dictated->original),
                        .ready = std::move(dictated->ready),
                        .chunks = sound.chunks()};
  // An empty correction is left out of the request altogether.
  if (!report.correction.empty()) content.correction = report.correction;
  Body body(content);
  sound.put_into(body);
  // The user may have deleted it while its recording was sent.
  if (const auto still = find(who, report.dictation); !still) {
    return std::unexpected(still.error());
  }
  const auto taken = requests_.ask<ReportTaken>(who, kSend, body);
  if (!taken) return std::unexpected(taken.error());
  // If this fails the caller gets an error although the service has the report. The next `send`
  // finds no row, asks the service, and writes the row from the receipt.
  const auto noted =
      record(who, {.id = taken->id, .operation_id = dictation, .expires_at = taken->expires_at});
  if (!noted) return std::unexpected(noted.error());
  return SentReport{.number = number_of(taken->id), .has_audio = report.with_recording};
}

Or<ReceiptPage> Reports::receipts(const Identity& who, const ReceiptsAfter& question) const {
  auto page = requests_.ask<ReceiptPage>(who, kReceipts, Body(question));
  if (page && !std::ranges::all_of(page->reports, &Receipt::is_valid)) {
    return std::unexpected(Refusal::Unavailable);
  }
  return page;
}

Or<std::optional<SentReport>> Reports::find_at_service(const Identity& who, const Uuid& dictation) {
  const auto page = receipts(who, {.operation_id = dictation});
  if (!page) return std::unexpected(page.error());
  // The question names one dictation, so more than one receipt, a further page or a receipt of
  // another dictation means that the answer can't be relied on. It counts as Unavailable, not as
  // "no report", which would lead to a second one.
  if (page->next || page->reports.size() > 1) return std::unexpected(Refusal::Unavailable);
  if (page->reports.empty()) return std::nullopt;
  const Receipt& receipt = page->reports.front();
  if (receipt.operation_id != dictation) return std::unexpected(Refusal::Unavailable);
  // With the row written, the next `send` is answered without the service.
  if (const auto noted = record(who, receipt); !noted) return std::unexpected(noted.error());
  return SentReport{
      .was_known = true, .number = number_of(receipt.id), .has_audio = receipt.has_audio};
}

Or<> Reports::record(const Identity& who, const Receipt& receipt) {
  const auto done = history_.remark(
      who, [&](Sqlite& db, const AuthRecord& record) -> std::expected<void, ResultError> {
        // Checked anew, as the request before this took time and the dictation may have gone
        // meanwhile.
        if (!is_theirs(db, record, who, receipt.operation_id)) {
          return std::unexpected(ResultError::NotFound);
        }
        // A plain insert is enough: `send` has found no row and still holds `one_`. A second row
        // for the same dictation would break the uniqueness that `compare` relies on for its
        // conflict clause.
        db.run(
            "INSERT INTO history_feedback (operation_id, report_id, expires_at) VALUES (?, ?, ?)",
            receipt.operation_id, receipt.id, receipt.expires_at);
        return {};
      });
  return done ? Or<>() : refused(done.error());
}

// ---- What was sent ----

Or<std::vector<Receipt>> Reports::all_receipts(const Identity& who) const {
  // Gives the whole list or an error, never a part, because `compare` takes a report that isn't in
  // it for deleted.
  std::vector<Receipt> all;
  for (ReceiptsAfter question;;) {
    const auto page = receipts(who, question);
    if (!page) return std::unexpected(page.error());
    all.insert(all.end(), page->reports.begin(), page->reports.end());
    // Their order makes sure that this has an end.
    const bool is_ordered = std::ranges::is_sorted(all, std::less_equal(), &Receipt::operation_id);
    // With `less_equal` the ids must rise strictly: 1, 2, 2 is refused like 1, 3, 2. A further
    // page must be announced by the last id of this one, so an empty page can't announce any. Each
    // round therefore adds a greater id or ends the loop.
    const bool goes_on =
        page->next && !page->reports.empty() && page->reports.back().operation_id == *page->next;
    if (!is_ordered || (page->next && !goes_on)) return std::unexpected(Refusal::Unavailable);
    if (!page->next) return all;
    question.after = page->next;
  }
}

// Rows don't tell whose report it was: of the local user's dictations another account may have sent
// it.
Or<> Reports::compare(const Identity& who, const std::vector<Receipt>& receipts) {
  const auto done = history_.remark(
      who, [&](Sqlite& db, const AuthRecord& record) -> std::expected<void, ResultError> {
        // Gathered before anything is changed, so that no update touches the table while the query
        // still reads it.
        std::vector<Uuid> known;
        auto row = db.prepare(
                         "SELECT report_id FROM history_feedback JOIN job_ledger USING "
                         "(operation_id) WHERE account_id = ? AND install_id = ? AND deleted = 0")
                       .bind(who.account, who.install);
        while (row.step()) known.push_back(row.uuid(0));
        for (const Uuid& report : known) {
          // The query took only dictations made under this very account. A report missing from the
          // list is therefore gone at the service, and not just sent by somebody else.
          if (std::ranges::find(receipts, report, &Receipt::id) != receipts.end()) continue;
          db.run("UPDATE history_feedback SET deleted = 1 WHERE report_id = ?", report);
        }
        for (const Receipt& receipt : receipts) {
          if (!is_theirs(db, record, who, receipt.operation_id)) continue;  // another computer's
          // Fills in reports that this computer has no row for. A row that exists stays as it is,
          // even one marked as deleted.
          db.run(
              "INSERT INTO history_feedback (operation_id, report_id, expires_at) "
              "VALUES (?, ?, ?) ON CONFLICT (operation_id) DO NOTHING",
              receipt.operation_id, receipt.id, receipt.expires_at);
        }
        return {};
      });
  return done ? Or<>() : refused(done.error());
}

Or<ReportList> Reports::list_offline(const Identity& who) {
  // Takes the place of the service's list from the rows alone. It includes dictations of the guest
  // account on this installation, and leaves out reports that were deleted or have expired.
  ReportList list{.offline = true};
  const auto done = store_.as(who, [&](Sqlite& db, const AuthRecord& record) {
    auto row = db.prepare(
                     "SELECT f.operation_id, r.revision, f.expires_at, f.report_id "
                     "FROM history_feedback f JOIN job_ledger j USING (operation_id) "
                     "LEFT JOIN result_entry r ON r.operation_id = f.operation_id "
                     "AND r.archived = 1 WHERE j.install_id = ? AND j.account_id IN (?, ?) "
                     "AND f.deleted = 0 AND unixepoch(f.expires_at) > unixepoch() "
                     "ORDER BY f.expires_at DESC, f.operation_id")
                   .bind(who.install, who.account, record.guest_account);
    while (row.step()) {
      // Without an archived result the revision is 0. `remove` still works with that, since `find`
      // compares no revision for such a dictation.
      list.reports.push_back({.operation_id = row.uuid(0),
                              .revision = {row.is_null(1) ? 0 : row.counter(1)},
                              .expires_at = row.text(2),
                              .number = number_of(row.uuid(3))});
    }
  });
  if (!done) return refused(done.error());
  return list;
}

Or<ReportList> Reports::list() {
  const std::unique_lock turn(one_, std::try_to_lock);
  if (!turn) return std::unexpected(Refusal::Busy);
  const auto who = reader();
  if (!who) return std::unexpected(who.error());
  auto receipts = all_receipts(*who);
  if (!receipts) {
    // Being asked to slow down is treated like no connection. Other refusals, such as a missing
    // session, go to the caller, as old rows would hide them.
    const bool is_offline =
        receipts.error() == Refusal::Unavailable || receipts.error() == Refusal::RateLimited;
    return is_offline ? list_offline(*who) : std::unexpected(receipts.error());
  }
  if (const auto compared = compare(*who, *receipts); !compared) {
    return std::unexpected(compared.error());
  }
  // Newest first; those with the same time keep the order of their ids. It comes after the paging,
  // which needed the order by id.
  std::ranges::stable_sort(*receipts, std::greater(), &Receipt::submitted_at);
  ReportList list;
  for (const Receipt& receipt : *receipts) {
    list.reports.push_back({.operation_id = receipt.operation_id,
                            .expires_at = receipt.expires_at,
                            .number = number_of(receipt.id),
                            .report_id = receipt.id,
                            .submitted_at = receipt.submitted_at,
                            .has_audio = receipt.has_audio});
  }
  return list;
}

Or<> Reports::remove(const Dictation& dictation, const std::optional<Uuid>& report_id) {
  // A report can be named in two ways: by its own id, as `list` gives it, or by its dictation. The
  // first skips `find` and so checks no revision, which is why it must come with 0.
  if (report_id && dictation.revision != 0) return std::unexpected(Refusal::InvalidRevision);
  const std::unique_lock turn(one_, std::try_to_lock);
  if (!turn) return std::unexpected(Refusal::Busy);
  const auto who = reader();
  if (!who) return std::unexpected(who.error());
  std::optional<Uuid> report = report_id;
  if (!report) {
    const auto known = find(*who, dictation);
    if (!known) return std::unexpected(known.error());
    if (!*known) return std::unexpected(Refusal::NotFound);
    // Deleting twice succeeds without asking the service again.
    if ((*known)->deleted) return {};
    report = (*known)->report;
  }
  const auto deleted = requests_.ask<ReportDeletion>(*who, kDelete, Body(ReportId{*report}));
  if (!deleted) return std::unexpected(deleted.error());
  // The row stays unmarked until the service confirms, so the user can try again.
  if (!deleted->deleted) return std::unexpected(Refusal::Unavailable);
  const auto noted = store_.as(
      *who, [&](Sqlite& db, const AuthRecord& record) -> std::expected<void, ResultError> {
        // A report sent from another computer has no row to mark here. It is deleted at the
        // service by now, so that counts as done.
        if (!is_theirs(db, record, *who, dictation.id)) return {};
        // Both ids must fit, so that a row which names another report of this dictation isn't
        // marked by mistake.
        db.run("UPDATE history_feedback SET deleted = 1 WHERE operation_id = ? AND report_id = ?",
               dictation.id, *report);
        // Without its entry, nobody asks about it any more.
        db.run(
            "DELETE FROM history_feedback WHERE operation_id = ?1 AND report_id = ?2 "
            "AND NOT EXISTS (SELECT 1 FROM history_entry WHERE operation_id = ?1)",
            dictation.id, *report);
        return {};
      });
  return noted ? Or<>() : refused(noted.error());
}

}  // namespace quillvox::sharing
