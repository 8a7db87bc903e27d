/*
 * Keeps the entries in one table and, in a second one, a row for each text that is still being
 * made. add() writes the sound, stores both rows and then publishes the sound; keep() stores the
 * progress, and finish() or give_up() takes the job's row away. Each operation on the database is
 * a transaction on its own connection in in_database(), so the methods share only the path, the
 * folder's descriptor and the callback. An object comes from open(), which makes the tables and
 * clears up first. add(), remove() and toggle_saved() call `changed_` when their transaction is
 * over.
 */
#include "dictation/file_jobs/file_texts.h"

#include <fcntl.h>
#include <locale.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>

#include "base/log.h"

namespace quillvox::file_jobs {
namespace {

// The SELECT gives no row for an entry that is gone, so no job without an entry begins. IGNORE
// leaves a job that is there as it is, with its position and text.
constexpr char kBegin[] =
    "INSERT OR IGNORE INTO file_job SELECT id, 0, '' FROM transcription_history WHERE id = ?";

// A database that has these tables keeps them as they are: a column added here doesn't reach it.
// AUTOINCREMENT never gives the id of a removed entry to a new one, so an old id can't hit the
// wrong entry. No foreign key ties the two tables, which is why the code deletes from both.
constexpr char kTables[] = R"(
CREATE TABLE IF NOT EXISTS transcription_history (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  file_name TEXT NOT NULL,
  timestamp INTEGER NOT NULL,
  saved INTEGER NOT NULL DEFAULT 0,
  title TEXT NOT NULL,
  transcription_text TEXT NOT NULL,
  post_processed_text TEXT,
  post_process_prompt TEXT,
  post_process_requested INTEGER NOT NULL DEFAULT 0,
  source_name TEXT,
  language TEXT,
  language_source TEXT
);
CREATE TABLE IF NOT EXISTS file_job (
  entry_id INTEGER PRIMARY KEY,
  position INTEGER NOT NULL,
  text TEXT NOT NULL
);
)";

// read_entry() takes the columns by their number: a change of the order here needs the same change
// there.
const std::string kSelect =
    "SELECT id, file_name, timestamp, saved, title, transcription_text, post_processed_text, "
    "post_process_prompt, post_process_requested, source_name, language, language_source "
    "FROM transcription_history ";

FileEntry read_entry(const base::Statement& row) {
  return {
      .id = row.integer(0),
      .file_name = row.text(1),
      .timestamp = row.integer(2),
      .saved = row.integer(3) != 0,
      .title = row.text(4),
      .transcription_text = row.text(5),
      .post_processed_text = row.optional_text(6),
      .post_process_prompt = row.optional_text(7),
      .post_process_requested = row.integer(8) != 0,
      .source_name = row.optional_text(9),
      .language = row.optional_text(10),
      .language_source = records::from_name<LanguageSource>(row.optional_text(11).value_or(""))};
}

// "March  5, 2025 -  3:07PM", in English whatever the desktop speaks.
std::string title_of(std::time_t time) {
  // Made once and never freed, as every later title uses it.
  static const locale_t english = newlocale(LC_ALL_MASK, "C", nullptr);
  std::tm local;
  char text[64];
  if (!localtime_r(&time, &local)) return "Recording " + std::to_string(time);
  // strftime_l() answers the length without the final zero, which is what the string's constructor
  // needs.
  return {text, strftime_l(text, sizeof text, "%B %e, %Y - %l:%M%p", &local, english)};
}

std::string says(const char* what, base::FileError error) {
  return std::string(what) + ": " + std::string(base::file_error_text(error));
}

}  // namespace

FileTexts::FileTexts(std::filesystem::path data, base::FileDescriptor folder, Changed changed)
    : data_(std::move(data)), folder_(std::move(folder)), changed_(std::move(changed)) {}

