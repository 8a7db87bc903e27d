/*
 * Wraps SQLite connections, statements, backups and transactions in objects that release them and
 * turn failures into SqliteError. Sqlite::prepare lends out a compiled statement, new or idle; the
 * caller binds, steps and reads columns, and the destructor puts it back for the next caller with
 * the same text. Statements share the connection with their Sqlite, so it closes only after the
 * last of them. Columns are read after step() has returned true and before the next step or reset.
 */
#include "base/sqlite.h"

#include <sqlite3.h>
#include <sys/stat.h>

#include <algorithm>
#include <unordered_map>

namespace quillvox::base {
namespace {

// Must run before another call on the same connection, which could replace the stored error.
[[noreturn]] void fail(sqlite3* database) {
  throw SqliteError(sqlite3_extended_errcode(database), sqlite3_errmsg(database));
}

void check(sqlite3_stmt* statement, int result) {
  if (result != SQLITE_OK) fail(sqlite3_db_handle(statement));
}

// The type is checked first, so NULL, text and numbers throw and aren't converted. Nullable
// columns need the optional readers.
template <std::size_t Size>
std::array<std::uint8_t, Size> fixed_blob(sqlite3_stmt* statement, int column) {
  std::array<std::uint8_t, Size> blob;
  if (sqlite3_column_type(statement, column) != SQLITE_BLOB ||
      sqlite3_column_bytes(statement, column) != int(Size)) {
    throw SqliteError(SQLITE_MISMATCH, "a stored value has the wrong type or size");
  }
  std::copy_n(static_cast<const std::uint8_t*>(sqlite3_column_blob(statement, column)), Size,
              blob.begin());
  return blob;
}

}  // namespace

// The highest byte comes first, so SQLite's bytewise order of blobs is the order of the numbers:
// 258 ends in 01 02. It also holds values above 2^63 - 1, which an SQLite integer can't.
std::array<std::uint8_t, 8> counter_blob(std::uint64_t value) {
  std::array<std::uint8_t, 8> blob;
  for (int i = 8; i-- > 0; value >>= 8) blob[std::size_t(i)] = std::uint8_t(value);
  return blob;
}

// Compiled statements take several times as long to make as to run. Those that nobody uses now wait
// under their own text. Dies with its last user.
struct SqliteConnection {
  static constexpr std::size_t kMostIdle = 256;

  sqlite3* handle;
  // The keys point into the text that SQLite keeps with each statement, so an entry must go before
  // its statement is finalized. Several may have the same text if they were in use at once.
  std::unordered_multimap<std::string_view, sqlite3_stmt*> idle;

