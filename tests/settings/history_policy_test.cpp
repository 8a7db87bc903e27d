/*
 * Checks that a history policy stays the same in three places: the settings file, the rows kept
 * per dictation in the profile database, and the snapshot in memory. The first test calls
 * apply_history_retention on a bare in-memory database; the others use a fixture that puts a
 * settings store and a profile store into one temporary folder. A test changes the policy with
 * update(), then reads the file with member() or text(), the rows with rows() and the memory with
 * snapshot(). rows() has something to show only once dictate() has recorded a dictation.
 */
#include "store/settings/history_policy.h"

#include <random>
#include <thread>

#include "profile/profile_fixture.h"
#include "settings_fixture.h"

namespace quillvox::settings {
namespace {

// Joins the first column of the rows with a space after each value and "-" for NULL. The space
// after the last value is part of the expected strings.
std::string column(base::Sqlite& db, const std::string& query) {
  std::string text;
  auto rows = db.prepare(query);
  while (rows.step()) text += rows.optional_text(0).value_or("-") + " ";
  return text;
}

TEST(HistoryRetention, MakesRowsStricterAndNeverLooser) {
  auto db = base::Sqlite::open(":memory:", base::Sqlite::Mode::ReadWrite);
  db.execute(
      "CREATE TABLE history_text_retention (days INTEGER);"
      "CREATE TABLE history_capture_policy (save_text INTEGER, learn INTEGER, days INTEGER);"
      "INSERT INTO history_text_retention VALUES (NULL), (10), (90);"
      "INSERT INTO history_capture_policy VALUES (1, 1, NULL), (1, 1, 10), (1, 1, 90);");
  auto policy_rows = [&] {
    return column(db,
                  "SELECT save_text || learn || ':' || coalesce(days, '') FROM "
                  "history_capture_policy");
  };
  // The limit of 30 lowers 90 to 30 and fills NULL with 30, while 10 is stricter already and
  // stays.
  apply_history_retention(db, {.enabled = true, .retention_days = 30});
  EXPECT_EQ(column(db, "SELECT days FROM history_text_retention"), "30 10 30 ");
  EXPECT_EQ(policy_rows(), "11:30 11:10 11:30 ");
  // Switching history off clears save_text but not learn, and an empty limit doesn't lift the 30
  // that is there.
  apply_history_retention(db, {.enabled = false, .retention_days = {}});
  EXPECT_EQ(policy_rows(), "01:30 01:10 01:30 ");
  // This clears learn too. The next policy allows history again, yet neither flag comes back,
  // because existing rows aren't loosened.
  apply_history_retention(db, {.without_saving = true});
  apply_history_retention(db, {.enabled = true});
  EXPECT_EQ(policy_rows(), "00:30 00:10 00:30 ");
}

class HistoryPolicyTest : public SettingsTest {
 protected:
  HistoryPolicyTest() { EXPECT_TRUE(store.open()); }

  // A dictation of this moment.
  base::Uuid dictate() {
    const base::Uuid id = base::Uuid::random();
    write_rows([&](base::Sqlite& db) {
      // The ledger row goes in first, in the same write as the policy row, and one random id fills
      // all its id columns.
      db.run(
          "INSERT INTO job_ledger (operation_id, account_id, install_id, recovery_id, generation, "
          "capture_kind, capture_style, state) VALUES (?1, ?1, ?1, ?1, zeroblob(8), 'dictation', "
          "'hold', 'held')",
          id.bytes);
      EXPECT_TRUE(record_capture_policy(db, owner.snapshot(), id));
      // The first record for an id stands; a second one is refused, whatever policy it brings.
      EXPECT_FALSE(record_capture_policy(db, {}, id));
    });
    return id;
  }
  // Returns void because ASSERT_TRUE leaves with a plain return, which wouldn't compile in a
  // function that has a result, such as dictate().
  void write_rows(const std::function<void(base::Sqlite&)>& body) {
    ASSERT_TRUE(profile->write([&](base::Sqlite& db) { body(db); }));
  }
  bool ask(bool (*question)(base::Sqlite&, const base::Uuid&), const base::Uuid& id) {
    return profile->write([&](base::Sqlite& db) { return question(db, id); }).value();
  }
  std::string rows() {
    return profile
        ->write([](base::Sqlite& db) {
          return column(db, "SELECT save_text || learn || ':' || days FROM history_capture_policy");
        })
        .value();
  }

