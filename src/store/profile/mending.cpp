/*
 * Finds out at start whether the profile database is usable and, if not, puts its copy or an empty
 * database in its place. The stored mark is compared first; when it gives no answer, the file is
 * opened, migrated and checked. Replacing is done by renaming, and the old file stays under
 * another name, from which identities can still be read. While the program runs, a copy is made
 * about once a day, and the mark is written after the database has been closed.
 */
#include "store/profile/mending.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "base/encoding.h"
#include "base/log.h"
#include "base/random.h"
#include "base/records.h"
#include "store/profile/access_store.h"
#include "store/profile/schema.h"

namespace quillvox::profile {
namespace {

namespace fs = std::filesystem;
using base::Sqlite;

constexpr char kCopy[] = "product-profile.copy";
constexpr char kDamaged[] = "product-profile.damaged";
constexpr char kWhole[] = "product-profile.whole";
constexpr char kNew[] = "product-profile.new";
// 24 hours.
constexpr std::int64_t kCopiedEvery = 86'400'000'000'000;  // nanoseconds

// A database that is Whole, Newer or Unknown is left alone. Odd and Foreign ones give way to a
// Whole copy and to no other.
enum class State : std::uint8_t {
  Missing,
  Whole,
  Odd,      // its tables aren't as this program makes them: damage, or an unknown version
  Foreign,  // sound, but sealed with another key or for another folder
  Damaged,
  Newer,    // another version of the program made it
  Unknown,  // it can't be read now
};

std::int64_t number(Sqlite& db, std::string_view sql) {
  auto row = db.prepare(sql);
  return row.step() ? row.integer(0) : 0;
}

// integrity_check answers a single row "ok" for a sound file, and the 1 stops it at the first
// error. It doesn't look at foreign keys; the second check gives a row for each broken one, so no
// row is good.
bool is_sound(Sqlite& db) {
  auto check = db.prepare("PRAGMA integrity_check(1)");
  return check.step() && check.text(0) == "ok" && !db.prepare("PRAGMA foreign_key_check").step();
}

using Texts = std::vector<std::pair<std::string, std::string>>;  // by their names

// Each text is the type, a space and the SQL, such as "trigger CREATE TRIGGER ...". Indexes that
// SQLite makes by itself have no SQL and are left out. The descending type puts views before
// triggers, so a view is there again before a trigger on it is made.
Texts texts_of(Sqlite& db, bool of_tables) {
  Texts texts;
  auto row = db.prepare(
      "SELECT name, type, sql FROM sqlite_schema WHERE sql IS NOT NULL "
      "AND (type IN ('table', 'index')) = ? ORDER BY type DESC, name");
  row.bind(of_tables);
  while (row.step()) texts.emplace_back(row.text(0), row.text(1) + ' ' + row.text(2));
  return texts;
}

// Damage of a trigger's text breaks no rule of the file, but may stop every dictation. The program
// knows how they all should be. Answers whether the tables are so, too.
bool restore_schema(Sqlite& db) {
  // Running the migrations on an empty database in memory yields the schema to compare with.
  auto fresh = Sqlite::open(":memory:", Sqlite::Mode::ReadWrite);
  migrate(fresh);
  const Texts there = texts_of(db, false), right = texts_of(fresh, false);
  if (there != right) {
    for (const auto& [name, text] : there) {
      // The first word of the text is the type. IF EXISTS is needed since dropping a view takes
      // its triggers along.
      db.execute("DROP " + text.substr(0, text.find(' ')) + " IF EXISTS \"" + name + '"');
    }
    for (const auto& [name, text] : right) db.execute(text.substr(text.find(' ') + 1));
  }
  // Tables and indexes are compared but not made anew, because the tables hold the data.
  return texts_of(db, true) == texts_of(fresh, true);
}

// Not of the file, but of the moment.
bool is_passing(const base::SqliteError& error) {
  constexpr int kReadOnly = 8, kFull = 13, kCannotOpen = 14;
  // The low byte of an extended code is its primary code: 1032 & 0xff is 8, a kind of read-only
  // error.
  const int code = error.code & 0xff;
  return error.is_busy() || code == kReadOnly || code == kFull || code == kCannotOpen;
}

// This may write to the file: migrations and restored triggers are committed if the file proves
// sound. It is used for the database and for its copy alike.
State state_of(const fs::path& folder, const char* name, const base::Sealer& user) {
  const auto facts = base::facts_of_path(folder / name);
  if (!facts) return facts.error() == base::FileError::NotFound ? State::Missing : State::Unknown;
  if (!facts->regular) return State::Unknown;
  // A start that was killed just after creating the file leaves it empty, and there is nothing in
  // it to lose.
  if (facts->size == 0) return State::Missing;
  bool is_odd = false;
  try {
    auto db = Sqlite::open(folder / name, Sqlite::Mode::ReadWrite);
    if (number(db, "PRAGMA application_id") != kApplicationId) return State::Damaged;
    // Asked before migrate, which is meant for files of this version or older.
    if (number(db, "PRAGMA user_version") > kSchemaVersion) return State::Newer;
    base::Transaction transaction(db);
    migrate(db);
    is_odd = !restore_schema(db);
    if (!is_sound(db)) return State::Damaged;
    transaction.commit();
  } catch (const base::SqliteError& error) {
    return is_passing(error) ? State::Unknown : State::Damaged;
  }
  const auto store = AccessStore::open(folder, user, base::Clock::system(), name);
  if (!store) return State::Damaged;
  const auto session = (*store)->current_session();
  // Any refusal but Storage, such as one because nobody is signed in, still means that the record
  // could be read.
  const bool record_opens = session || session.error() != Refused::Storage;
  const bool scope_opens = (*store)->unseal_scope().has_value();
  // The record and the scope are sealed separately. If just one opens, the key is right and the
  // other is damaged; if neither does, the key or the folder is another.
  if (record_opens != scope_opens) return State::Damaged;
  if (!scope_opens) return State::Foreign;
  return is_odd ? State::Odd : State::Whole;
}

// How the program has left the file.
struct Mark {
  std::uint64_t inode = 0, size = 0;
  std::int64_t modified = 0, changed = 0;
  std::string writes;  // how often SQLite has changed it, from its header
  std::string digest;

