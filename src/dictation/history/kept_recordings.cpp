/*
 * Keeps the sound of dictations as files, each with a row that says how long it may stay. schedule
 * notes a pending row, archive turns it into a file and a row in history_audio, and sweep later
 * removes what is too old or too much. The rows decide: a recording's file without a row is a
 * leftover that the next sweep deletes. `mutex_` keeps files and rows together while one of them
 * changes or is read. It is taken before the store in archive, sweep and read, and the other order
 * could deadlock with them.
 */
#include "dictation/history/kept_recordings.h"

#include <unistd.h>

#include <algorithm>

#include "base/log.h"
#include "dictation/history/dates.h"
#include "store/profile/mending.h"

namespace quillvox::history {

using base::Sqlite;
using base::Uuid;
using enum ResultError::Kind;

namespace {

constexpr char kFolder[] = "history-audio-v1";
constexpr std::string_view kEnding = ".qva";

std::string name_of(const Uuid& operation_id) {
  return operation_id.text() + std::string(kEnding);
}

// The reverse of name_of. Any other name gives nothing, and so remove_files leaves files alone
// that aren't recordings.
std::optional<Uuid> id_of(const std::string& name) {
  if (!name.ends_with(kEnding)) return {};
  return records::parse_canonical_uuid(name.substr(0, name.size() - kEnding.size()));
}

}  // namespace

// The 44 bytes that go before the samples in a WAV file: 16 kHz, one channel, 16 bits. The sizes
// have four bytes each, so they hold for up to 2,147,483,629 samples, about 37 hours.
std::string sound_file_head(std::uint64_t samples) {
  std::string head;
  // Lowest byte first, as RIFF wants it: 16,000 in four bytes becomes 80 3E 00 00.
  const auto put = [&](std::uint64_t value, int bytes) {
    for (; bytes > 0; --bytes, value >>= 8) head += char(value);
  };
  head += "RIFF";
  // Counts what follows this field: 36 more bytes of the head and two for each sample. One second,
  // 16,000 samples, gives 32,036 here and 32,000 in the data size below.
  put(2 * samples + 36, 4);
  head += "WAVEfmt ";
  put(16, 4);
  // From here: uncompressed PCM, one channel, samples a second, bytes a second (16,000 times 2),
  // bytes for each sample and bits for each sample. They depend on each other, so change them
  // together.
  put(1, 2);
  put(1, 2);
  put(16'000, 4);
  put(32'000, 4);
  put(2, 2);
  put(16, 2);
  head += "data";
  put(2 * samples, 4);
  return head;
}

KeptRecordings::KeptRecordings(profile::AccessStore& store,
                               const settings::HistoryPolicyOwner& policy,
                               const std::filesystem::path& data_folder)
    : store_(store),
      policy_(policy),
      data_(base::open_folder(data_folder).value_or(base::FileDescriptor())) {
  // Only those who never chose anything get recordings without asking for them.
  const auto now = policy_.snapshot();
  // Revision 0 with the 7 days of the texts marks settings that were never changed. The insert
  // below ignores an existing row, so a later start doesn't undo what set_days stored.
  const bool is_new = now.enabled && now.retention_days == 7u && now.revision.value == 0;
  (void)store_.write([&](Sqlite& db) {
    db.run("INSERT OR IGNORE INTO history_audio_policy (slot, days) VALUES (1, ?)", is_new ? 7 : 0);
  });
}

void KeptRecordings::note_change() {
  changes_.change([](std::uint64_t& count) { return ++count != 0; });
}

std::expected<base::FileDescriptor, base::FileError> KeptRecordings::open_folder() const {
  return base::open_folder_at(data_.get(), kFolder);
}

// A missing folder and a missing file both give an empty descriptor.
base::FileDescriptor KeptRecordings::open_file(const Uuid& operation_id) const {
  const auto folder = open_folder();
  if (!folder) return {};
  return base::open_file_at(folder->get(), name_of(operation_id)).value_or(base::FileDescriptor());
}

// The days are copied into the pending row, so a longer time chosen later doesn't extend this one.
// With 0 days the SELECT yields nothing and no recording is planned. A second call for the same
// dictation changes nothing.
void KeptRecordings::schedule(Sqlite& db, const settings::HistoryPolicy& policy,
                              const Uuid& operation_id) {
  if (policy.without_saving) return;
  db.run(
      "INSERT OR IGNORE INTO history_audio_pending (operation_id, days) "
      "SELECT ?, days FROM history_audio_policy WHERE slot = 1 AND days > 0",
      operation_id);
}

// Without an id all rows match, through `?1 IS NULL`. The answer speaks of finished recordings
// only, not of pending ones. The files stay until a sweep.
bool KeptRecordings::forget(Sqlite& db, const std::optional<Uuid>& operation_id) {
  db.run("DELETE FROM history_audio_pending WHERE ?1 IS NULL OR operation_id = ?1", operation_id);
  return db.run("DELETE FROM history_audio WHERE ?1 IS NULL OR operation_id = ?1", operation_id) >
         0;
}

// Testing and setting the mark is one statement, so it answers true once for each pending row.
// Without such a row it answers false.
bool KeptRecordings::may_try_again(Sqlite& db, const Uuid& operation_id) {
  return db.run(
             "UPDATE history_audio_pending SET retried = 1 WHERE operation_id = ? AND retried = 0",
             operation_id) > 0;
}

// The recording of a dictation, if it is to be kept: whose it is, until when, and when it was
// spoken.
std::optional<KeptRecordings::Wanted> KeptRecordings::find_wanted(Sqlite& db,
                                                                  const Uuid& operation_id) {
  // The time runs from when the row was made, not from when archive gets to it: noted on 1 January
  // with 7 days, it ends on 8 January at the same hour. It is compared with removal_date and not
  // with the clock, so that a leap of the clock doesn't cost the recording.
  auto row = db.prepare(
                   "SELECT j.account_id, unixepoch(p.created_at) + p.days * 86400, p.created_at "
                   "FROM history_audio_pending p JOIN job_ledger j USING (operation_id) "
                   "WHERE operation_id = ?1 AND j.published = 1 AND j.capture_kind = 'dictation' "
                   "AND j.trial_context_id IS NULL "
                   "AND unixepoch(p.created_at) + p.days * 86400 > ?2 "
                   "AND operation_id NOT IN (SELECT operation_id FROM history_audio) "
                   // The user worked without saving, if only for a while.
                   "AND operation_id NOT IN (SELECT operation_id FROM history_capture_policy "
                   "                         WHERE learn = 0)")
                 .bind(operation_id, removal_date(db));
  if (!row.step()) return {};
  return Wanted{row.uuid(0), row.integer(1), row.text(2)};
}

// True means that nothing is left to do, which includes a recording that isn't wanted; false means
// that something failed. The sound is written without the lock, as that may take long, and so the
// conditions are tested a second time before the row is made.
bool KeptRecordings::archive(const Uuid& operation_id, const Read& read) {
  const auto wanted = store_.write([&](Sqlite& db) { return find_wanted(db, operation_id); });
  if (!wanted) return false;
  if (!*wanted || policy_.snapshot().without_saving) return true;

  const auto folder = base::make_folder_at(data_.get(), kFolder);
  if (!folder) return false;
  const std::string name = name_of(operation_id);
  unlinkat(folder->get(), name.c_str(), 0);  // it has no row
  auto file = base::NewFile::create(folder->get(), name);
  if (!file) return false;
  const auto size = KeptSound(store_, operation_id, (*wanted)->account)
                        .write(file->descriptor(), read, kMostBytes);
  if (!size) return false;

  {
    // sweep deletes files that have no row, so row and file must appear under the lock as one. The
    // block ends before sweep is called, which takes the same mutex.
    std::lock_guard lock(mutex_);
    const auto kept = store_.write([&](Sqlite& db) -> std::expected<bool, ResultError> {
      if (policy_.snapshot().without_saving) return false;
      const auto still = find_wanted(db, operation_id);
      if (!still) return false;  // the user has deleted it meanwhile
      db.run(
          "INSERT INTO history_audio (operation_id, frames, bytes, expires, created_at) "
          "VALUES (?, ?, ?, ?, ?)",
          operation_id, size->samples, size->bytes, still->expires, still->created_at);
      db.run("DELETE FROM history_audio_pending WHERE operation_id = ?", operation_id);
      // Comes after the statements, so that a failing one leaves no file behind. Should the
      // transaction fail after this, the file has no row and the next sweep removes it.
      if (!file->publish()) return std::unexpected(ResultStorage);
      return true;
    });
    if (!kept) return false;
    if (!*kept) return true;
  }
  (void)sweep();
  note_change();
  return true;
}

// Makes the row anew for a recording whose file is still there, with the size taken from the file
// itself. It needs an entry in the history, for the date, and a policy of more than 0 days.
bool KeptRecordings::take_back(const Uuid& operation_id) {
  const base::FileDescriptor file = open_file(operation_id);
  const SoundSize size = file ? size_of_sound(file.get()) : SoundSize();
  const auto done = store_.write([&](Sqlite& db) {
    db.run("DELETE FROM history_audio_pending WHERE operation_id = ?", operation_id);
    // No file, or one without samples: only the pending row goes, and that counts as success.
    if (size.samples == 0) return;
    db.run(
        "INSERT INTO history_audio (operation_id, frames, bytes, expires, created_at) "
        "SELECT operation_id, ?2, ?3, unixepoch(created_at) + days * 86400, created_at "
        "FROM history_entry, history_audio_policy WHERE operation_id = ?1 AND days > 0",
        operation_id, size.samples, size.bytes);
  });
  // Reading a single sample proves that the sound can still be opened. If it can't, or if no valid
  // row came about, the row is taken out again and the file is left to the next sweep.
  if (!done || size.samples == 0 || read(operation_id, 0, 1)) return done.has_value();
  // What opens it is lost.
  return store_.write([&](Sqlite& db) { forget(db, operation_id); }).has_value();
}

// Takes 0, 1, 7 or 30. While the user works without saving, only 0 is accepted, so recordings can
// still be switched off then.
std::expected<void, ResultError> KeptRecordings::set_days(std::uint32_t days) {
  const bool is_choice = days == 0 || days == 1 || days == 7 || days == 30;
  if (!is_choice || (days > 0 && policy_.snapshot().without_saving)) {
    return std::unexpected(IntegrationUnavailable);
  }
  const auto set = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    db.run("UPDATE history_audio_policy SET days = ? WHERE slot = 1", days);
    // Switching off stops what is pending. Finished recordings keep their date and run out by
    // themselves.
    if (days == 0) {
      db.run("DELETE FROM history_audio_pending");
      return {};
    }
    db.run("UPDATE history_audio_pending SET days = min(days, ?)", days);
    // A choice can shorten the time but not extend it: after a change from 30 to 7 days, a
    // recording of 1 January ends on the 8th instead of the 31st. Going from 7 to 30 leaves it as
    // it was.
    db.run("UPDATE history_audio SET expires = min(expires, unixepoch(created_at) + ? * 86400)",
           days);
    return {};
  });
  if (!set) return set;
  auto swept = sweep();
  note_change();
  return swept;
}

std::expected<void, ResultError> KeptRecordings::remove(const std::optional<Uuid>& operation_id) {
  const auto removed = with_room(*this, operation_id, [&] {
    return store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
      forget(db, operation_id);
      return {};
    });
  });
  if (!removed) return removed;
  // The rows are gone by now, so the sweep finds the files to be leftovers. If it fails, a later
  // one can finish the work.
  auto swept = sweep();
  note_change();
  return swept;
}