  // The order matters: the owner is given the store and the profile, so it is built after them and
  // destroyed before them. The store is opened later still, in the constructor's body.
  SettingsStore store{folder, surroundings};
  std::unique_ptr<profile::AccessStore> profile = profile::open_store(folder);
  HistoryPolicyOwner owner{store, *profile};
};

TEST_F(HistoryPolicyTest, ChangesFileRowsAndSnapshotTogether) {
  const base::Uuid id = dictate();
  EXPECT_TRUE(ask(capture_saves_text, id));
  EXPECT_TRUE(ask(capture_allows_learning, id));
  // An id without a row counts as yes for saving text, but as no for learning.
  EXPECT_TRUE(ask(capture_saves_text, base::Uuid::random()));
  EXPECT_FALSE(ask(capture_allows_learning, base::Uuid::random()));

  EXPECT_EQ(owner.update({.retention_days = 0u}).error(), HistoryPolicyError::InvalidRetention);
  // A new installation has these values already, so nothing changes and the revision stays 0.
  const auto same = owner.update({.enabled = true, .retention_days = 7u});
  EXPECT_EQ(same->revision.value, 0u);
  // The patch doesn't name enabled, but without_saving turns the effective value off while
  // history_enabled in the file stays true. So enabled comes back by itself when without_saving is
  // withdrawn below, as revision 2.
  const auto strict = owner.update({.retention_days = 3u, .without_saving = true});
  EXPECT_EQ(records::to_json(*strict),
            R"({"revision":"1","enabled":false,"retentionDays":3,"withoutSaving":true})");
  EXPECT_EQ(owner.snapshot(), *strict);
  EXPECT_EQ(owner.watch().value(), *strict);
  EXPECT_EQ(owner.saving_revision(), std::nullopt);
  EXPECT_EQ(rows(), "00:3 ");
  EXPECT_EQ(records::to_json(member("history_enabled")), "true");  // what the user chose
  EXPECT_EQ(records::to_json(member("without_saving")), "true");
  EXPECT_EQ(owner.update({.without_saving = false})->enabled, true);
  EXPECT_EQ(owner.saving_revision(), 2u);
}

TEST_F(HistoryPolicyTest, AFailedCommitLeavesTheOldPolicyEverywhere) {
  // The trigger below fires per updated row, so without a dictation the commit would succeed.
  dictate();
  write_rows([](base::Sqlite& db) {
    // A foreign key that is checked only by COMMIT.
    db.execute(
        "CREATE TABLE parent (id INTEGER PRIMARY KEY);"
        "CREATE TABLE child (id INTEGER REFERENCES parent DEFERRABLE INITIALLY DEFERRED);"
        "CREATE TRIGGER fail AFTER UPDATE ON history_capture_policy "
        "BEGIN INSERT INTO child VALUES (1); END;");
  });
  const std::string file = text();
  const HistoryPolicy before = owner.snapshot();
  // The trigger inserts a child of parent 1, which doesn't exist, so the update itself passes and
  // the error comes at the very end. By then nothing may have changed for good in the file, the
  // snapshot or the row.
  EXPECT_EQ(owner.update({.enabled = false, .retention_days = 1u}).error(),
            HistoryPolicyError::Storage);
  EXPECT_EQ(text(), file);
  EXPECT_EQ(owner.snapshot(), before);
  EXPECT_EQ(rows(), "11:7 ");
  // And the next change works again.
  write_rows([](base::Sqlite& db) { db.execute("DROP TRIGGER fail"); });
  EXPECT_TRUE(owner.update({.enabled = false}));
}

TEST_F(HistoryPolicyTest, ADamagedFileIsRepairedUnlessTheDictionaryMayNeedIt) {
  const std::string damaged = R"({"settings":{"custom_words":["Quill)";
  write(damaged);
  SettingsStore early(folder, surroundings);
  // No dictionary row speaks for a repair yet, so opening fails and the damaged words stay in the
  // file.
  EXPECT_FALSE(open_with_profile(early, *profile));
  EXPECT_EQ(text(), damaged);

  // Either row is enough by itself: the second round deletes the row of the first, so the import
  // alone has to permit the repair.
  for (const char* taken_over :
       {"INSERT INTO dictionary_recovery_source VALUES (1, zeroblob(32))",
        "DELETE FROM dictionary_recovery_source; INSERT INTO dictionary_import VALUES (1)"}) {
    write_rows([&](base::Sqlite& db) { db.execute(taken_over); });
    write(damaged);
    SettingsStore later(folder, surroundings);
    EXPECT_TRUE(open_with_profile(later, *profile));
    EXPECT_EQ(records::to_json(member("custom_words")), "[]");
  }
}

TEST_F(HistoryPolicyTest, NoChangeIsLostBetweenThreads) {
  constexpr int kChanges = 40;
  std::atomic<std::uint64_t> flips = 0;
  {
    std::vector<std::jthread> threads;
    threads.emplace_back([&] {
      std::minstd_rand random(7);
      for (int i = 0; i < kChanges; ++i) {
        const bool on = random() % 2 == 0;
        // Only a real change raises the revision, so a repeated value isn't counted. The
        // comparison is reliable because no other thread changes the policy.
        flips += on != owner.snapshot().without_saving;
        EXPECT_TRUE(owner.update({.without_saving = on}));
      }
    });
    auto count = [&](auto AppSettings::*number) {
      // The pointer to the member is copied, as this call returns while the thread still runs.
      threads.emplace_back([this, number] {
        for (int i = 0; i < kChanges; ++i) {
          EXPECT_TRUE(store.update([&](AppSettings& settings) { ++(settings.*number); }));
        }
      });
    };
    count(&AppSettings::hold_threshold_ms);
    count(&AppSettings::paste_delay_ms);
    count(&AppSettings::paste_delay_ms);
    threads.emplace_back([this] {
      for (int i = 0; i < 1000; ++i) EXPECT_EQ(store.get_settings()->bindings.size(), 3u);
    });
  }
  // The threads were joined at the end of the block. One counter went from 300 to 340; the other
  // had two threads and went from 60 to 140.
  const auto settings = store.get_settings();
  EXPECT_EQ(settings->hold_threshold_ms, 300u + kChanges);
  EXPECT_EQ(settings->paste_delay_ms, 60u + 2 * kChanges);
  EXPECT_EQ(owner.snapshot().revision.value, flips);
  EXPECT_GT(flips, 0u);

  const std::string file = text();
  // A fresh store finds the same values in the file and has no reason to rewrite it.
  SettingsStore again(folder, surroundings);
  ASSERT_TRUE(again.open());
  EXPECT_EQ(*again.get_settings(), *settings);
  EXPECT_EQ(again.stored()->without_saving(), owner.snapshot().without_saving);
  EXPECT_EQ(text(), file);
}

}  // namespace
}  // namespace quillvox::settings
