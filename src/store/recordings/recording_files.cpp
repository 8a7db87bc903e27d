/*
 * Stores each recording as a row in SQLite plus a folder of small audio files, and reads it back
 * with checks. A writer takes a pin, makes the row and folder with create, then adds files with
 * write_checkpoint and seals the row with close. A reader opens one snapshot under a shared pin,
 * and verify combines the row, a scan of the files and the noted gaps into the length that can be
 * used. If the database itself is damaged, create_database begins a new one and restore_rows
 * rebuilds a recording's rows from its files.
 */
#include "store/recordings/recording_files.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "base/encoding.h"
#include "base/random.h"

namespace quillvox::recordings {
namespace {

// Both numbers stand again inside kSchema and must agree with it: otherwise a database made here
// would be refused as Foreign the next time it is opened.
constexpr std::int64_t kApplicationId = 0x53504F4C;  // "SPOL"
constexpr std::int64_t kVersion = 1;

// Kept word for word: other versions of the program open the same file.
constexpr char kSchema[] = R"sql(
PRAGMA application_id = 0x53504F4C;
PRAGMA user_version = 1;
CREATE TABLE capture(
  op BLOB PRIMARY KEY CHECK(length(op) = 16),
  binding BLOB NOT NULL CHECK(length(binding) > 0),
  committed INTEGER NOT NULL DEFAULT 0 CHECK(committed >= 0),
  sealed INTEGER NOT NULL DEFAULT 0 CHECK(sealed IN (0,1)),
  reason TEXT,
  gaps TEXT NOT NULL DEFAULT '[]' CHECK(length(gaps) <= 1024),
  CHECK((sealed=0 AND reason IS NULL) OR
        (sealed=1 AND reason IS NOT NULL AND reason IN ('stopped','cancelled','device_stopped')))
) STRICT;
CREATE TABLE checkpoint(
  op BLOB NOT NULL REFERENCES capture(op) ON DELETE CASCADE,
  start INTEGER NOT NULL CHECK(start >= 0),
  stop INTEGER NOT NULL CHECK(stop > start AND stop - start <= 16000),
  file_id BLOB NOT NULL UNIQUE CHECK(length(file_id) = 16),
  size INTEGER NOT NULL CHECK(size = 12 + (stop - start) * 5),
  crc INTEGER NOT NULL CHECK(crc BETWEEN 0 AND 4294967295),
  PRIMARY KEY(op, start)
) STRICT;
CREATE TRIGGER append_only_contiguous BEFORE INSERT ON checkpoint
WHEN NOT EXISTS (SELECT 1 FROM capture WHERE op = NEW.op AND sealed = 0 AND committed = NEW.start)
BEGIN SELECT RAISE(ABORT, 'checkpoint does not continue an open recording'); END;
CREATE TRIGGER advance_prefix AFTER INSERT ON checkpoint
BEGIN UPDATE capture SET committed = NEW.stop WHERE op = NEW.op; END;
CREATE TRIGGER immutable_checkpoint BEFORE UPDATE ON checkpoint
BEGIN SELECT RAISE(ABORT, 'immutable checkpoint'); END;
CREATE TRIGGER immutable_identity BEFORE UPDATE OF op,binding ON capture
BEGIN SELECT RAISE(ABORT, 'immutable capture identity'); END;
CREATE TRIGGER immutable_seal BEFORE UPDATE ON capture WHEN OLD.sealed = 1
BEGIN SELECT RAISE(ABORT, 'capture already sealed'); END;
CREATE TABLE protected_selection(
  op BLOB NOT NULL REFERENCES capture(op) ON DELETE CASCADE,
  part INTEGER NOT NULL CHECK(part >= 0),
  ciphertext BLOB NOT NULL CHECK(length(ciphertext) BETWEEN 1 AND 65536),
  PRIMARY KEY(op, part)
) STRICT;
)sql";

// More than a label: was_put_aside searches for this prefix, and restore_rows does nothing unless
// it finds it. Files already renamed must therefore stay recognisable.
constexpr char kAsidePrefix[] = "recording-spool.damaged-";

// What must stay free beside a checkpoint, so that a full disk still lets a recording be closed and
// read again.
constexpr std::uint64_t kDatabaseReserve = 128 * 1024;

// Indexed by the numeric value of RecordingEnd in close and turned back into it by position in
// read_row. Order must follow the enum, and each word must also be in the schema's CHECK on
// `reason`.
constexpr std::string_view kReasons[] = {"stopped", "cancelled", "device_stopped"};

std::int64_t ask_number(base::Sqlite& database, std::string_view sql) {
  auto row = database.prepare(sql);
  base::require(row.step(), RecordingError::Foreign);
  return row.integer(0);
}

// SQLite keeps both numbers in the file's header and gives 0 for a new file, so an empty database
// answers false here; open_or_create tells that case apart itself.
bool is_recordings_database(base::Sqlite& database) {
  return ask_number(database, "PRAGMA application_id") == kApplicationId &&
         ask_number(database, "PRAGMA user_version") == kVersion;
}

void require_wal(base::Sqlite& database) {
  auto mode = database.prepare("PRAGMA journal_mode=WAL");
  base::require(mode.step() && mode.text(0) == "wal", RecordingError::Foreign);
}

// SQLite accepts no link anywhere in a path, but a home folder may well be one.
std::filesystem::path database_path(const std::filesystem::path& root) {
  // Only the root is resolved, and it must exist already. The database's own name is added
  // afterwards, so a link in that place is not followed here.
  std::error_code error;
  auto real = std::filesystem::canonical(root, error);
  base::require(!error, RecordingError::Io);
  return real / kDatabaseName;
}

// Only a look at the moment, nothing is reserved. A write that runs out of space later still ends
// as InsufficientSpace, by way of recording_error_from.
void ensure_free_space(const std::filesystem::path& folder, std::uint64_t bytes) {
  auto space = base::free_space(folder);
  base::require(space.has_value(), RecordingError::SpaceQueryFailed);
  base::require(*space >= bytes, RecordingError::InsufficientSpace);
}

// Leaves `committed` to the trigger advance_prefix. A row whose start differs from `committed`, or
// whose recording is sealed, makes the statement fail in append_only_contiguous.
void insert_checkpoint(base::Sqlite& database, const base::Uuid& operation_id,
                       const CheckpointRow& row) {
  database.run("INSERT INTO checkpoint(op,start,stop,file_id,size,crc) VALUES(?,?,?,?,?,?)",
               operation_id.bytes, row.start, row.stop, row.file_id.bytes, row.size, row.crc);
}

// Copies the value as it lies in memory, so its width and byte order become part of the stored
// binding. Changing a field's type would stop existing rows from matching.
template <class T>
void append_value(base::Bytes& bytes, const T& value) {
  auto* data = reinterpret_cast<const std::uint8_t*>(&value);
  bytes.insert(bytes.end(), data, data + sizeof value);
}

}  // namespace