// Holds the lock from reading the rows until the files are gone, or a recording that archive
// publishes in between would be missing from `kept` and be deleted.
std::expected<void, ResultError> KeptRecordings::sweep() {
  std::lock_guard lock(mutex_);
  std::set<Uuid> kept;
  const auto limited = store_.write([&](Sqlite& db) -> std::expected<void, ResultError> {
    db.run("DELETE FROM history_audio WHERE expires <= ?", removal_date(db));
    // Sums the sizes from the newest back and drops each recording at which the sum exceeds the
    // limit. With a limit of 100 and sizes of 60, 30 and 20, the sums are 60, 90 and 110, so the
    // oldest goes. The id settles the order of equal dates.
    db.run(
        "DELETE FROM history_audio WHERE operation_id IN (SELECT operation_id FROM ("
        "  SELECT operation_id, sum(bytes) OVER (ORDER BY created_at DESC, operation_id DESC) "
        "    AS newer FROM history_audio) WHERE newer > ?)",
        kMostBytes);
    auto row = db.prepare("SELECT operation_id FROM history_audio");
    while (row.step()) kept.insert(row.uuid(0));
    return {};
  });
  // Going on here would be harmful: `kept` may be empty, and then remove_files would delete every
  // recording.
  if (!limited) return limited;
  return remove_files(kept);
}