  // Compares facts of the file alone, which spares most starts from reading it whole.
  bool looks_like(const base::FileFacts& facts) const {
    return inode == facts.identity.inode && size == facts.size && modified == facts.modified &&
           changed == facts.changed;
  }
};
RECORD(Mark, FIELD(inode), FIELD(size), FIELD(modified), FIELD(changed), FIELD(writes),
       FIELD(digest))

// Only while nobody has the database open.
std::optional<Mark> look_at(const fs::path& file) {
  const auto facts = base::facts_of_path(file);
  const auto open = base::open_file_at(AT_FDCWD, file);
  if (!facts || !open) return {};
  Mark mark{facts->identity.inode, facts->size, facts->modified, facts->changed, {}, {}};
  base::Sha256 digest;
  std::vector<std::uint8_t> block(1 << 20);
  for (ssize_t size; (size = read(open->get(), block.data(), block.size())) > 0;) {
    const base::ByteView part(block.data(), std::size_t(size));
    // Bytes 24 to 27 of an SQLite file are its change counter, so at least 28 bytes must have
    // come.
    if (mark.writes.empty() && size >= 28) mark.writes = base::to_hex(part.subspan(24, 4));
    digest.update(part);
  }
  mark.digest = base::to_hex(digest.finish());
  return mark;
}

// Nothing: that can't be told without looking into it.
std::optional<bool> is_as_left(const fs::path& folder) {
  // The mark is missing after a run that was killed, since it is deleted while the database is
  // open.
  const auto stored = base::read_file(folder / kWhole, 1000);
  if (!stored) return {};
  const auto mark = records::from_json<Mark>(base::as_text(*stored));
  const auto facts = base::facts_of_path(folder / ProfileDb::kFileName);
  if (!mark || !facts) return {};
  // What SQLite will take back, since the program was killed while it wrote.
  const auto journal =
      base::facts_of_path(folder / (ProfileDb::kFileName + std::string("-journal")));
  if (journal && journal->size > 0) return {};
  if (mark->looks_like(*facts)) return true;
  const auto now = look_at(folder / ProfileDb::kFileName);
  if (!now) return {};
  // Other facts but the same bytes, as when the folder was restored from a backup and the file has
  // a new inode.
  if (now->digest == mark->digest) return true;
  // Somebody has written to it with SQLite.
  if (now->writes != mark->writes) return {};
  // The bytes differ while the counter doesn't, so it wasn't SQLite that changed them, as with a
  // flipped bit on the disk.
  return false;
}

// With what SQLite keeps beside it.
bool rename(const fs::path& folder, const std::string& from, const std::string& to) {
  // SQLite finds a journal by the name of its database, so the two must move together.
  const std::string journal = "-journal";
  if (::rename((folder / from).c_str(), (folder / to).c_str()) != 0) return false;
  // If `from` has no journal, an old one under the new name would otherwise be played back into
  // the wrong database.
  unlink((folder / (to + journal)).c_str());
  ::rename((folder / (from + journal)).c_str(), (folder / (to + journal)).c_str());
  return true;
}

// From a file that may be damaged just there.
std::optional<base::Uuid> salvage(const fs::path& file, std::string_view sql) {
  try {
    auto db = Sqlite::open(file, Sqlite::Mode::ReadWrite);
    auto row = db.prepare(sql);
    if (row.step()) return base::Uuid::parse(row.text(0));
  } catch (const base::SqliteError&) {
  }
  return {};
}

// The texts of a profile lie in a folder of its name.
std::optional<base::Uuid> profile_with_texts(const fs::path& folder) {
  // Of several folders the one changed last wins; names that aren't UUIDs are passed over. Without
  // a "results" folder the loop doesn't start, and the answer is empty.
  std::optional<base::Uuid> last;
  fs::file_time_type time;
  std::error_code error;
  for (fs::directory_iterator it(folder / "results", error), end; !error && it != end;
       it.increment(error)) {
    const auto id = base::Uuid::parse(it->path().filename().native());
    const auto changed = it->last_write_time(error);
    if (!id || (last && changed < time)) continue;
    last = id;
    time = changed;
  }
  return last;
}

// An empty database with the identities by which the user's data were sealed.
void begin_anew(const fs::path& folder, const std::optional<base::Uuid>& profile) {
  const auto install = salvage(folder / kDamaged, "SELECT install_id FROM auth_install");
  // May be left from a start that was killed.
  unlink((folder / kNew).c_str());
  {
    // The constructor makes the tables and a new profile id. The block closes the database before
    // it is renamed below.
    ProfileDb fresh(folder, kNew);
    Sqlite& db = fresh.connection();
    base::Transaction transaction(db);
    if (profile) {
      // The trigger forbids changing the id, so it is dropped for the update and made again from
      // its own SQL, all within one transaction.
      auto guard = db.prepare("SELECT sql FROM sqlite_schema WHERE name = ?")
                       .bind("product_profile_no_update");
      guard.step();
      const std::string sql = guard.text(0);
      // SQLite refuses to drop anything while a statement is still reading.
      guard.reset();
      db.execute("DROP TRIGGER product_profile_no_update");
      db.run("UPDATE product_profile_identity SET profile_id = ?", profile->text());
      db.execute(sql);
    }
    if (install)
      db.run("INSERT INTO auth_install (slot, install_id) VALUES (1, ?)", install->text());
    transaction.commit();
  }
  rename(folder, kNew, ProfileDb::kFileName);
}

// An Odd or Foreign copy serves when the database is Missing or Damaged; for the other states mend
// has already returned.
bool can_replace(State copy) {
  return copy == State::Whole || copy == State::Odd || copy == State::Foreign;
}

void replace(const fs::path& folder, State now, State copy) {
  const std::string file = ProfileDb::kFileName;
  // Gives an earlier damaged file its final name, or the rename below would overwrite it.
  if (is_mended(folder)) settle(folder);
  // Only names change until the end, which takes no room on the disk. A start that was killed in
  // between goes on here, as the file is missing then.
  if (now == State::Missing) {
    // An empty file stands for the missing one, so that is_mended holds; settle deletes it for its
    // size of 0.
    mknod((folder / kDamaged).c_str(), S_IFREG | 0600, 0);
  } else if (!rename(folder, file, kDamaged)) {
    return;
  }
  if (can_replace(copy)) {
    rename(folder, kCopy, file);
    return;
  }
  // The id in the old database is preferred, then the one that the texts' folder bears.
  auto profile = salvage(folder / kDamaged, "SELECT profile_id FROM product_profile_identity");
  if (!profile) profile = profile_with_texts(folder);
  begin_anew(folder, profile);
}

}  // namespace

void mend(const fs::path& folder, const base::Sealer& user) {
  const auto is_whole = is_as_left(folder);
  if (is_whole == true) return;
  try {
    // False from is_as_left is proof enough; such a file might still pass the checks of state_of.
    const State now =
        is_whole == false ? State::Damaged : state_of(folder, ProfileDb::kFileName, user);
    if (now == State::Whole || now == State::Newer || now == State::Unknown) return;
    const State copy = state_of(folder, kCopy, user);
    // It may be readable at the next start, and beginning anew now would pass it over.
    if (copy == State::Unknown) return;
    // A first start: no database, no copy and no texts, so there is nothing to mend.
    if (now == State::Missing && copy == State::Missing && !profile_with_texts(folder)) return;
    if ((now == State::Foreign || now == State::Odd) && copy != State::Whole) return;
    base::log_diagnostic(base::LogLevel::Warn,
                         std::string("The profile is damaged; ") +
                             (can_replace(copy) ? "its copy takes its place" : "it begins anew"));
    replace(folder, now, copy);
  } catch (const std::exception& error) {
    base::log_diagnostic(base::LogLevel::Error,
                         std::string("The profile can't be mended: ") + error.what());
  }
}

bool is_mended(const fs::path& folder) {
  return base::facts_of_path(folder / kDamaged).has_value();
}

void settle(const fs::path& folder) {
  const auto facts = base::facts_of_path(folder / kDamaged);
  if (facts && facts->size == 0) {
    unlink((folder / kDamaged).c_str());
  } else if (facts) {
    // Eight random bytes give 16 hex digits, so that damaged files from several times can lie side
    // by side.
    rename(folder, kDamaged, kDamaged + ("-" + base::to_hex(base::random_bytes<8>())));
  }
}

void keep_copy(AccessStore& store, const base::OperationBudget& budget) {
  const fs::path& folder = store.folder();
  const auto old = base::facts_of_path(folder / kCopy);
  const std::int64_t now = base::Clock::system().utc().time_since_epoch().count();
  // The absolute difference matters when the clock was wrong: a copy dated a year ahead is
  // replaced now and not in a year.
  if (old && std::abs(now - old->modified) < kCopiedEvery) return;
  const auto size = base::facts_of_path(folder / ProfileDb::kFileName);
  const auto room = base::free_space(folder);
  if (!size || !room || *room < 2 * size->size) return;

  auto place = base::open_folder(folder);
  // The copy grows under a temporary name, and the last good one stays until the rename at the
  // end.
  auto file = place ? base::NewFile::create(place->get(), kCopy) : std::unexpected(place.error());
  if (!file) return;
  const fs::path path = folder / file->temporary_name();
  try {
    auto db = Sqlite::open(path, Sqlite::Mode::ReadWrite);
    // A failed copy is discarded whole, so it needs neither journal nor syncing. secure_delete
    // overwrites what is deleted, or the searchable texts would remain in free pages.
    db.execute("PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA secure_delete = 1");
    if (!store.copy_to(db, budget)) return;
    db.run("DELETE FROM history_search");  // texts; they are made anew
    // Checked before the rename, so that a damaged copy can't push out the last sound one.
    if (!is_sound(db)) {
      base::log_diagnostic(base::LogLevel::Error,
                           "The profile is damaged; the next start mends it");
      store.note_damage();
      return;
    }
  } catch (const base::SqliteError& error) {
    base::log_diagnostic(base::LogLevel::Warn,
                         std::string("The profile wasn't copied: ") + error.what());
    return;
  }
  // Without the flush, a power loss could leave the new name on a file whose contents never
  // reached the disk.
  if (base::flush(file->descriptor())) ::rename(path.c_str(), (folder / kCopy).c_str());
}

void drop_copy(const fs::path& folder) {
  unlink((folder / kCopy).c_str());
}

// If the file can't be read no mark is written, and the next start examines the database.
void mark_whole(const fs::path& folder) {
  const auto mark = look_at(folder / ProfileDb::kFileName);
  if (mark) (void)base::replace_file(folder / kWhole, base::as_bytes(records::to_json(*mark)));
}

void forget_whole(const fs::path& folder) {
  unlink((folder / kWhole).c_str());
}

}  // namespace quillvox::profile