RecordingError recording_error_from(base::FileError error) {
  switch (error) {
    // A link or a wrong kind of entry stands where one of our own files or folders belongs, hence
    // damage and not a failed operation.
    case base::FileError::Link:
    case base::FileError::WrongKind:
      return RecordingError::Corrupt;
    case base::FileError::NoSpace:
      return RecordingError::InsufficientSpace;
    case base::FileError::Busy:
      return RecordingError::Busy;
    default:
      return RecordingError::Io;
  }
}

std::string_view recording_error_text(RecordingError error) {
  switch (error) {
    case RecordingError::Sqlite:
      return "the database failed";
    case RecordingError::IdentityMismatch:
      return "the recording belongs to another job";
    case RecordingError::SelectionMismatch:
      return "the selected text is another one";
    case RecordingError::Corrupt:
      return "damaged content";
    case RecordingError::Foreign:
      return "the database belongs to another program or version";
    case RecordingError::CloseConflict:
      return "sealed already";
    case RecordingError::SpaceQueryFailed:
      return "the free space is unknown";
    case RecordingError::InsufficientSpace:
      return "the disk is full";
    case RecordingError::Busy:
      return "the recording is in use";
    // Leaves the switch for the text at the end, which also serves a value outside the enum.
    case RecordingError::Io:
      break;
    case RecordingError::WriterLost:
      return "the recorder did not stop";
    case RecordingError::WriterFailed:
      return "the end of the recording could not be written";
  }
  return "input or output error";
}