// The folder comes first, since the search for entries without a sound looks into it. A failure at
// any step leaves no object, only the error.
FileTexts::Result<std::unique_ptr<FileTexts>> FileTexts::open(const std::filesystem::path& data,
                                                              Changed changed) {
  const auto path = base::make_private_folders(data / "recordings");
  auto folder = path ? base::open_folder(*path) : std::unexpected(path.error());
  if (!folder) return std::unexpected(says("recordings", folder.error()));
  base::sweep_temporary_files(folder->get());
  std::unique_ptr<FileTexts> texts(new FileTexts(data, std::move(*folder), std::move(changed)));
  const auto made = texts->in_database(
      [&](base::Sqlite& db) {
        db.execute(kTables);
        // The program ended before their sound was whole.
        std::vector<std::int64_t> without_sound;
        // Only entries of files whose text is still empty count. One that has a text stays even if
        // its sound is gone, and so do entries without a source name.
        auto rows = db.prepare(
            "SELECT id, file_name FROM transcription_history "
            "WHERE source_name IS NOT NULL AND transcription_text = ''");
        while (rows.step()) {
          if (!base::facts_at(texts->folder_.get(), rows.text(1))) {
            without_sound.push_back(rows.integer(0));
          }
        }
        // Deleted after the loop, because SQLite doesn't define what a SELECT sees of rows that
        // its own connection deletes while it steps.
        for (const auto id : without_sound) {
          db.run("DELETE FROM transcription_history WHERE id = ?", id);
        }
        // After the deletion above, so that the jobs of those entries go too.
        db.run("DELETE FROM file_job WHERE entry_id NOT IN (SELECT id FROM transcription_history)");
      },
      base::Sqlite::Mode::Create);
  if (!made) return std::unexpected(made.error());
  return texts;
}

// A connection for each operation: nothing holds the file, and nobody waits for a lock of ours.
template <class Work>
auto FileTexts::in_database(Work work, base::Sqlite::Mode mode) const
    -> Result<std::invoke_result_t<Work, base::Sqlite&>> {
  // An SqliteError from any step, the opening included, becomes the result's error, and commit()
  // is then skipped. Other exceptions pass through.
  try {
    auto db = base::Sqlite::open(data_ / "history.db", mode);
    // Lets SQLite overwrite deleted texts with zeros. The setting belongs to the connection, so
    // each new one needs it.
    db.execute("PRAGMA secure_delete = 1");
    base::Transaction transaction(db);
    if constexpr (std::is_void_v<std::invoke_result_t<Work, base::Sqlite&>>) {
      work(db);
      transaction.commit();
      return {};
    } else {
      auto result = work(db);
      transaction.commit();
      return result;
    }
  } catch (const base::SqliteError& error) {
    return std::unexpected(error.what());
  }
}

// The sound is written before the database is opened, so a long copy holds no transaction, and a
// copy that fails leaves no row.
FileTexts::Result<FileEntry> FileTexts::add(const std::string& source_name,
                                            const std::function<Result<>(int file)>& write) {
  FileEntry entry{.file_name = base::Uuid::random().text() + ".wav",
                  .timestamp = std::time(nullptr),
                  .source_name = source_name};
  entry.title = title_of(entry.timestamp);
  auto sound = base::NewFile::create(folder_.get(), entry.file_name);
  if (!sound) return std::unexpected(says("Failed to write the sound", sound.error()));
  if (auto written = write(sound->descriptor()); !written) return std::unexpected(written.error());

  // In this order a crash leaves a row without a sound, which the next start removes.
  const auto id = in_database([&](base::Sqlite& db) {
    db.run(
        "INSERT INTO transcription_history (file_name, timestamp, saved, title, "
        "transcription_text, post_process_requested, source_name) VALUES (?, ?, 0, ?, '', 0, ?)",
        entry.file_name, entry.timestamp, entry.title, source_name);
    // SQLite keeps this number for each connection, so it has to be asked here and not in a later
    // in_database().
    auto row = db.prepare("SELECT last_insert_rowid()");
    row.step();
    const auto added = row.integer(0);
    // In the same transaction as the entry: a new entry is never stored without its job, and
    // unfinished() finds it after a crash.
    db.run(kBegin, added);
    return added;
  });
  if (!id) return std::unexpected(id.error());
  entry.id = *id;
  // Without its sound the entry is of no use, so its rows go again. remove() accepts that there is
  // no sound to delete.
  if (auto published = sound->publish(); !published) {
    (void)remove(entry.id);
    return std::unexpected(says("Failed to write the sound", published.error()));
  }
  changed_(EntryAdded{entry});
  return entry;
}

