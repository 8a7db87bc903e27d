// SQLite in the form that the program uses it: a connection with one owner, statements with typed
// values, and transactions that roll back unless they are committed.
//
// Failures are thrown as SqliteError and stop at the edge of the operation that runs the
// transaction, which rolls back and answers its own error value. Never open or close a live
// database file by other means than these: on Linux that drops the process's locks on it.
#pragma once

#include <array>
#include <chrono>
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "base/bytes.h"
#include "base/digest.h"
#include "base/uuid.h"

struct sqlite3;
struct sqlite3_backup;
struct sqlite3_stmt;

namespace quillvox::base {

struct SqliteError : std::runtime_error {
  SqliteError(int extended_code, const std::string& message)
      : std::runtime_error(message), code(extended_code) {}
  int code;  // SQLite's extended result code
  bool is_busy() const { return (code & 0xff) == 5 || (code & 0xff) == 6; }
  // The file is damaged, or no database at all.
  bool is_damage() const { return (code & 0xff) == 11 || (code & 0xff) == 26; }
};

// Unsigned counters (generations, revisions, lengths) are stored as eight big-endian bytes: every
// value fits, and SQLite's order of blobs is their order.
std::array<std::uint8_t, 8> counter_blob(std::uint64_t value);

class Sqlite;
struct SqliteConnection;

// One prepared statement. Bind in order, then step:
//
//   auto rows = db.prepare("SELECT name, size FROM file WHERE folder = ?").bind(id);
//   while (rows.step()) use(rows.text(0), rows.integer(1));
class Statement {
 public:
  Statement(Statement&& other) noexcept
      : connection_(std::move(other.connection_)), handle_(std::exchange(other.handle_, nullptr)) {}
  Statement& operator=(Statement&& other) noexcept {
    std::swap(connection_, other.connection_);
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Statement();  // goes back to the connection, which keeps it for the next use

  // Texts, byte views, identifiers, integers, nullptr, and optionals of them. Values are copied.
  template <class... Values>
  Statement&& bind(const Values&... values) && {
    int place = 0;
    (bind_one(++place, values), ...);
    return std::move(*this);
  }
  template <class... Values>
  Statement& bind(const Values&... values) & {
    int place = 0;
    (bind_one(++place, values), ...);
    return *this;
  }

  bool step();   // true: there is a row
  void reset();  // ready to be bound and run again
  // Runs it to its end and answers how many rows it changed.
  std::int64_t run();

  bool is_null(int column) const;
  std::int64_t integer(int column) const;
  std::string text(int column) const;
  Bytes bytes(int column) const;
  std::optional<std::string> optional_text(int column) const;
  std::optional<Bytes> optional_bytes(int column) const;
  // Blobs of one size. Any other value is thrown as a SqliteError.
  Uuid uuid(int column) const;
  std::optional<Uuid> optional_uuid(int column) const;
  std::uint64_t counter(int column) const;  // see counter_blob
  Sha256Digest digest(int column) const;

 private:
  friend class Sqlite;
  Statement(std::shared_ptr<SqliteConnection> connection, sqlite3_stmt* handle)
      : connection_(std::move(connection)), handle_(handle) {}
  void bind_null(int place);
  void bind_integer(int place, std::int64_t value);
  void bind_text(int place, std::string_view value);
  void bind_bytes(int place, ByteView value);

  template <class T>
  void bind_one(int place, const T& value) {
    if constexpr (std::same_as<T, std::nullptr_t> || std::same_as<T, std::nullopt_t>) {
      bind_null(place);
    } else if constexpr (std::integral<T>) {
      bind_integer(place, static_cast<std::int64_t>(value));
    } else if constexpr (std::convertible_to<const T&, std::string_view>) {
      bind_text(place, value);
    } else if constexpr (std::convertible_to<const T&, ByteView>) {
      bind_bytes(place, value);
    } else if constexpr (std::same_as<T, Uuid>) {
      bind_bytes(place, value.bytes);
    } else {
      if (value) {
        bind_one(place, *value);
      } else {
        bind_null(place);
      }
    }
  }

  std::shared_ptr<SqliteConnection> connection_;
  sqlite3_stmt* handle_;
};

// A connection. Used by one thread at a time; its owner holds the lock.
class Sqlite {
 public:
  enum class Mode { ReadOnly, ReadWrite, Create };
  // The path must hold no symbolic link below the data root (resolve the root once with realpath).
  // A created file is for the user alone.
  static Sqlite open(const std::filesystem::path& path, Mode mode,
                     std::chrono::milliseconds busy_wait = std::chrono::seconds(5));
  Sqlite(Sqlite&&) = default;
  Sqlite& operator=(Sqlite&&) = default;

  // How long statements wait for other connections.
  void set_busy_wait(std::chrono::milliseconds wait);

  void execute(const std::string& script);  // any number of statements without values
  // Compiles each text only once.
  Statement prepare(std::string_view sql);
  template <class... Values>
  std::int64_t run(std::string_view sql,
                   const Values&... values) {  // answers how many rows it changed
    return prepare(sql).bind(values...).run();
  }

  bool in_transaction() const;
  sqlite3* handle() const;

 private:
  explicit Sqlite(sqlite3* handle);
  std::shared_ptr<SqliteConnection> connection_;
};

// Copies a whole database into an empty one, piece by piece. What the first one's own connection
// writes meanwhile comes along.
class SqliteCopy {
 public:
  // Both must outlive it, and are used by one thread at a time.
  SqliteCopy(Sqlite& from, Sqlite& to);
  SqliteCopy(const SqliteCopy&) = delete;
  SqliteCopy& operator=(const SqliteCopy&) = delete;
  ~SqliteCopy();
  bool step(int pages);  // false: all of it is there. Not inside a transaction

 private:
  sqlite3_backup* handle_;
};

// BEGIN IMMEDIATE: waits for other writers first, so that nothing that it reads can change before
// its own writes.
class Transaction {
 public:
  explicit Transaction(Sqlite& database);
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;
  ~Transaction();  // rolls back unless committed
  void commit();

 private:
  Sqlite& database_;
  bool open_ = true;
};

}  // namespace quillvox::base