// Locks the file and then makes sure that the name still leads to it. Without that, one process
// could hold a removed file while another creates and locks a new one under the same name, and
// both would believe they were alone.
Pin pin_capture(const std::filesystem::path& root, const base::Uuid& operation_id,
                base::FileLock::Kind kind) {
  need(base::make_private_folders(root));
  auto root_folder = need(base::open_folder(root));
  auto checkpoints = need(base::make_folder_at(root_folder.get(), kCheckpointFolder));
  std::string name = ".pin-" + operation_id.text();
  while (true) {
    auto file = base::open_file_at(checkpoints.get(), name, true);
    if (!file && file.error() == base::FileError::NotFound) {
      file = base::create_file_at(checkpoints.get(), name);
      // Somebody else created it between the two calls; the next round opens theirs.
      if (!file && file.error() == base::FileError::Exists) continue;
    }
    auto lock = need(base::FileLock::take(need(std::move(file)), kind));
    // The start-up sweep may have removed the file in between; then this lock guards nothing.
    auto locked = need(base::facts_of(lock.descriptor()));
    // Not wrapped in need(): a name that has vanished is an expected answer and leads to another
    // round.
    auto named = base::facts_at(checkpoints.get(), name);
    if (named && named->identity == locked.identity)
      return {std::move(checkpoints), std::move(lock)};
  }
}

namespace {

base::Sqlite open_or_create(const std::filesystem::path& root) {
  auto database = base::Sqlite::open(database_path(root), base::Sqlite::Mode::Create);
  // SQLite ignores a change of foreign_keys inside a transaction, so this comes first. FULL makes
  // a commit reach the disk before it returns, which the order of file and row in write_checkpoint
  // counts on.
  database.execute("PRAGMA foreign_keys=ON; PRAGMA synchronous=FULL");
  base::Transaction transaction(database);
  if (!is_recordings_database(database)) {
    // Only a database with both numbers 0 and no tables at all may be filled. One that holds
    // anything else belongs to somebody and stays untouched.
    base::require(ask_number(database, "PRAGMA application_id") == 0 &&
                      ask_number(database, "PRAGMA user_version") == 0 &&
                      ask_number(database, "SELECT EXISTS(SELECT 1 FROM sqlite_schema)") == 0,
                  RecordingError::Foreign);
    database.execute(kSchema);
  }
  transaction.commit();
  require_wal(database);
  // Stops at the first problem and answers "ok" when there is none. The failure is thrown as a
  // SqliteError so that create_database can ask is_damage() about it, as for an error of SQLite
  // itself.
  auto check = database.prepare("PRAGMA quick_check(1)");
  if (!check.step() || check.text(0) != "ok") {
    throw base::SqliteError(SQLITE_CORRUPT, "the database is damaged");
  }
  return database;
}

// SQLite finds the side files by the database's name, so all parts get the same new stem: "-wal"
// follows its database and can't be taken for the log of the next one. Parts that don't exist are
// passed over.
void put_aside(const std::filesystem::path& root) {
  auto folder = need(base::open_folder(root));
  const std::string name(kDatabaseName);
  const std::string aside = kAsidePrefix + base::to_hex(base::random_bytes<8>()) + ".sqlite3";
  for (const char* part : {"", "-wal", "-shm", "-journal"}) {
    auto renamed = base::rename_as_new(folder.get(), name + part, folder.get(), aside + part);
    if (!renamed && renamed.error() != base::FileError::NotFound) need(std::move(renamed));
  }
  base::log_diagnostic(base::LogLevel::Warn,
                       "The recordings' database was damaged; it is now called " + aside);
}

// A folder that can't be read counts as no, and then restore_rows leaves everything as it is.
bool was_put_aside(const std::filesystem::path& root) {
  std::error_code error;
  for (std::filesystem::directory_iterator it(root, error), end; !error && it != end;
       it.increment(error)) {
    if (it->path().filename().native().starts_with(kAsidePrefix)) return true;
  }
  return false;
}

}  // namespace

