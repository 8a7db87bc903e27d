/*
 * Checks SettingsStore and ProductSettingsOwner against a real file. A typical test writes a file
 * by hand, opens a store on it, changes settings through update() and compares the file's text
 * with what get_settings() reports. A restart is played by building another store on the same
 * folder. Between them the tests show that a file is written only when something has to change,
 * that unknown members survive, that a file which can't be read is left alone unless the caller
 * permits a repair, and that an acknowledged change outlives a killed process.
 */
#include "store/settings/settings_store.h"

#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <thread>

#include "base/digest.h"
#include "settings_fixture.h"
#include "store/settings/product_settings.h"

namespace quillvox::settings {
namespace {

using records::to_json;

class StoreTest : public SettingsTest {};

TEST_F(StoreTest, KeepsWhatItDoesntKnowAndASecondStartChangesNothing) {
  write(
      R"({"other":[1],"settings":{"theme":"dark","without_saving":true,"from_tomorrow":{"a":1}}})");
  {
    // The block ends this store before the next one opens, as in a real restart.
    SettingsStore store(folder, surroundings);
    ASSERT_TRUE(store.open());
    EXPECT_EQ(store.get_settings()->theme, Theme::Dark);
  }
  const std::string first = text();
  // The member beside the settings is kept, and the missing settings were filled in, starting with
  // airpods_mode.
  EXPECT_TRUE(first.starts_with(R"({"other":[1],"settings":{"airpods_mode":false,)"));
  EXPECT_EQ(to_json(member("from_tomorrow")), R"({"a":1})");
  EXPECT_EQ(to_json(member("without_saving")), "true");
  EXPECT_EQ(to_json(member("theme")), R"("dark")");

  SettingsStore store(folder, surroundings);
  ASSERT_TRUE(store.open());
  EXPECT_EQ(text(), first);
}

TEST_F(StoreTest, EveryOldFileIsWrittenOnceAndThenStays) {
  for (const char* stored :
       {R"({})", R"({"settings":7})",
        R"({"settings":{"selected_model":"m","history_enabled":true}})",
        R"({"settings":{"settings_schema_version":4,"recording_retention_period":"weeks2"}})",
        R"({"settings":{"settings_schema_version":5,"hold_threshold_ms":"long"}})",
        R"({"settings":{"settings_schema_version":7,"log_level":"INFO"}})"}) {
    write(stored);
    ASSERT_TRUE(SettingsStore(folder, surroundings).open());
    const std::string first = text();
    EXPECT_NE(first, stored);
    // Equal text wouldn't reveal a second write of the same bytes, so the file's identity is
    // compared as well.
    const auto facts = base::facts_of_path(path);
    ASSERT_TRUE(SettingsStore(folder, surroundings).open());
    EXPECT_EQ(text(), first);
    EXPECT_EQ(base::facts_of_path(path)->identity, facts->identity) << stored;
  }
}

TEST_F(StoreTest, AChangeStartsFromWhatIsStoredNow) {
  SettingsStore store(folder, surroundings);
  ASSERT_TRUE(store.open());
  // The update succeeds, but the store ignores this one member.
  ASSERT_TRUE(store.update([](AppSettings& settings) { settings.history_enabled = false; }));
  EXPECT_TRUE(store.get_settings()->history_enabled);  // the history policy's own

  // Another program edits the file; an old copy can't take back a change of the policy.
  std::string edited = text();
  // If the searched text were missing, find would return npos and replace would throw, so the test
  // can't go on with an unedited file.
  edited.replace(edited.find(R"("theme":"system")"), 16, R"("theme":"light" )");
  edited.replace(edited.find(R"("history_enabled":true)"), 22, R"("history_enabled":false)");
  write(edited);
  // The change is applied to the edited file, so the light theme from outside is kept.
  // history_enabled is the exception: the store's true overrides the false in the file.
  ASSERT_TRUE(store.update([](AppSettings& settings) { settings.start_hidden = true; }));
  EXPECT_EQ(to_json(member("theme")), R"("light")");
  EXPECT_EQ(to_json(member("start_hidden")), "true");
  EXPECT_EQ(to_json(member("history_enabled")), "true");

  // A file that can't be read isn't replaced by one that was computed without it.
  write("{");
  const auto before = store.get_settings();
  EXPECT_FALSE(store.update([](AppSettings& settings) { settings.start_hidden = false; }));
  EXPECT_EQ(text(), "{");
  EXPECT_EQ(store.get_settings(), before);
}

TEST_F(StoreTest, RussianIsAddedToTheSpokenLanguagesOfEarlierVersionsAlone) {
  // The list lacks the mark that later versions store with it, so "ru" is appended at the first
  // opening. Once a list was set through update(), it stays as it is: "de" alone.
  write(R"({"settings":{"settings_schema_version":5,"spoken_languages":["de","en"]}})");
  const auto spoken = [&] {
    SettingsStore store(folder, surroundings);
    EXPECT_TRUE(store.open());
    return store.get_settings()->spoken_languages;
  };
  EXPECT_THAT(spoken(), testing::ElementsAre("de", "en", "ru"));
  SettingsStore store(folder, surroundings);
  // update() works on a store that was never opened, as it reads the file itself.
  ASSERT_TRUE(store.update([](AppSettings& all) { all.spoken_languages = {"de"}; }));
  EXPECT_THAT(spoken(), testing::ElementsAre("de"));
}

TEST_F(StoreTest, TellsOfWhatIsStored) {
  SettingsStore store(folder, surroundings);
  ASSERT_TRUE(store.open());
  std::string told;
  const auto subscription = store.watch().subscribe([&](const SettingsUpdate& update, auto) {
    for (const auto& change : changes_between(*update.before, *update.now)) {
      told += change.setting + "=" + to_json(change.value) + " ";
    }
  });
  ASSERT_TRUE(store.update([](AppSettings& settings) { settings.theme = Theme::Dark; }));
  // A change that alters nothing isn't told, and neither is the reading of the product settings
  // after it.
  ASSERT_TRUE(store.update([](AppSettings&) {}));
  ASSERT_TRUE(ProductSettingsOwner(store).current());
  ASSERT_TRUE(store.update([](AppSettings& settings) {
    settings.theme = Theme::Light;
    settings.app_language = "ru";
  }));
  write("{");
  EXPECT_FALSE(store.update([](AppSettings& settings) { settings.theme = Theme::Dark; }));
  // The two changes of one update arrive in the order app_language, theme, though theme was
  // assigned first. The failed update left no trace.
  EXPECT_EQ(told, R"(theme="dark" app_language="ru" theme="light" )");
}

TEST_F(StoreTest, ADamagedFileIsReplacedOnlyWithPermissionAndKept) {
  const std::string damaged = R"({"settings":{"theme":"da)";
  write(damaged);
  SettingsStore store(folder, surroundings);
  // Without permission, or with a callback that says no, the file stays and updates fail.
  // get_settings() still answers, with history off.
  EXPECT_EQ(store.open().error(), SettingsError::Damaged);
  EXPECT_EQ(store.open([] { return false; }).error(), SettingsError::Damaged);
  EXPECT_FALSE(store.update([](AppSettings&) {}));
  EXPECT_EQ(text(), damaged);
  EXPECT_FALSE(store.get_settings()->history_enabled);
  EXPECT_FALSE(store.was_repaired());

