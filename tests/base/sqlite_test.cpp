/*
 * Checks the SQLite wrapper against real databases, in memory except where the permissions of the
 * file matter. Values are bound with run or bind, rows are fetched with step, and columns are read
 * by index from the current row, so step must have returned true first. The tests cover values
 * that keep their type and bytes, statements of the same text used at the same time and again
 * later, and transactions that are undone when an exception leaves their scope.
 */
#include "base/sqlite.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <filesystem>

#include "support/temporary_folder.h"

namespace quillvox::base {
namespace {

TEST(Sqlite, KeepsValuesAsTheyWere) {
  Sqlite database = Sqlite::open(":memory:", Sqlite::Mode::ReadWrite);
  database.execute("CREATE TABLE t(a, b, c, d, e, f)");
  // The zero byte shows that lengths are passed on instead of stopping at the first zero. The last
  // three values must stay distinct: an empty optional is NULL, an empty view is empty text and
  // empty Bytes is an empty blob.
  database.run("INSERT INTO t VALUES(?,?,?,?,?,?)", std::string_view("a\0b", 3), Bytes{0, 255}, -5,
               std::optional<std::string>(), std::string_view(), Bytes());
  auto row = database.prepare("SELECT *, typeof(e), typeof(f) FROM t");
  ASSERT_TRUE(row.step());
  EXPECT_EQ(row.text(0), std::string("a\0b", 3));
  EXPECT_EQ(row.bytes(1), (Bytes{0, 255}));
  EXPECT_EQ(row.integer(2), -5);
  EXPECT_FALSE(row.optional_text(3));
  // typeof tells an empty text or blob from NULL, which reading the column as text might not.
  EXPECT_EQ(row.text(6) + row.text(7), "textblob");
  EXPECT_FALSE(row.step());
}

TEST(Sqlite, ReadsBlobsOfOneSizeOnly) {
  Sqlite database = Sqlite::open(":memory:", Sqlite::Mode::ReadWrite);
  const Uuid id = Uuid::random();
  // SQLite compares blobs byte by byte, so the blob of the larger counter must also be the greater
  // one for ?3 > ?4 to give 1.
  auto row = database.prepare("SELECT ?1, ?2, ?3, ?3 > ?4, 'text'")
                 .bind(id, std::optional<Uuid>(), counter_blob(UINT64_MAX), counter_blob(256));
  ASSERT_TRUE(row.step());
  EXPECT_EQ(row.uuid(0), id);
  EXPECT_EQ(row.optional_uuid(1), std::nullopt);
  EXPECT_EQ(row.counter(2), UINT64_MAX);
  EXPECT_EQ(row.integer(3), 1);
  // A UUID's blob is not a counter, and a text is not a UUID. Both throw instead of yielding a
  // value made from the wrong bytes.
  EXPECT_THROW(row.counter(0), SqliteError);
  EXPECT_THROW(row.uuid(4), SqliteError);
}

TEST(Sqlite, StatementsComeBackWithoutWhatTheyHeld) {
  Sqlite database = Sqlite::open(":memory:", Sqlite::Mode::ReadWrite);
  database.execute("CREATE TABLE t(a); INSERT INTO t VALUES (1), (2)");
  constexpr std::string_view kText = "SELECT a, ?1 FROM t ORDER BY a";
  {
    auto outer = database.prepare(kText).bind("a secret");
    ASSERT_TRUE(outer.step());
    auto inner = database.prepare(kText);  // while the other one is in the middle
    // Both statements have the same text but must keep separate positions: inner goes to its
    // second row, and outer can still go to its own second row.
    ASSERT_TRUE(inner.step() && inner.step() && outer.step());
    EXPECT_EQ(outer.text(1), "a secret");
    // Nothing was bound to inner, so ?1 is NULL there and the text bound to outer does not show
    // through.
    EXPECT_TRUE(inner.is_null(1));
  }
  // Each pass leaves its statement after the first of two rows. The next one must start at row 1
  // again, with nothing bound.
  for (int i = 0; i < 2; ++i) {
    auto again = database.prepare(kText);
    ASSERT_TRUE(again.step());
    EXPECT_EQ(again.integer(0), 1);
    EXPECT_TRUE(again.is_null(1));
  }
  database.execute("ALTER TABLE t RENAME a TO b");  // no statement is in its way
  // Column a no longer exists, so the text that worked before must now fail, even if a statement
  // for it had been kept.
  EXPECT_THROW(database.prepare(kText).step(), SqliteError);
}

TEST(Sqlite, TransactionRollsBackUnlessCommitted) {
  test::TemporaryFolder folder;
  Sqlite database = Sqlite::open(folder / "a.sqlite3", Sqlite::Mode::Create);
  struct stat status;
  ASSERT_EQ(stat((folder / "a.sqlite3").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  // The mask removes the bits for the file type and leaves the permissions: read and write for the
  // owner alone.
  database.execute("CREATE TABLE t(a UNIQUE)");
  try {
    Transaction transaction(database);
    database.run("INSERT INTO t VALUES(1)");
    // Breaks the UNIQUE constraint and throws, so the transaction is destroyed without a commit
    // and the first insert has to go with it.
    database.run("INSERT INTO t VALUES(1)");
    FAIL();
  } catch (const SqliteError& error) {
    EXPECT_EQ(error.code, SQLITE_CONSTRAINT_UNIQUE);
  }
  {
    Transaction transaction(database);
    EXPECT_EQ(database.run("INSERT INTO t VALUES(2),(3)"), 2);
    transaction.commit();
  }
  auto count = database.prepare("SELECT count(*) FROM t");
  ASSERT_TRUE(count.step());
  // Only 2 and 3 are left. Had the row from the failed transaction stayed, the count would be 3.
  EXPECT_EQ(count.integer(0), 2);
}

}  // namespace
}  // namespace quillvox::base