base::Sqlite create_database(const std::filesystem::path& root) {
  try {
    return open_or_create(root);
  } catch (const base::SqliteError& error) {
    if (!error.is_damage()) throw;
  }
  // Outside the try block, so the damaged database has been closed before its files are renamed.
  // The second attempt is not guarded: if it fails too, the caller gets the error instead of a
  // loop.
  put_aside(root);
  return open_or_create(root);
}

// Neither runs quick_check nor puts anything aside, and an empty database is Foreign here, as no
// schema is written.
base::Sqlite open_database(const std::filesystem::path& root) {
  auto database = base::Sqlite::open(database_path(root), base::Sqlite::Mode::ReadWrite);
  base::require(is_recordings_database(database), RecordingError::Foreign);
  require_wal(database);
  return database;
}

bool database_exists(const std::filesystem::path& root) {
  auto facts = base::facts_of_path(root / kDatabaseName);
  if (!facts && facts.error() == base::FileError::NotFound) return false;
  base::require(facts && facts->regular, RecordingError::Corrupt);
  return true;
}

// Runs in one transaction, so either the recording's row and its checkpoints all appear or none
// do. The result is an open recording, since `sealed` keeps its default 0; verify will therefore
// report an unknown tail.
void restore_rows(const std::filesystem::path& root, const base::Uuid& operation_id,
                  base::ByteView binding) {
  if (!was_put_aside(root)) return;
  auto folder = base::open_folder(root / kCheckpointFolder / operation_id.text());
  if (!folder) return;
  auto database = create_database(root);
  base::Transaction transaction(database);
  auto known = database.prepare("SELECT 1 FROM capture WHERE op=?");
  if (known.bind(operation_id.bytes).step()) return;

  // Sorts by start, whatever order the folder lists its files in. Of two files with the same
  // start, the one listed last stays.
  std::map<std::uint64_t, CheckpointRow> files;
  for (const auto& entry :
       std::filesystem::directory_iterator(root / kCheckpointFolder / operation_id.text())) {
    const auto file_id = base::Uuid::parse(entry.path().filename().native());
    const auto file = base::read_file(entry.path(), kLargestCheckpointFile);
    if (!file_id || !file || !is_checkpoint(*file)) continue;
    const std::uint64_t start = start_of(*file);
    // The length follows from the size: by the schema's formula, 80012 bytes are (80012 - 12) / 5
    // = 16000 samples. The CRC is taken from the content as found, because the old row is gone.
    files[start] = {start, start + (file->size() - kCheckpointHeader) / kSampleRecord, *file_id,
                    file->size(), checkpoint_crc32(*file)};
  }
  database.run("INSERT INTO capture(op,binding) VALUES(?,?)", operation_id.bytes, binding);
  std::uint64_t end = 0;
  for (const auto& [start, row] : files) {
    // Files 0-16000, 16000-30000 and 32000-48000 give two rows and end at 30000. Inserting the
    // third would trip the trigger and lose the whole transaction.
    if (start != end) break;
    insert_checkpoint(database, operation_id, row);
    end = row.stop;
  }
  transaction.commit();
}