// The caller holds the lock. A folder that doesn't exist is success, since there is nothing to
// remove. The first file that can't be deleted ends the run with an error.
std::expected<void, ResultError> KeptRecordings::remove_files(const std::set<Uuid>& kept) const {
  const auto folder = open_folder();
  if (!folder) {
    if (folder.error() == base::FileError::NotFound) return {};
    base::log_diagnostic(base::LogLevel::Warn,
                         "The folder of the recordings can't be used: " +
                             std::string(base::file_error_text(folder.error())));
    return std::unexpected(ResultStorage);
  }
  const auto names = base::names_in(folder->get());
  if (!names) return std::unexpected(ResultStorage);
  for (const std::string& name : *names) {
    const auto id = id_of(name);
    if (id && !kept.contains(*id) && unlinkat(folder->get(), name.c_str(), 0) != 0) {
      return std::unexpected(ResultStorage);
    }
  }
  return {};
}

// Deletes files but not their rows, and ignores failures. A row left over this way does no harm in
// status, which lists only recordings whose file is there.
void KeptRecordings::make_room(const std::optional<Uuid>& operation_id) {
  profile::drop_copy(store_.folder());
  std::lock_guard lock(mutex_);
  if (!operation_id) {
    (void)remove_files({});
  } else if (const auto folder = open_folder()) {
    unlinkat(folder->get(), name_of(*operation_id).c_str(), 0);
  }
}