  ~SqliteConnection() {
    // These go first, because sqlite3_close refuses to close while statements remain.
    for (auto [text, statement] : idle) sqlite3_finalize(statement);
    sqlite3_close(handle);
  }
};

Statement::~Statement() {
  if (!handle_) return;
  const std::string_view text = sqlite3_sql(handle_);
  // Some pragmas act when they are compiled.
  if (text.starts_with("PRAGMA") || connection_->idle.size() >= SqliteConnection::kMostIdle) {
    sqlite3_finalize(handle_);
    return;
  }
  // Ends the run, which may still hold a read lock, and drops the bound values before the
  // statement waits.
  reset();
  connection_->idle.emplace(text, handle_);
}

bool Statement::step() {
  int result = sqlite3_step(handle_);
  if (result == SQLITE_ROW) return true;
  if (result == SQLITE_DONE) return false;
  fail(sqlite3_db_handle(handle_));
}

void Statement::reset() {
  sqlite3_reset(handle_);
  sqlite3_clear_bindings(handle_);
}

// Rows are passed over. The count is that of the latest INSERT, UPDATE or DELETE on the
// connection, so after other statements it is an older figure.
std::int64_t Statement::run() {
  while (step()) {
  }
  return sqlite3_changes64(sqlite3_db_handle(handle_));
}

void Statement::bind_null(int place) {
  check(handle_, sqlite3_bind_null(handle_, place));
}
void Statement::bind_integer(int place, std::int64_t value) {
  check(handle_, sqlite3_bind_int64(handle_, place, value));
}
void Statement::bind_text(int place, std::string_view value) {
  // SQLite takes a null pointer for NULL; an empty text is not that.
  const char* data = value.data() ? value.data() : "";
  check(handle_,
        sqlite3_bind_text64(handle_, place, data, value.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}
void Statement::bind_bytes(int place, ByteView value) {
  // An empty view may have a null pointer, which SQLite would bind as NULL and not as an empty
  // blob.
  if (value.empty()) {
    check(handle_, sqlite3_bind_zeroblob(handle_, place, 0));
  } else {
    check(handle_,
          sqlite3_bind_blob64(handle_, place, value.data(), value.size(), SQLITE_TRANSIENT));
  }
}

bool Statement::is_null(int column) const {
  return sqlite3_column_type(handle_, column) == SQLITE_NULL;
}
std::int64_t Statement::integer(int column) const {
  return sqlite3_column_int64(handle_, column);
}

std::string Statement::text(int column) const {
  // The text is fetched before its length, since fetching can convert the value and change the
  // number of bytes.
  auto* data = reinterpret_cast<const char*>(sqlite3_column_text(handle_, column));
  if (!data) return {};
  return {data, static_cast<std::size_t>(sqlite3_column_bytes(handle_, column))};
}

Bytes Statement::bytes(int column) const {
  auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(handle_, column));
  if (!data) return {};
  return {data, data + sqlite3_column_bytes(handle_, column)};
}

std::optional<std::string> Statement::optional_text(int column) const {
  if (is_null(column)) return {};
  return text(column);
}
// bytes() gives an empty result for NULL and for an empty blob alike; here the two stay apart.
std::optional<Bytes> Statement::optional_bytes(int column) const {
  if (is_null(column)) return {};
  return bytes(column);
}

Uuid Statement::uuid(int column) const {
  return {fixed_blob<16>(handle_, column)};
}
std::optional<Uuid> Statement::optional_uuid(int column) const {
  if (is_null(column)) return {};
  return uuid(column);
}
std::uint64_t Statement::counter(int column) const {
  std::uint64_t value = 0;
  for (std::uint8_t byte : fixed_blob<8>(handle_, column)) value = value << 8 | byte;
  return value;
}
Sha256Digest Statement::digest(int column) const {
  return fixed_blob<32>(handle_, column);
}

Sqlite Sqlite::open(const std::filesystem::path& path, Mode mode,
                    std::chrono::milliseconds busy_wait) {
  if (mode == Mode::Create) {
    // SQLite would create the file for everybody to read. This makes it without opening it: another
    // thread may have it open by the time a descriptor would be closed.
    ::mknod(path.c_str(), S_IFREG | 0600, 0);
  }
  // No mode passes the flag for creating, so a missing file is an error unless Create has just
  // made it. NOMUTEX means that two threads must not use one connection at the same time.
  int flags = mode == Mode::ReadOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE;
  flags |= SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE | SQLITE_OPEN_NOFOLLOW;
  sqlite3* handle = nullptr;
  int result = sqlite3_open_v2(path.c_str(), &handle, flags, nullptr);
  // SQLite mostly gives a handle even when opening fails. Owning it before the check closes it
  // when the error is thrown.
  Sqlite database(handle);
  if (result != SQLITE_OK) {
    throw SqliteError(result, handle ? sqlite3_errmsg(handle) : sqlite3_errstr(result));
  }
  database.set_busy_wait(busy_wait);
  return database;
}

Sqlite::Sqlite(sqlite3* handle) : connection_(new SqliteConnection{handle, {}}) {}

sqlite3* Sqlite::handle() const {
  return connection_->handle;
}

void Sqlite::set_busy_wait(std::chrono::milliseconds wait) {
  sqlite3_busy_timeout(handle(), static_cast<int>(wait.count()));
}

void Sqlite::execute(const std::string& script) {
  if (sqlite3_exec(handle(), script.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) {
    fail(handle());
  }
}

Statement Sqlite::prepare(std::string_view sql) {
  // The entry leaves the map while the statement is in use, so a second prepare of the same text
  // compiles another one.
  if (auto known = connection_->idle.find(sql); known != connection_->idle.end()) {
    Statement statement(connection_, known->second);
    connection_->idle.erase(known);
    return statement;
  }
  sqlite3_stmt* statement = nullptr;
  if (sqlite3_prepare_v3(handle(), sql.data(), static_cast<int>(sql.size()),
                         SQLITE_PREPARE_PERSISTENT, &statement, nullptr) != SQLITE_OK) {
    fail(handle());
  }
  // Text with nothing but spaces or comments compiles without an error but gives no statement.
  if (!statement) throw SqliteError(SQLITE_MISUSE, "an empty SQL statement");
  return Statement(connection_, statement);
}

bool Sqlite::in_transaction() const {
  return sqlite3_get_autocommit(handle()) == 0;
}

SqliteCopy::SqliteCopy(Sqlite& from, Sqlite& to)
    : handle_(sqlite3_backup_init(to.handle(), "main", from.handle(), "main")) {
  // SQLite keeps the error of a failed start with the target, not the source.
  if (!handle_) fail(to.handle());
}

SqliteCopy::~SqliteCopy() {
  sqlite3_backup_finish(handle_);
}

// True means that pages are left, so call it until it returns false. A busy or locked database
// throws as well.
bool SqliteCopy::step(int pages) {
  const int result = sqlite3_backup_step(handle_, pages);
  if (result == SQLITE_DONE) return false;
  if (result != SQLITE_OK) throw SqliteError(result, sqlite3_errstr(result));
  return true;
}

Transaction::Transaction(Sqlite& database) : database_(database) {
  // Takes the write lock at once, so waiting for another writer happens here and not at the first
  // change.
  database_.run("BEGIN IMMEDIATE");
}

Transaction::~Transaction() {
  // Some failures end the transaction by themselves.
  if (open_ && database_.in_transaction()) {
    // Called directly, with the result ignored, because run() could throw out of a destructor.
    sqlite3_exec(database_.handle(), "ROLLBACK", nullptr, nullptr, nullptr);
  }
}

void Transaction::commit() {
  database_.run("COMMIT");
  // Reached only if COMMIT succeeded; when it throws, the destructor still rolls back.
  open_ = false;
}

}  // namespace quillvox::base