base::Bytes encode_capture_identity(const RecordingIdentity& job) {
  // sizeof counts the closing zero, so 11 bytes come first; list_recordings starts reading after
  // them. The fields that follow have fixed widths and must keep the order in which they are read
  // there.
  base::Bytes bytes = base::copy_bytes(base::as_bytes({"capture/v1", sizeof "capture/v1"}));
  append_value(bytes, job.capture_key[0].bytes);
  append_value(bytes, job.capture_key[1].bytes);
  append_value(bytes, job.dictation.id.bytes);
  append_value(bytes, job.holder_id.bytes);
  append_value(bytes, job.dictation.generation);
  return bytes;
}

base::Bytes encode_capture_binding(const JobRecord& authority) {
  base::Bytes bytes = encode_capture_identity(authority.identity);
  // One byte says whether an id follows, so an absent id can't be confused with a present one.
  const auto append_id = [&](const std::optional<base::Uuid>& id) {
    bytes.push_back(id.has_value());
    if (id) append_value(bytes, id->bytes);
  };
  const auto& selection = authority.selection;
  bytes.push_back(selection.has_value());
  // A practice, or an ordinary dictation; each may be an edit.
  bytes.push_back(authority.extra_id ? (selection ? 255 : 2) : selection.has_value());
  append_id(authority.extra_id);
  // Repeats the byte written before the kind. It is part of the stored format, as bindings are
  // compared byte for byte. With neither extra id nor selection, the identity is followed by
  // exactly four zero bytes.
  bytes.push_back(selection.has_value());
  if (!selection) return bytes;
  append_value(bytes, selection->source_id.bytes);
  append_id(selection->source_operation);
  append_id(selection->result_id);
  append_value(bytes, selection->revision);
  append_value(bytes, selection->length);
  append_value(bytes, selection->sha256);
  return bytes;
}

// Lists only recordings without an extra id and without a selection; the comparison at the end of
// the loop leaves the others out. No database means an empty list, not an error.
std::expected<std::vector<RecordingIdentity>, RecordingError> list_recordings(
    const std::filesystem::path& root) {
  return answer_for(root, [&] {
    std::vector<RecordingIdentity> found;
    if (!database_exists(root)) return found;
    auto database = open_database(root);
    auto row = database.prepare("SELECT binding FROM capture");
    while (row.step()) {
      const base::Bytes binding = row.bytes(0);
      std::size_t place = sizeof "capture/v1";
      const auto take = [&](auto& value) {
        // A binding that is too short leaves the field unset; its length then differs from the
        // encoded one and it is not listed.
        if (place + sizeof value > binding.size()) return;
        std::memcpy(&value, binding.data() + place, sizeof value);
        place += sizeof value;
      };
      RecordingIdentity job;
      for (base::Uuid& id : job.capture_key) take(id.bytes);
      take(job.dictation.id.bytes);
      take(job.holder_id.bytes);
      take(job.dictation.generation.value);
      if (encode_capture_binding({.identity = job}) == binding) found.push_back(job);
    }
    return found;
  });
}

// Members are destroyed in reverse order, so the database and folder close while the pin is still
// held.
RecordingFiles::RecordingFiles(std::filesystem::path root, const base::Uuid& operation_id, Pin pin,
                               base::FileDescriptor folder, base::Sqlite database)
    : root_(std::move(root)),
      operation_id_(operation_id),
      pin_(std::move(pin)),
      folder_(std::move(folder)),
      database_(std::move(database)) {}

// The pin must be for this same operation. The folder is made before the commit, so no committed
// row lacks one; a failure here leaves at most a folder without a row. A second recording with the
// same id fails on the primary key.
RecordingFiles RecordingFiles::create(const std::filesystem::path& root, const JobRecord& authority,
                                      Pin pin, const SelectedText* selected) {
  ensure_free_space(root, kLargestCheckpointFile);
  auto database = create_database(root);
  const base::Uuid& operation_id = authority.identity.dictation.id;
  base::Transaction transaction(database);
  database.run("INSERT INTO capture(op,binding) VALUES(?,?)", operation_id.bytes,
               encode_capture_binding(authority));
  insert_selection(database, authority, selected);
  auto folder = need(base::make_folder_at(pin.checkpoints.get(), operation_id.text()));
  transaction.commit();
  return RecordingFiles(root, operation_id, std::move(pin), std::move(folder), std::move(database));
}