// Hides by the clock as it is, while sweep removes by removal_date, so an expired row may exist
// and still not show. Count and bytes come from the rows alone; only the list for `ids` is
// compared with the files.
std::expected<RecordingsStatus, ResultError> KeptRecordings::status(std::span<const Uuid> ids) {
  auto status = store_.write([&](Sqlite& db) -> std::expected<RecordingsStatus, ResultError> {
    RecordingsStatus now;
    auto all = db.prepare(
        "SELECT days, (SELECT count(*) FROM history_audio WHERE expires > unixepoch()), "
        "(SELECT coalesce(sum(bytes), 0) FROM history_audio WHERE expires > unixepoch()) "
        "FROM history_audio_policy WHERE slot = 1");
    if (!all.step()) return std::unexpected(ResultStorage);
    now.days = std::uint32_t(all.integer(0));
    now.count = std::uint64_t(all.integer(1));
    now.bytes = std::uint64_t(all.integer(2));
    auto one = db.prepare(
        "SELECT frames FROM history_audio WHERE operation_id = ? AND expires > unixepoch()");
    for (const Uuid& id : ids) {
      // The statement is used again for each id and has to be reset before it can be bound anew.
      one.reset();
      if (one.bind(id).step()) now.recordings.push_back({id, std::uint64_t(one.integer(0))});
    }
    return now;
  });
  if (status) {
    const auto folder = open_folder();
    std::erase_if(status->recordings, [&](const KeptRecording& recording) {
      return !folder || !base::facts_at(folder->get(), name_of(recording.operation_id));
    });
  }
  return status;
}

std::expected<KeptRecordings::Read, ResultError> KeptRecordings::reader(const Uuid& operation_id) {
  const auto now = status({&operation_id, 1});
  if (!now) return std::unexpected(now.error());
  if (now->recordings.empty()) return std::unexpected(NotFound);
  const std::uint64_t end = now->recordings.front().samples;
  // The function keeps `this`, so it must not outlive the object. The length is fixed now, but
  // each call reads the row again: if the recording is deleted or expires meanwhile, the next
  // window fails with Io.
  return [this, operation_id, end](std::uint64_t start, std::uint64_t length)
             -> std::expected<recordings::RecordingWindow, recordings::RecordingError> {
    recordings::RecordingWindow window{.start = start, .committed = end, .readable_limit = end};
    if (start >= end) return window;
    const auto samples = read(operation_id, start, std::min(length, recordings::kLongestWindow));
    if (!samples) return std::unexpected(recordings::RecordingError::Io);
    // Dividing by 32,768 maps the range to -1 up to just below 1; 16,384 becomes 0.5.
    for (const std::int16_t sample : *samples) window.samples.push_back(float(sample) / 32768);
    if (window.end() == end) window.end_state = recordings::RecordingWindowEnd::Complete;
    window.tags.assign(window.samples.size(), recordings::SampleTag::Speech);
    return window;
  };
}

std::expected<std::vector<std::int16_t>, ResultError> KeptRecordings::read(const Uuid& operation_id,
                                                                           std::uint64_t start,
                                                                           std::uint64_t length) {
  struct Row {
    Uuid account;
    SoundSize size;
  };
  // Held until the samples are read, so that sweep can't delete the file between the look at its
  // row and the opening.
  std::lock_guard lock(mutex_);
  const auto row = store_.write([&](Sqlite& db) -> std::expected<Row, ResultError> {
    auto found = db.prepare(
                       "SELECT account_id, frames, bytes FROM history_audio JOIN job_ledger "
                       "USING (operation_id) WHERE operation_id = ? AND published = 1 "
                       "AND expires > unixepoch()")
                     .bind(operation_id);
    if (!found.step()) return std::unexpected(NotFound);
    return Row{found.uuid(0), {std::uint64_t(found.integer(1)), std::uint64_t(found.integer(2))}};
  });
  if (!row) return std::unexpected(row.error());
  const auto& [account, size] = *row;
  if (start >= size.samples) return std::unexpected(InvalidSpan);
  // Shortens the length before adding, so even the largest one can't overflow: with 40,000
  // samples, a start of 30,000 gives an end of 40,000 at most. The test above keeps the
  // subtraction from going below zero.
  const std::uint64_t end = start + std::min(length, size.samples - start);
  const base::FileDescriptor file = open_file(operation_id);
  auto samples = KeptSound(store_, operation_id, account).read(file.get(), size, start, end);
  if (!samples) return std::unexpected(ResultStorage);
  return std::move(*samples);
}

}  // namespace quillvox::history
