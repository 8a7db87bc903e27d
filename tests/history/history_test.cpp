#include "history/history.h"

#include "results/results_fixture.h"

namespace quillvox::history {
namespace {

using base::Uuid;
using results::operation_of;
using results::Publication;
using results::RecordedDelivery;

class HistoryTest : public testing::Test {
 protected:
  HistoryTest() { EXPECT_TRUE(settings.open()); }

  Publication recognise(const std::string& text) {
    Publication publication = program.recognise(text);
    publication.archive = [this](base::Sqlite& db, const Publication& it) {
      return history.keep(db, it);
    };
    (void)program.store->write([&](base::Sqlite& db) {
      settings::record_capture_policy(db, policy.snapshot(), operation_of(publication.original));
    });
    return publication;
  }
  Publication dictate(const std::string& text) {
    Publication publication = recognise(text);
    EXPECT_TRUE(program.publish(publication));
    return publication;
  }
  void age(const Publication& publication, int seconds) {
    (void)program.store->write([&](base::Sqlite& db) {
      db.run(
          "UPDATE history_entry SET created_at = strftime('%Y-%m-%dT%H:%M:%S', created_at, ?) "
          "|| '.000000000Z' WHERE operation_id = ?",
          std::to_string(-seconds) + " seconds", operation_of(publication.original));
    });
  }
  // The beginnings of the texts, newest first.
  std::string list(const PageFilter& filter = {}) {
    std::string texts;
    const auto page = history.page(filter).value();
    for (const Entry& entry : page) {
      texts += program.results.view(entry.place.operation_id).value().preview + " ";
    }
    return texts;
  }
  bool exists(const Publication& publication) const {
    return std::filesystem::exists(program.file(publication.original));
  }

  profile::TemporaryFolder folder;
  results::Program program{folder.path()};
  settings::SettingsStore settings{folder.path(), {.installed = true}};
  settings::HistoryPolicyOwner policy{settings, *program.store};
  History history{*program.store, program.results, policy};
};

TEST_F(HistoryTest, KeepsResultsAcrossSessionsInTheOrderTheyWereSpoken) {
  const auto first = dictate("first");
  const auto second = dictate("second");
  age(first, 60);
  age(second, 60);  // perhaps in the very same second: then the identifier decides
  dictate("third");
  ASSERT_TRUE(program.results.finish());
  const auto page = history.page({.limit = 2}).value();
  ASSERT_EQ(page.size(), 2u);
  EXPECT_EQ(list({.limit = 1}), "third ");
  const std::string rest = list({.after = page[0].place});
  EXPECT_TRUE(rest == "first second " || rest == "second first ") << rest;
  EXPECT_EQ(history.page({.after = page[1].place}).value().size(), 1u);
  const auto between = base::Clock::system().utc() - std::chrono::seconds(30);
  EXPECT_EQ(list({.from = between}), "third ");
  EXPECT_EQ(list({.until = between}), list({.after = page[0].place}));
  EXPECT_EQ(history.page({.until = between, .after = page[1].place}).value().size(), 1u);
  EXPECT_EQ(list({.until = between - std::chrono::minutes(5)}), "");
}

TEST_F(HistoryTest, NothingIsKeptWhileSavingIsOff) {
  auto spoken_before = recognise("begun before");
  ASSERT_TRUE(policy.update({.enabled = false}));
  ASSERT_TRUE(program.publish(spoken_before));
  auto spoken_after = recognise("begun meanwhile");
  ASSERT_TRUE(policy.update({.enabled = true}));
  ASSERT_TRUE(program.publish(spoken_after));
  EXPECT_EQ(list(), "");
  EXPECT_EQ(program.results.last_result_view().value()->preview, "begun meanwhile");
  program.results.retire_texts();
  EXPECT_FALSE(exists(spoken_before));
}

TEST_F(HistoryTest, ExpiredTextsAreGoneEverywhere) {
  const auto unlimited = dictate("unlimited");
  const auto strict = recognise("strict");
  ASSERT_TRUE(policy.update({.retention_days = 1u}));
  ASSERT_TRUE(program.publish(strict));
  const auto young = dictate("young");
  ASSERT_TRUE(policy.update({.retention_days = std::optional<std::uint32_t>()}));
  dictate("last");
  EXPECT_EQ(program.number("SELECT count(*) FROM history_text_retention WHERE days = 1"), 3)
      << "a looser policy loosens nothing that exists";

  age(strict, 86'400);
  age(young, 86'000);
  EXPECT_EQ(list(), "last unlimited young ") << "not listed even before it is purged";
  const auto revision = history.revision().value();
  EXPECT_TRUE(history.purge_expired().value());
  EXPECT_FALSE(history.purge_expired().value());
  EXPECT_EQ(history.revision().value(), revision + 1);
  EXPECT_FALSE(exists(strict));
  EXPECT_TRUE(exists(young));
  EXPECT_EQ(program.results.view(operation_of(strict.original)).error(), ResultError::NotFound);
}

TEST_F(HistoryTest, RemovingAnEntryTakesTheTextBackEverywhere) {
  auto recovered = recognise("also waits for recovery");
  recovered.receipt = true;
  ASSERT_TRUE(program.publish(recovered));
  const auto last = dictate("last");
  EXPECT_TRUE(history.remove(operation_of(recovered.original)));
  EXPECT_EQ(history.remove(operation_of(recovered.original)).error(), ResultError::NotFound);
  EXPECT_FALSE(exists(recovered));
  EXPECT_EQ(program.number("SELECT count(*) FROM result_receipt"), 0);

  const auto going_on = recognise("spoken while the history is cleared");
  EXPECT_TRUE(history.clear());
  EXPECT_FALSE(exists(last));
  EXPECT_FALSE(program.results.last_result().value());
  ASSERT_TRUE(program.publish(going_on));
  EXPECT_EQ(list(), "");
  EXPECT_TRUE(exists(going_on)) << "the session still has it";
}

TEST_F(HistoryTest, VerifiedDeliveriesStayVerified) {
  const Uuid operation = operation_of(dictate("text").original);
  const auto told = [&] { return program.text("SELECT delivery FROM history_details"); };
  auto& results = program.results;
  EXPECT_TRUE(results.record_delivery(operation, 2, RecordedDelivery::Failed));
  EXPECT_EQ(program.number("SELECT count(*) FROM history_details"), 0);
  EXPECT_TRUE(results.record_delivery(operation, 1, RecordedDelivery::Copied));
  EXPECT_EQ(told(), "copied");
  EXPECT_TRUE(results.record_delivery(operation, 1, RecordedDelivery::Verified));
  EXPECT_TRUE(results.record_delivery(operation, 1, RecordedDelivery::Failed));
  EXPECT_EQ(told(), "verified");
}

}  // namespace
}  // namespace quillvox::history