RecordingFiles RecordingFiles::open_read_only(const std::filesystem::path& root,
                                              const base::Uuid& operation_id) {
  // Comes before any reading, so that the recording can't be removed between looking at its row
  // and opening its files.
  auto pin = pin_capture(root, operation_id, base::FileLock::Kind::Shared);
  auto database = open_database(root);
  // BEGIN takes its snapshot at the first read, and nothing here ends it. To see checkpoints
  // written later, open the recording again.
  database.execute("PRAGMA query_only=ON; BEGIN");
  base::FileDescriptor folder;
  if (auto opened = base::open_folder_at(pin.checkpoints.get(), operation_id.text())) {
    folder = std::move(*opened);
  }
  return RecordingFiles(root, operation_id, std::move(pin), std::move(folder), std::move(database));
}

void RecordingFiles::write_checkpoint(const CheckpointBuffer& checkpoint) {
  base::ByteView bytes = checkpoint.file();
  // For a full checkpoint of 80012 bytes this asks for 80012 + 131072 = 211084 bytes.
  ensure_free_space(root_, bytes.size() + kDatabaseReserve);
  auto file_id = base::Uuid::random();
  auto file = need(base::NewFile::create(folder_.get(), file_id.text(),
                                         ".capture-" + operation_id_.text() + "-"));
  need(base::write_all(file.descriptor(), bytes));
  // Must come before the row. A crash in between leaves a file that no row names, and scans go by
  // rows; the other way round, a row would promise audio that isn't there.
  need(file.publish());

  // One statement, and so one transaction with its triggers.
  insert_checkpoint(database_, operation_id_,
                    {checkpoint.start(), checkpoint.start() + checkpoint.size(), file_id,
                     bytes.size(), checkpoint_crc32(bytes)});
}

void RecordingFiles::close(RecordingEnd reason, const std::vector<Gap>& gaps) {
  auto changed = database_.run(
      "UPDATE capture SET sealed=1, reason=?, gaps=? WHERE op=? AND sealed=0",
      kReasons[static_cast<int>(reason)], records::to_json(gaps), operation_id_.bytes);
  // Zero rows means sealed already or no such recording. The condition sealed=0 keeps a second
  // close away from the trigger immutable_seal, so that it ends as CloseConflict and not as a
  // database error.
  base::require(changed == 1, RecordingError::CloseConflict);
}

RecordingRow RecordingFiles::read_row(base::ByteView binding) {
  auto found = database_
                   .prepare(
                       "SELECT committed,sealed,reason,gaps FROM capture"
                       " WHERE op=?1 AND substr(binding,1,length(?2))=?2 AND length(gaps)<=1024")
                   .bind(operation_id_.bytes, binding);
  base::require(found.step(), RecordingError::IdentityMismatch);
  RecordingRow row;
  row.committed = found.integer(0);
  auto reason = found.optional_text(2);
  // The schema demands the same, but a damaged file need not obey it.
  base::require(reason.has_value() == (found.integer(1) != 0), RecordingError::Corrupt);
  if (reason) {
    auto* known = std::find(std::begin(kReasons), std::end(kReasons), *reason);
    base::require(known != std::end(kReasons), RecordingError::Corrupt);
    row.end_reason = static_cast<RecordingEnd>(known - kReasons);
  }
  auto gaps = records::from_json<std::vector<Gap>>(found.text(3));
  base::require(gaps.has_value(), RecordingError::Corrupt);
  row.gaps = std::move(*gaps);
  return row;
}