  ASSERT_TRUE(store.open([] { return true; }));
  EXPECT_TRUE(store.was_repaired());
  EXPECT_TRUE(text().starts_with(R"({"settings":{)"));
  // A repaired file doesn't count as a new installation, where history would be on.
  EXPECT_FALSE(store.get_settings()->history_enabled);  // the plain defaults
  int backups = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    const std::string name = file.path().filename();
    if (!name.starts_with("settings_store.damaged-")) continue;
    ++backups;
    // The name carries 64 characters between the prefix and ".json".
    EXPECT_EQ(name.size(), std::string("settings_store.damaged-.json").size() + 64);
    EXPECT_EQ(text_of(file.path()), damaged);
  }
  EXPECT_EQ(backups, 1);
}

TEST_F(StoreTest, AReplacedFileKeepsItsAccessAndALinkIsRefused) {
  write("{}");
  // The access is set before the store opens, because opening "{}" already replaces the file, and
  // the update does so again. Both times the new file has to take over the mode and the group.
  ASSERT_EQ(chmod(path.c_str(), 0640), 0);
  const bool other_group = chown(path.c_str(), uid_t(-1), 12) == 0;  // only root may
  SettingsStore store(folder, surroundings);
  ASSERT_TRUE(store.open());
  ASSERT_TRUE(store.update([](AppSettings& settings) { settings.debug_mode = true; }));
  struct stat facts {};
  ASSERT_EQ(stat(path.c_str(), &facts), 0);
  EXPECT_EQ(facts.st_mode & 0777, 0640u);
  if (other_group) {
    EXPECT_EQ(facts.st_gid, 12u);
  }

  const auto target = folder / "target";
  std::filesystem::rename(path, target);
  std::filesystem::create_symlink(target, path);
  const std::string before = text_of(target);
  // A store that is already open refuses the link just as a new one does. Otherwise a replacement
  // could put a plain file where the link was, or change the target.
  EXPECT_FALSE(store.update([](AppSettings& settings) { settings.debug_mode = false; }));
  EXPECT_FALSE(SettingsStore(folder, surroundings).open());
  EXPECT_EQ(text_of(target), before);
  EXPECT_TRUE(std::filesystem::is_symlink(path));
}

