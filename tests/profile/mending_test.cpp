/*
 * Tests what the next start makes of a damaged profile database. mend() runs before the store is
 * opened and may put the kept copy, or a fresh database with the old identity, in place of the
 * file. The fixture adds "old", keeps a copy and then adds "new", so the words tell which database
 * is in use: both for the original, "old" alone for the copy, none for a fresh one.
 */
#include "store/profile/mending.h"

#include <fstream>
#include <set>

#include "profile_fixture.h"
#include "store/profile/guest_session.h"
#include "store/profile/schema.h"

namespace quillvox::profile {
namespace {

namespace fs = std::filesystem;

class MendingTest : public testing::Test {
 protected:
  static void add_word(AccessStore& store, const std::string& word) {
    EXPECT_TRUE(store.write([&](base::Sqlite& db) {
      db.run(
          "INSERT INTO dictionary_rule (id, kind, source, source_nfc, enabled, revision) "
          "VALUES (?, 'hint', ?, ?, 1, ?)",
          base::Uuid::random(), word, word, base::counter_blob(1));
    }));
  }
  // The store is local and closes at the end, so that the tests can change its files directly.
  MendingTest() {
    auto store = open_store(folder.path());
    EXPECT_TRUE(store->unseal_scope());
    EXPECT_TRUE(ensure_local_guest_session(*store));
    identity = store->profile_id();
    install = store->install_id();
    add_word(*store, "old");
    keep_copy(*store, {});
    add_word(*store, "new");
  }
  // Somebody writes into the file.
  void overwrite(const std::string& name, std::size_t place, const std::string& bytes) {
    // Opening for both reading and writing keeps the rest of the file; without std::ios::in it
    // would be emptied.
    std::fstream(folder / name, std::ios::in | std::ios::out | std::ios::binary)
        .seekp(std::streamoff(place))
        .write(bytes.data(), std::streamsize(bytes.size()));
  }
  // What the next start finds.
  std::string words(const base::Sealer& key = user_key()) {
    // Mends first and opens afterwards, as a start does. Failures come back as text in place of
    // the words, "foreign" if the key does not fit. Each word is followed by a space.
    mend(folder.path(), key);
    auto store = AccessStore::open(folder.path(), key);
    if (!store) return store.error();
    if (!(*store)->unseal_scope()) return "foreign";
    EXPECT_EQ((*store)->profile_id(), identity);
    EXPECT_EQ((*store)->install_id(), install);
    return *(*store)->write([](base::Sqlite& db) {
      std::string all;
      auto row = db.prepare("SELECT source FROM dictionary_rule ORDER BY source");
      while (row.step()) all += row.text(0) + ' ';
      return all;
    });
  }

  TemporaryFolder folder;
  base::Uuid identity, install;
  const std::string file = ProfileDb::kFileName, copy = "product-profile.copy";
};

TEST_F(MendingTest, ASoundDatabaseStays) {
  EXPECT_EQ(words(), "new old ");
  // The loss of this file alone is no damage. Falling back to the copy here would lose "new".
  fs::remove(folder / "product-profile.whole");  // the program was killed
  EXPECT_EQ(words(), "new old ");
  // Another program has written to it, as SQLite does.
  base::Sqlite::open(folder / file, base::Sqlite::Mode::ReadWrite)
      .run("UPDATE dictionary_rule SET source = 'newer' WHERE source = 'new'");
  EXPECT_EQ(words(), "newer old ");
  EXPECT_FALSE(is_mended(folder.path()));
}

TEST_F(MendingTest, TheCopyTakesADamagedOnesPlace) {
  // Changes one byte near the end and keeps the size, so the size cannot give the damage away.
  overwrite(file, fs::file_size(folder / file) - 3, "?");
  EXPECT_EQ(words(), "old ");
  EXPECT_TRUE(is_mended(folder.path()));
  // Clears only the note that something was mended; the words stay as they are.
  settle(folder.path());
  EXPECT_FALSE(is_mended(folder.path()));
  EXPECT_EQ(words(), "old ");

  // Killed between the two renamings.
  keep_copy(*open_store(folder.path()), {});
  // The database has been moved aside and the copy has not yet taken its place. The next start has
  // to finish the exchange.
  fs::rename(folder / file, folder / "product-profile.damaged");
  EXPECT_EQ(words(), "old ");
}

TEST_F(MendingTest, WithoutACopyTheIdentityStays) {
  fs::remove(folder / copy);
  fs::remove(folder / "product-profile.whole");
  const auto content = base::read_file(folder / file, 1 << 24).value();
  // SQLite stores the columns of a row side by side, so kind, source and source_nfc of the word
  // "new" read as one text.
  const auto word = base::as_text(content).find("hintnewnew");
  // Rounds down to the start of a block of 4096 bytes, 20'500 to 20'480 for example, and
  // overwrites all of it. The words are lost, but words() still expects the same profile and
  // install ids.
  overwrite(file, word / 4096 * 4096, std::string(4096, 'x'));
  EXPECT_EQ(words(), "");
  EXPECT_TRUE(is_mended(folder.path()));
}

TEST_F(MendingTest, WhatBelongsToAnotherKeyOrVersionStays) {
  EXPECT_EQ(words(user_key(2)), "foreign");
  fs::remove(folder / "product-profile.whole");
  EXPECT_EQ(words(user_key(2)), "foreign");
  // With the right key both words are still there, so neither start with the wrong key replaced
  // anything.
  EXPECT_EQ(words(), "new old ");
  // A schema one version ahead is refused when opened, but it is not damage, and the copy must not
  // take its place.
  base::Sqlite::open(folder / file, base::Sqlite::Mode::ReadWrite)
      .execute("PRAGMA user_version = " + std::to_string(kSchemaVersion + 1));
  EXPECT_TRUE(words().starts_with("unsupported"));
  EXPECT_FALSE(is_mended(folder.path()));
}

TEST_F(MendingTest, ANewUserHasNothingToMend) {
  TemporaryFolder empty;
  mend(empty.path(), user_key());
  // With no database there is nothing to restore, and mend() must not leave files of its own
  // behind.
  EXPECT_TRUE(fs::is_empty(empty.path()));
}

}  // namespace
}  // namespace quillvox::profile