// With files 0-16000, 16000-32000 and 32000-48000, asking for 20000 to 40000 visits 12000 records
// at 20000, skipping the first 4000 of the second file, then 8000 at 32000, and answers 40000.
std::uint64_t RecordingFiles::scan_checkpoints(std::uint64_t from, std::uint64_t to,
                                               std::uint64_t committed, const Visitor& visit) {
  auto rows = database_.prepare(
      "SELECT start,stop,file_id,size,crc FROM checkpoint"
      " WHERE op=? AND start>=? AND start<? AND stop>? ORDER BY start");
  // A file that covers `from` can begin at most one longest checkpoint earlier. The min keeps the
  // unsigned subtraction from wrapping near the start.
  rows.bind(operation_id_.bytes, from - std::min(from, kLongestCheckpoint), to, from);
  std::uint64_t position = from;
  while (position < to && rows.step()) {
    CheckpointRow row{
        static_cast<std::uint64_t>(rows.integer(0)), static_cast<std::uint64_t>(rows.integer(1)),
        base::Uuid::from_bytes(rows.bytes(2)).value_or(base::Uuid{}),
        static_cast<std::uint64_t>(rows.integer(3)), static_cast<std::uint32_t>(rows.integer(4))};
    // Only the first file may begin earlier than asked for.
    bool in_line = position == from ? row.start <= position : row.start == position;
    // Checks the row before its numbers are used for offsets. A bad one ends the scan without
    // throwing, so what was handed over before it still counts.
    if (!in_line || row.stop <= position || row.stop - row.start > kLongestCheckpoint ||
        row.stop > committed ||
        row.size != kCheckpointHeader + (row.stop - row.start) * kSampleRecord) {
      break;
    }
    auto file = read_checkpoint_file(folder_.get(), row);
    if (!file) break;
    std::uint64_t end = std::min(row.stop, to);
    visit(position,
          base::ByteView(*file).subspan(kCheckpointHeader + (position - row.start) * kSampleRecord,
                                        (end - position) * kSampleRecord));
    position = end;
  }
  return position;
}

RecordingCheck RecordingFiles::verify(base::ByteView binding) {
  RecordingRow row = read_row(binding);
  std::uint64_t sound_end =
      scan_checkpoints(0, row.committed, row.committed, [](std::uint64_t, base::ByteView) {});
  RecordingCheck result;
  // Speaks of the files alone: with 48000 committed, all files sound and a gap at 32000,
  // `verified` is true while `usable_end` is 32000.
  result.verified = sound_end == row.committed;
  result.end_reason = row.end_reason;
  result.usable_end = limit_by_gaps(row.gaps, sound_end);
  result.gaps = std::move(row.gaps);
  // An unsealed recording, or one that can't be used to its committed end, has an unknown tail;
  // the search keeps it from being listed twice.
  if ((!row.end_reason || result.usable_end != row.committed) &&
      std::find(result.gaps.begin(), result.gaps.end(), Gap(UnknownTail{})) == result.gaps.end()) {
    result.gaps.push_back(UnknownTail{});
  }
  return result;
}

// Takes the smallest limit, so the order of the gaps doesn't matter: from 48000, an interval
// missing at 32000 and a rejection at 40000 give 32000. An Unlocated gap has no position and is
// only checked.
std::uint64_t limit_by_gaps(const std::vector<Gap>& gaps, std::uint64_t end) {
  for (const Gap& gap : gaps) {
    if (auto* missing = std::get_if<MissingInterval>(&gap)) {
      base::require(missing->start < missing->end, RecordingError::Corrupt);
      end = std::min(end, missing->start);
    } else if (auto* rejected = std::get_if<RejectedAt>(&gap)) {
      end = std::min(end, rejected->position);
    } else if (auto* lost = std::get_if<Unlocated>(&gap)) {
      base::require(lost->dropped_frames != 0 && lost->device_rate != 0, RecordingError::Corrupt);
    }
  }
  return end;
}

}  // namespace quillvox::recordings