// An entry that doesn't exist is an empty optional, not an error; errors come from the database.
FileTexts::Result<std::optional<FileEntry>> FileTexts::find(std::int64_t id) const {
  return in_database([&](base::Sqlite& db) -> std::optional<FileEntry> {
    auto row = db.prepare(kSelect + "WHERE id = ?").bind(id);
    if (!row.step()) return {};
    return read_entry(row);
  });
}

FileTexts::Result<std::vector<FileEntry>> FileTexts::list(
    std::optional<std::int64_t> before, std::optional<std::uint64_t> limit) const {
  return in_database([&](base::Sqlite& db) {
    std::vector<FileEntry> entries;
    // An empty `before` is bound as NULL and switches the condition off, and SQLite takes the
    // limit -1 as none. With the ids 1 to 5, `before` 4 and a limit of 2 give 3 and 2; the next
    // page then asks with `before` 2.
    auto rows = db.prepare(kSelect + "WHERE ?1 IS NULL OR id < ?1 ORDER BY id DESC LIMIT ?2")
                    .bind(before, limit ? std::int64_t(*limit) : -1);
    while (rows.step()) entries.push_back(read_entry(rows));
    return entries;
  });
}

// The sound goes first: if that fails, the rows are still there and the user can try again. An id
// without an entry isn't an error; the deletions then find nothing, or a job that was left over.
FileTexts::Result<> FileTexts::remove(std::int64_t id) {
  const auto entry = find(id);
  // The name comes from the database and goes to unlinkat(), so one that could lead out of the
  // folder is refused before anything is deleted.
  if (!entry || (*entry && !recording_path((*entry)->file_name))) {
    return std::unexpected("invalid_legacy_target");
  }
  if (*entry) {
    // A sound that is already gone counts as removed, else an entry whose database step failed
    // last time could never be removed.
    if (unlinkat(folder_.get(), (*entry)->file_name.c_str(), 0) != 0 && errno != ENOENT) {
      const auto error = base::file_error_from(errno);
      base::log_diagnostic(base::LogLevel::Error, says("Failed to delete audio file", error));
      return std::unexpected(says("The file's sound can't be removed", error));
    }
  }
  auto removed = in_database([&](base::Sqlite& db) {
    db.run("DELETE FROM transcription_history WHERE id = ?", id);
    db.run("DELETE FROM file_job WHERE entry_id = ?", id);
  });
  if (removed) changed_(EntryDeleted{id});
  return removed;
}

FileTexts::Result<> FileTexts::toggle_saved(std::int64_t id) {
  const auto count = in_database([&](base::Sqlite& db) {
    return db.run("UPDATE transcription_history SET saved = NOT saved WHERE id = ?", id);
  });
  if (!count) return std::unexpected(count.error());
  // The UPDATE hit no row, so there is no such entry and nothing to tell.
  if (*count == 0) return std::unexpected("Query returned no rows");
  changed_(EntryToggled{id});
  return {};
}

