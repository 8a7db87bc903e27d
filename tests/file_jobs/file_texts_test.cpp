/*
 * Checks the store of texts and its folder of recordings: what expires, how pages are cut, which
 * names are accepted and how titles are written. Most rows go into the database by SQL beside the
 * open store, which lets a test choose ids, ages and odd values. They are then read back or
 * removed through the store.
 */
#include "dictation/file_jobs/file_texts.h"

#include <gmock/gmock.h>

#include <ctime>
#include <fstream>

#include "support/temporary_folder.h"

namespace quillvox::file_jobs {
namespace {

using testing::ElementsAre;

struct FileTextsTest : testing::Test {
  // As an earlier version left it.
  void insert(std::int64_t id, const std::string& file, std::int64_t age, bool saved = false,
              std::optional<std::string> source = {}) {
    auto db = base::Sqlite::open(data / "history.db", base::Sqlite::Mode::ReadWrite);
    // The age is in seconds before now. Odd ids get "detected" and even ones "Detected", a
    // spelling the store doesn't know and reads as no value.
    db.run(
        "INSERT INTO transcription_history (id, file_name, timestamp, saved, title, "
        "transcription_text, source_name, language_source) VALUES (?, ?, ?, ?, '', 'x', ?, ?)",
        id, file, std::time(nullptr) - age, saved, source, id % 2 ? "detected" : "Detected");
    std::ofstream(data / "recordings" / file) << "sound";
  }
  std::vector<std::int64_t> ids(std::optional<std::int64_t> before = {},
                                std::optional<std::uint64_t> limit = {}) {
    std::vector<std::int64_t> found;
    const auto entries = texts->list(before, limit).value();
    for (const auto& entry : entries) found.push_back(entry.id);
    return found;
  }

  const test::TemporaryFolder data;
  std::unique_ptr<FileTexts> texts = FileTexts::open(data.path(), [](const auto&) {}).value();
};

TEST_F(FileTextsTest, OldDictationsGoWhenTheirTimeIsOver) {
  constexpr std::int64_t kDay = 86'400;
  // A minute on either side of three days leaves room for a slow run.
  insert(1, "old.wav", 3 * kDay + 60);
  insert(2, "young.wav", 3 * kDay - 60);
  insert(3, "saved.wav", 9 * kDay, true);
  insert(4, "file.wav", 9 * kDay, false, "talk.mp3");
  // No limit and a limit of 0 both keep everything. With 3 days, saved entries and those made from
  // a file stay however old they are.
  ASSERT_TRUE(texts->remove_expired({}));
  ASSERT_TRUE(texts->remove_expired(0));
  EXPECT_THAT(ids(), ElementsAre(4, 3, 2, 1));
  ASSERT_TRUE(texts->remove_expired(3));
  EXPECT_THAT(ids(), ElementsAre(4, 3, 2));
  EXPECT_FALSE(std::filesystem::exists(data / "recordings/old.wav"));
}

TEST_F(FileTextsTest, PagesFollowEachOther) {
  for (int id = 1; id <= 5; ++id) insert(id, std::to_string(id), 0);
  EXPECT_THAT(ids({}, 2), ElementsAre(5, 4));
  EXPECT_THAT(ids(4, 2), ElementsAre(3, 2));
  EXPECT_THAT(ids({}, 0), ElementsAre());
  EXPECT_EQ(texts->find(1).value()->language_source, LanguageSource::Detected);
  EXPECT_EQ(texts->find(2).value()->language_source, std::nullopt);
}

TEST_F(FileTextsTest, NoNameLeadsOutOfTheFolder) {
  EXPECT_EQ(texts->recording_path("talk.wav"), data / "recordings/talk.wav");
  for (const char* name : {"", ".", "..", "../x", "a/b", "a\\b", "c:x"}) {
    EXPECT_EQ(texts->recording_path(name).error(), "invalid legacy recording name") << name;
  }
  insert(1, "bad", 0);
  // A name that comes from the database is checked too, so remove() refuses it.
  base::Sqlite::open(data / "history.db", base::Sqlite::Mode::ReadWrite)
      .run("UPDATE transcription_history SET file_name = '../settings_store.json'");
  EXPECT_EQ(texts->remove(1).error(), "invalid_legacy_target");
}

TEST_F(FileTextsTest, TitlesSayTheLocalTime) {
  // In TZ the sign is turned round: "UTC-3" lies three hours ahead of UTC, hence the 3 * 3600
  // added below.
  setenv("TZ", "UTC-3", 1);
  tzset();
  const auto entry = texts->add("talk.mp3", [](int) { return FileTexts::Result<>(); }).value();
  const std::time_t time = entry.timestamp + 3 * 3600;
  char minute[8];
  std::strftime(minute, sizeof minute, "%I:%M", std::gmtime(&time));
  EXPECT_THAT(entry.title,
              testing::MatchesRegex("[A-Z][a-z]+ [ 1-3][0-9], 20[0-9][0-9] - .*[AP]M"));
  // The title has no leading zero: for "03:07" it must contain "3:07".
  EXPECT_THAT(entry.title, testing::HasSubstr(minute[0] == '0' ? minute + 1 : minute));
}

}  // namespace
}  // namespace quillvox::file_jobs
