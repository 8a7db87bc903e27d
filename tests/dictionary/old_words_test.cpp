/*
 * Moves the custom words of the old settings file into the dictionary, once per profile. If the
 * settings can't be read, a copy of them is kept under a name of its own, and the words wait there
 * until the copy is mended. The tests play one start after another by writing the files, calling
 * take_over and reading the rules back from the store.
 */
#include "text/dictionary/old_words.h"

#include <fstream>

#include "profile/profile_fixture.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;

class OldWords : public testing::Test {
 protected:
  void write(const std::string& name, const std::string& text) const {
    std::ofstream(folder / name, std::ios::binary) << text;
  }
  std::string read(const std::string& name) const {
    std::ifstream file(folder / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Whether none of them wait.
  bool take_over() { return take_over_old_words(*store, folder.path()).empty(); }
  // Joins the words in sorted order, each with a semicolon behind it, so that an empty string
  // means that there are none.
  std::string words() {
    return *store->write([](Sqlite& db) {
      std::string all;
      auto row = db.prepare("SELECT source FROM dictionary_rule ORDER BY source");
      while (row.step()) all += row.text(0) + ";";
      return all;
    });
  }

  profile::TemporaryFolder folder;
  std::unique_ptr<profile::AccessStore> store = profile::open_store(folder.path());
  const std::string settings = "settings_store.json";
  const std::string copy = "settings_store.dictionary-recovery.json";
  // Breaks off in the middle of a word, so it isn't valid JSON.
  const std::string damaged = R"({"settings":{"custom_words":["Quill)";
};

TEST_F(OldWords, AreTakenOverOnce) {
  // "é" in one character and in two; a word with a zero character can't be stored.
  write(settings,
        R"({"settings":{"custom_words":["Quillvox"," ","caf\u00e9","cafe\u0301","a\u0000b"]}})");
  EXPECT_TRUE(take_over());
  // Of the five, the blank one is dropped, both spellings of "café" become one, and the one with
  // the zero character is left out.
  EXPECT_EQ(words(), "Quillvox;café;");
  (void)store->write([](Sqlite& db) { db.run("DELETE FROM dictionary_rule"); });
  EXPECT_TRUE(take_over());
  EXPECT_EQ(words(), "") << "the user has deleted them";
}

TEST_F(OldWords, AreNoneInANewProfile) {
  EXPECT_TRUE(take_over());
  EXPECT_FALSE(std::filesystem::exists(folder / copy));
}

TEST_F(OldWords, WaitInACopyUntilSomebodyMendsThem) {
  // The last two are valid JSON, but without a list of words where one belongs. They are kept just
  // like the damaged one.
  for (const std::string& text :
       {damaged, std::string("[]"), std::string(R"({"settings":{"custom_words":"Quillvox"}})")}) {
    write(settings, text);
    EXPECT_FALSE(take_over());
    EXPECT_EQ(read(copy), text);
    std::filesystem::remove(folder / copy);  // so that the next one counts
  }
  write(settings, damaged);
  EXPECT_FALSE(take_over());
  write(settings, "{}");  // it has been repaired, without the words
  // The copy decides now, not the settings, so the words still wait.
  EXPECT_FALSE(take_over());
  // Readable, but without any words, which doesn't count as mended.
  write(copy, "{}");
  EXPECT_FALSE(take_over());
  EXPECT_EQ(words(), "");

  std::filesystem::remove(folder / copy);  // as editors do
  write(copy, R"({"settings":{"custom_words":["Quillvox"]}})");
  EXPECT_TRUE(take_over());
  EXPECT_EQ(words(), "Quillvox;");
}

TEST_F(OldWords, NoCopyIsWrittenOver) {
  write(settings, damaged);
  write(copy, damaged);  // the program was killed before it noted its copy
  // The copy that is there already has the same contents as the settings.
  EXPECT_FALSE(take_over());
  const auto files = [&] {
    return std::distance(std::filesystem::directory_iterator(folder.path()), {});
  };
  const auto before = files();
  (void)store->write([](Sqlite& db) { db.run("DELETE FROM dictionary_recovery_source"); });
  // A copy with other contents that the store knows nothing of. It must not be lost, so the folder
  // ends up with one file more, while the usual name holds the damaged settings again.
  write(copy, "of another profile");
  EXPECT_FALSE(take_over());
  EXPECT_EQ(read(copy), damaged);
  EXPECT_EQ(files(), before + 1);
}

}  // namespace
}  // namespace quillvox::dictionary