// No days and 0 days both mean that nothing expires. With 30 days, entries dated more than
// 2,592,000 seconds ago go. Those that add() made have a source name and are left out.
FileTexts::Result<> FileTexts::remove_expired(std::optional<std::uint32_t> days) {
  if (days.value_or(0) == 0) return {};
  const auto expired = in_database([&](base::Sqlite& db) {
    std::vector<std::pair<std::int64_t, std::string>> found;
    auto rows = db.prepare(
                      "SELECT id, file_name FROM transcription_history WHERE saved = 0 AND "
                      "source_name IS NULL AND timestamp < ? ORDER BY id")
                    .bind(std::time(nullptr) - std::int64_t(*days) * 86'400);
    while (rows.step()) found.emplace_back(rows.integer(0), rows.text(1));
    return found;
  });
  if (!expired) return std::unexpected(expired.error());
  for (const auto& [id, file_name] : *expired) {
    // A bad name ends the whole run with an error; what was removed before it stays removed.
    if (auto path = recording_path(file_name); !path) return std::unexpected(path.error());
    const auto removed = in_database([&](base::Sqlite& db) {
      // Asked again, because the list came from an earlier transaction and the user may have saved
      // the entry since. Then no row is deleted, and the sound stays too.
      return db.run("DELETE FROM transcription_history WHERE id = ? AND saved = 0", id);
    });
    if (!removed) return std::unexpected(removed.error());
    if (*removed > 0) unlinkat(folder_.get(), file_name.c_str(), 0);
  }
  return {};
}

// The name must be a single part of a path, without separators or a colon. Whether the file exists
// isn't asked.
FileTexts::Result<std::filesystem::path> FileTexts::recording_path(
    const std::string& file_name) const {
  if (file_name.empty() || file_name == "." || file_name == ".." ||
      file_name.find_first_of("/:\\") != file_name.npos) {
    return std::unexpected("invalid legacy recording name");
  }
  return data_ / "recordings" / file_name;
}

// Ids grow with each entry, so the oldest job comes first.
FileTexts::Result<std::vector<std::int64_t>> FileTexts::unfinished() const {
  return in_database([&](base::Sqlite& db) {
    std::vector<std::int64_t> ids;
    auto rows = db.prepare("SELECT entry_id FROM file_job ORDER BY entry_id");
    while (rows.step()) ids.push_back(rows.integer(0));
    return ids;
  });
}

FileTexts::Result<Progress> FileTexts::progress(std::int64_t id) const {
  return in_database([&](base::Sqlite& db) -> Progress {
    auto row = db.prepare("SELECT position, text FROM file_job WHERE entry_id = ?").bind(id);
    // No job gives position 0 and an empty text, the same as a job that has just begun.
    if (!row.step()) return {};
    return {std::uint64_t(row.integer(0)), row.text(1)};
  });
}

FileTexts::Result<> FileTexts::begin(std::int64_t id) {
  return in_database([&](base::Sqlite& db) { db.run(kBegin, id); });
}

// Position and text change in one statement, so they always belong together. An UPDATE, unlike an
// INSERT, can't bring back a job that was removed or given up meanwhile.
FileTexts::Result<> FileTexts::keep(std::int64_t id, const Progress& progress) {
  return in_database([&](base::Sqlite& db) {
    db.run("UPDATE file_job SET position = ?, text = ? WHERE entry_id = ?", progress.position,
           progress.text, id);
  });
}

// The text and the end of the job are one transaction: after a crash there is either the finished
// text or the job with its last progress. Until then a retried entry shows its old text.
FileTexts::Result<> FileTexts::finish(std::int64_t id, const std::string& text,
                                      const std::optional<std::string>& language,
                                      LanguageSource source) {
  return in_database([&](base::Sqlite& db) {
    // Without a language its source is stored as NULL too, whatever `source` says.
    db.run(
        "UPDATE transcription_history SET transcription_text = ?, language = ?, "
        "language_source = ? WHERE id = ?",
        text, language, language ? std::optional(records::name_of(source)) : std::nullopt, id);
    db.run("DELETE FROM file_job WHERE entry_id = ?", id);
  });
}

FileTexts::Result<> FileTexts::give_up(std::int64_t id) {
  return in_database(
      [&](base::Sqlite& db) { db.run("DELETE FROM file_job WHERE entry_id = ?", id); });
}

}  // namespace quillvox::file_jobs
