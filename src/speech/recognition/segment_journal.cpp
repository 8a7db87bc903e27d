/*
 * Writes each segment to the profile as a sealed row and puts the text together again from those
 * rows. Appending seals its values first, then checks the job's right to write and changes the
 * rows within a single store operation. Reading goes the other way: it collects the sealed rows in
 * order, opens them one by one, checks that they form an unbroken chain and joins their texts.
 * Pinning the final text runs on a database handle passed in, so it belongs to the caller's
 * operation.
 */
#include "speech/recognition/segment_journal.h"

#include "base/log.h"
#include "speech/recognition/segment_text.h"

namespace quillvox::recognition {

using enum RecognitionError::Kind;
using base::Sqlite;

namespace {

constexpr char kLabel[] = "quillvox/segment-journal/v1";

}  // namespace

// The language isn't among the fields, so a segment read back has an empty one and may differ from
// the one appended.
RECORD(Segment, FIELD(index), FIELD(start), FIELD(end), FIELD(text))

struct JournalHead {
  std::uint64_t position = 0;  // the sample with which the next segment begins
};
RECORD(JournalHead, FIELD(position))

struct JournalSnapshot {
  std::string model;
  std::string language;
};
RECORD(JournalSnapshot, FIELD(model), FIELD(language))

std::string SegmentJournal::context(std::string_view row) const {
  // Ties a sealed value to its dictation and its row: the payload of segment 2 is sealed with the
  // id followed by "2", so it is opened under another context if it turns up as segment 3.
  return std::string(base::as_text(job_.id.bytes)).append(row);
}

base::Bytes SegmentJournal::seal(std::string_view row, const std::string& content) const {
  return store_.scoped_protect(kLabel, base::as_bytes(context(row)), base::as_bytes(content));
}

// The index is the place at which the caller expects the segment, not one taken from the row.
// Empty if the payload can't be unsealed or its JSON can't be read.
std::optional<Segment> SegmentJournal::open(std::uint64_t index, base::ByteView payload) const {
  const auto content =
      store_.scoped_unprotect(kLabel, base::as_bytes(context(std::to_string(index))), payload);
  if (!content) return {};
  auto segment = records::from_json<Segment>(base::as_text(*content));
  return segment ? std::optional(std::move(*segment)) : std::nullopt;
}

// Has to run in the same operation as the writes that depend on it, so that the grant can't go
// between check and insert. Generation and account must match too, not just the dictation.
bool SegmentJournal::may_write(Sqlite& db) const {
  auto row = db.prepare(
                   "SELECT 1 FROM segment_live_grant JOIN job_ledger USING (operation_id) "
                   "WHERE operation_id = ? AND generation = ? AND account_id = ?")
                 .bind(job_.id, base::counter_blob(job_.generation.value), who_.account);
  return row.step();
}

std::expected<void, RecognitionError> SegmentJournal::append(const AsrModel& model,
                                                             const Segment& segment) {
  const auto payload = seal(std::to_string(segment.index), records::to_json(segment));
  const auto snapshot =
      seal("snapshot", records::to_json(JournalSnapshot{model.identity, model.speaker.language}));
  const auto head = seal("head", records::to_json(JournalHead{segment.end}));
  return store_.as(who_, [&](Sqlite& db) -> std::expected<void, RecognitionError> {
    if (!may_write(db)) return std::unexpected(Stale);
    const auto generation = base::counter_blob(job_.generation.value);
    // Segment 0 creates the one worker row that later segments only update. It starts at sequence
    // 0 and the update at the end counts this segment as well, so after segment 0 it is 1 and
    // after segment 3 it is 4.
    if (segment.index == 0) {
      db.run(
          "INSERT INTO segment_worker (operation_id, generation, sequence, head) "
          "VALUES (?, ?, 0, ?)",
          job_.id, generation, head);
      db.run("INSERT INTO segment_snapshot (operation_id, snapshot) VALUES (?, ?)", job_.id,
             snapshot);
    }
    db.run(
        "INSERT INTO segment_checkpoint (operation_id, sequence, generation, payload) "
        "VALUES (?, ?, ?, ?)",
        job_.id, segment.index, generation, payload);
    db.run("UPDATE segment_worker SET sequence = sequence + 1, head = ? WHERE operation_id = ?",
           head, job_.id);
    return {};
  });
}

std::expected<std::string, RecognitionError> SegmentJournal::read_text() {
  auto heard = read_all();
  if (!heard) return std::unexpected(heard.error());
  return std::move(heard->text);
}

// An empty journal has no text either, so the end has to be compared too: with nothing recognised
// it is 0, which is short of any recording that has samples. A journal that can't be read counts
// as not wordless.
bool SegmentJournal::is_wordless(std::uint64_t end) {
  const auto heard = read_all();
  return heard && heard->text.empty() && heard->end >= end;
}

// Copies the sealed rows out first and opens them after the store operation has ended. Without
// rows the result is an empty text that ends at 0, not an error.
std::expected<SegmentJournal::Heard, RecognitionError> SegmentJournal::read_all() {
  const auto payloads = store_.as(who_, [&](Sqlite& db) {
    auto row = db.prepare(
                     "SELECT payload FROM segment_checkpoint WHERE operation_id = ? "
                     "AND generation = ? ORDER BY sequence")
                   .bind(job_.id, base::counter_blob(job_.generation.value));
    std::vector<base::Bytes> sealed;
    while (row.step()) sealed.push_back(row.bytes(0));
    return sealed;
  });
  if (!payloads) return std::unexpected(payloads.error());

  Heard heard;
  std::uint64_t index = 0;
  for (const base::Bytes& payload : *payloads) {
    const auto segment = open(index, payload);
    // Each segment must carry the number of its place and begin where the one before ended, the
    // first at sample 0. After 0 to 100 and 100 to 250, one that starts at 260 fails the whole
    // reading, so no text with a gap is returned.
    if (!segment || segment->index != index || segment->start != heard.end) {
      base::log_diagnostic(base::LogLevel::Error, "unverified checkpoint sequence");
      return std::unexpected(Integrity);
    }
    join_text(heard.text, segment->text);
    // Moves on even if the segment added no words, since the next one is measured against it.
    heard.end = segment->end;
    ++index;
  }
  return heard;
}

// Leaves the same rows as a journal of one segment, with "-" in place of sealed content, and then
// completes it. It inserts the worker row, so the dictation must not have one yet.
void SegmentJournal::adopt(Sqlite& db, const texts::TextArtifactDescriptor& text) const {
  const auto generation = base::counter_blob(job_.generation.value);
  const auto nothing = base::as_bytes("-");
  db.run(
      "INSERT INTO segment_worker (operation_id, generation, sequence, head) VALUES (?, ?, 0, ?)",
      job_.id, generation, nothing);
  db.run("INSERT INTO segment_snapshot (operation_id, snapshot) VALUES (?, ?)", job_.id, nothing);
  db.run(
      "INSERT INTO segment_checkpoint (operation_id, sequence, generation, payload) "
      "VALUES (?, 0, ?, ?)",
      job_.id, generation, nothing);
  db.run("UPDATE segment_worker SET sequence = 1 WHERE operation_id = ?", job_.id);
  complete(db, text);
}

// The worker row must exist already, or the update changes nothing. The completion is inserted
// first, so that complete_id names a row that is there.
void SegmentJournal::complete(Sqlite& db, const texts::TextArtifactDescriptor& text) const {
  db.run(
      "INSERT INTO segment_complete (operation_id, artifact_id, generation, role, revision, "
      "byte_length, sha256) VALUES (?, ?, ?, 'original', ?, ?, ?)",
      job_.id, text.artifact_id, base::counter_blob(job_.generation.value),
      base::counter_blob(text.revision), base::counter_blob(text.byte_length), text.sha256);
  db.run("UPDATE segment_worker SET complete_id = ? WHERE operation_id = ?", text.artifact_id,
         job_.id);
}

}  // namespace quillvox::recognition