// A process that changes a setting without pause is killed at any moment.
TEST_F(StoreTest, SurvivesBeingKilled) {
  // Memory shared across fork, so the parent sees the child's counter even after the kill. An
  // anonymous mapping starts as zeros, which here means that nothing was acknowledged yet.
  auto* const acknowledged = static_cast<std::atomic<std::uint64_t>*>(
      mmap(nullptr, sizeof(std::atomic<std::uint64_t>), PROT_READ | PROT_WRITE,
           MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(acknowledged, MAP_FAILED);
  for (unsigned round = 0; round < 200; ++round) {
    const std::uint64_t before = acknowledged->load();
    const pid_t child = fork();
    if (child == 0) {
      SettingsStore store(folder, surroundings);
      // _exit skips the exit handlers inherited from the parent. The child must never return from
      // the test either, as the fixture's destructor would remove the folder that the parent still
      // uses.
      if (!store.open()) _exit(1);
      for (std::uint64_t value = before + 1;; ++value) {
        if (!store.update([&](AppSettings& settings) { settings.hold_threshold_ms = value; })) {
          _exit(1);
        }
        // Acknowledged only after update() has returned, so the file can be ahead of the counter
        // by one, but never behind it.
        acknowledged->store(value);
      }
    }
    // Three rounds of four wait for the first acknowledged change, or for the child's own end. The
    // others don't wait, so the kill can also hit the opening of the store.
    if (round % 4 != 0) {
      while (acknowledged->load() == before && waitpid(child, nullptr, WNOHANG) == 0) usleep(100);
    }
    // Spreads the kill over 0 to 2999 microseconds: round 30 waits 2910, round 31 only 7.
    usleep(round * 97 % 3000);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);

    if (acknowledged->load() == 0) continue;  // killed before its first change
    const records::Value stored = member("hold_threshold_ms");
    ASSERT_EQ(stored.kind, records::Value::Kind::Unsigned) << text();
    // If 10 was acknowledged, the file must hold 10 or 11: a smaller value would be a lost change.
    ASSERT_GE(stored.integer, acknowledged->load());
    ASSERT_LE(stored.integer, acknowledged->load() + 1);
    // The next child starts above what is stored. With 10 acknowledged and 11 in the file it
    // begins at 12, so its first update is a real change.
    acknowledged->store(stored.integer);
  }
  // 150 rounds wait for a change, so a smaller total would mean that the children hardly got to
  // write.
  EXPECT_GT(acknowledged->load(), 100u);
  munmap(acknowledged, sizeof *acknowledged);
}

TEST_F(StoreTest, ProductSettingsChangeOneAfterTheOther) {
  using enum ProductSettingsError;
  SettingsStore store(folder, surroundings);
  ASSERT_TRUE(store.open());
  ProductSettingsOwner owner(store);
  EXPECT_EQ(owner.current(), ProductSettings{});
  EXPECT_EQ(
      to_json(member("product_settings")),
      R"({"indicator":"minimal","omitShortPeriod":true,"revision":"0","textStyle":"soft_edit"})");

  const ProductSettingsPatch friendly{.text_style = ProductTextStyle::Friendly};
  // The empty patch is refused as such although the revision is wrong too, so the patch is checked
  // first.
  EXPECT_EQ(owner.update({}, 5).error(), InvalidPatch);
  EXPECT_EQ(owner.update(friendly, 5).error(), StaleRevision);
  const auto updated = owner.update(friendly, 0);
  ASSERT_TRUE(updated);
  EXPECT_EQ(updated->revision.value, 1u);
  // The same patch again is stale, since the first one raised the revision to 1.
  EXPECT_EQ(owner.update(friendly, 0).error(), StaleRevision);
  EXPECT_EQ(owner.watch().value(), *updated);
  EXPECT_EQ(ProductSettingsOwner(store).current(), *updated);
}

TEST_F(StoreTest, ProductSettingsThatCantBeReadStay) {
  struct Case {
    const char* stored;
    std::optional<bool> omits;  // none: can't be read
  };
  // A missing omitShortPeriod is filled in by revision: true at "0", false at "3". A revision that
  // is a number, a flag that is a string, an additional member or an array makes the whole value
  // unreadable.
  const Case cases[] = {
      {R"({"indicator":"minimal","revision":"0","textStyle":"business"})", true},
      {R"({"indicator":"minimal","revision":"3","textStyle":"business"})", false},
      {R"({"indicator":"minimal","revision":3,"textStyle":"business"})", {}},
      {R"({"indicator":"minimal","omitShortPeriod":"true","revision":"3","textStyle":"business"})",
       {}},
      {R"({"indicator":"minimal","more":"","revision":"3","textStyle":"business"})", {}},
      {R"(["3"])", {}},
  };
  for (const Case& it : cases) {
    write(R"({"settings":{"product_settings":)" + std::string(it.stored) + "}}");
    SettingsStore store(folder, surroundings);
    ASSERT_TRUE(store.open());
    ProductSettingsOwner owner(store);
    const auto current = owner.current();
    EXPECT_EQ(current.has_value(), it.omits.has_value()) << it.stored;
    if (current && it.omits) {
      EXPECT_EQ(current->omit_short_period, *it.omits) << it.stored;
    }
    if (!it.omits) {
      // An unreadable value isn't overwritten by a change.
      EXPECT_EQ(owner.update({.omit_short_period = true}, 3).error(),
                ProductSettingsError::Storage);
    }
    // Holds for the readable cases too: reading doesn't write the filled-in member back.
    EXPECT_EQ(to_json(member("product_settings")), it.stored);
  }
}

}  // namespace
}  // namespace quillvox::settings
