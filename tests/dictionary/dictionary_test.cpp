// The dictionary as start-up opens it: what it begins with, its snapshots and its file.
#include "text/dictionary/dictionary.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <thread>

#include "profile/profile_fixture.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;

// Members are built from top to bottom and destroyed in reverse, so the dictionary goes before the
// store it was opened on, and the store before its folder. Tests open the dictionary again to play
// another start of the program.
class OpenDictionary : public testing::Test {
 protected:
  std::vector<DictionaryEntry> all() {
    return *store->write([](Sqlite& db) { return read_all_dictionary_entries(db); });
  }
  std::string read(const std::string& name) const {
    std::ifstream file(folder / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Puts the outcome into one string that tables can compare: "done", or the name of the reason
  // and, if a rule is to blame, its words, as in "source_occupied at гугл".
  std::string import(const std::string& text) {
    std::ofstream(folder / "import.json", std::ios::binary) << text;
    const auto done = dictionary->import_from(folder / "import.json");
    if (done) return "done";
    const auto& [reason, rule] = done.error();
    return std::string(records::name_of(reason)) + (rule ? " at " + words_of(*rule) : "");
  }
  // Empties the rules only. What dictionary_starter has noted stays, so a test that wants the
  // starter rules back has to clear that table too.
  void forget_starter_rules() {
    (void)store->write([](Sqlite& db) { db.run("DELETE FROM dictionary_rule"); });
  }

  profile::TemporaryFolder folder;
  std::unique_ptr<profile::AccessStore> store = profile::open_store(folder.path());
  std::unique_ptr<Dictionary> dictionary = Dictionary::open(*store, folder.path());
};

TEST_F(OpenDictionary, BeginsWithThirtyReplacements) {
  const auto first = records::to_json(all());
  EXPECT_EQ(all().size(), 30u);
  for (const auto& entry : all()) EXPECT_TRUE(entry.enabled && entry.revision.value == 1);
  // A second start neither adds the starter rules again nor changes them.
  dictionary = Dictionary::open(*store, folder.path());
  EXPECT_EQ(records::to_json(all()), first);
}

TEST_F(OpenDictionary, LeavesTheUsersOwnRulesAlone) {
  forget_starter_rules();
  // Differs from a starter rule in case, blanks and the full stop, and still takes its place, even
  // switched off. That is why 30 starter rules become 29 and this one.
  ASSERT_TRUE(dictionary->save({.rule = Phrase{"OPEN  AI.", "the company"}, .enabled = false}));
  (void)store->write([](Sqlite& db) { db.run("DELETE FROM dictionary_starter"); });
  dictionary = Dictionary::open(*store, folder.path());
  EXPECT_EQ(all().size(), 30u) << "29 and the user's";
}

TEST_F(OpenDictionary, SwitchesOffWordsOfOlderVersionsThatNobodyTouched) {
  const char* words[] = {"OpenAI", "ChatGPT",   "Telegram",  "WhatsApp", "YouTube",    "GitHub",
                         "Google", "Microsoft", "Windows",   "Excel",    "PowerPoint", "Wi-Fi",
                         "API",    "PDF",       "VPN",       "USB",      "GPS",        "CRM",
                         "HTML",   "SMS",       "ИИ",        "ИНН",      "НДС",        "СНИЛС",
                         "ЖКХ",    "МФЦ",       "Госуслуги", "Яндекс"};
  for (const char* word : words) ASSERT_TRUE(dictionary->save({.rule = Hint{word}}));
  // Clears the note that the old words have been looked at, so that the next opening looks again,
  // and counts the rules that are switched off afterwards.
  const auto review = [&] {
    (void)store->write([](Sqlite& db) { db.run("DELETE FROM dictionary_starter_hints_reviewed"); });
    dictionary = Dictionary::open(*store, folder.path());
    const auto rules = all();
    return std::ranges::count(rules, false, &DictionaryEntry::enabled);
  };
  // Looks the starter rule up by its content, since its id is needed for the change below.
  const DictionaryRule rule = Replace{"телеграм", "Telegram"};
  const auto rules = all();
  const auto telegram = *std::ranges::find(rules, rule, &DictionaryEntry::rule);
  // This save raises the revision from 1 to 2, which is why the removal further down has to name
  // 2.
  ASSERT_TRUE(dictionary->save(
      {.id = telegram.id, .rule = Replace{"телеграм", "TG"}, .expected_revision = 1}));
  EXPECT_EQ(review(), 0) << "the user has changed something";
  ASSERT_TRUE(dictionary->remove(telegram.id, 2));
  // The same rule under a new entry makes the dictionary look untouched again, so all 28 words
  // above are switched off.
  ASSERT_TRUE(dictionary->save({.rule = telegram.rule}));
  EXPECT_EQ(review(), 28);
}

TEST_F(OpenDictionary, GivesTheSameSnapshotUntilARuleChanges) {
  const auto before = dictionary->snapshot();
  // These are pointers, so a snapshot that was built anew would fail here even with equal
  // contents.
  EXPECT_EQ(dictionary->snapshot(), before);
  const auto saved = dictionary->save({.rule = Hint{"Quillvox"}});
  const auto after = dictionary->snapshot();
  EXPECT_NE(after, before);
  // Now the rule stays as it is and only an alias is added. That has to lead to a new snapshot as
  // well, or the alias wouldn't be found.
  const WordAliases heard = {{"квил вокс", true, ""}};
  ASSERT_TRUE(dictionary->save(
      {.id = saved->id, .rule = saved->rule, .expected_revision = 1, .aliases = heard}));
  EXPECT_TRUE(find_dictionary_replacements({dictionary->snapshot(), {}}, "квил вокс")->size() == 1);
}

TEST_F(OpenDictionary, KnowsItsNewestWords) {
  const char* words[] = {"Grzegorz", "Анастасия", "Nguyen", "Siobhan", "Kowalczyk"};
  std::vector<std::string> newest;
  for (const char* word : words) {
    ASSERT_TRUE(dictionary->save({.rule = Hint{word}}));
    // Put in front, as the newest word is expected first: Kowalczyk, Siobhan and so on.
    newest.insert(newest.begin(), word);
  }
  // Opening again makes sure that the order comes from the profile and not from memory.
  dictionary = Dictionary::open(*store, folder.path());
  EXPECT_EQ(dictionary->snapshot()->vocabulary.select_recognizer_vocabulary().words, newest);
}

TEST_F(OpenDictionary, GoesIntoAFileAndBack) {
  forget_starter_rules();
  ASSERT_TRUE(dictionary->export_to(folder / "empty.json"));
  EXPECT_EQ(read("empty.json"), "{\n  \"version\": 1,\n  \"entries\": []\n}");

  ASSERT_TRUE(dictionary->save({.rule = Phrase{"bye", "Kind regards\nAnna"}, .enabled = false}));
  // One alias is confirmed, the other isn't. Only the confirmed one goes into the file, and
  // aliases raise its version from 1 to 2.
  ASSERT_TRUE(dictionary->save(
      {.rule = Hint{"Notion"}, .aliases = WordAliases{{"ноушн", true, ""}, {"ношен", false, ""}}}));
  ASSERT_TRUE(dictionary->export_to(folder / "all.json"));
  const std::string exported = read("all.json");
  EXPECT_TRUE(exported.contains("\"version\": 2") && exported.contains("ноушн") &&
              !exported.contains("ношен"))
      << exported;

  // Taking in its own export changes nothing, although the file lacks the alias that isn't
  // confirmed.
  const std::string before = records::to_json(all());
  EXPECT_EQ(import(exported), "done");
  EXPECT_EQ(records::to_json(all()), before);
  forget_starter_rules();
  EXPECT_EQ(import("\ufeff" + exported), "done") << "an editor has put its mark before it";
  EXPECT_EQ(all().size(), 2u);
}

TEST_F(OpenDictionary, TakesAWholeFileOrNothing) {
  const auto file = [](const std::string& entries, const std::string& version = "1") {
    return R"({"version":)" + version + R"(,"entries":[)" + entries + "]}";
  };
  // A valid rule that comes before a bad one in several rows. If an import kept what it had read
  // so far, the count at the end would no longer be 30.
  const std::string added = R"({"rule":{"kind":"hint","text":"New"},"enabled":true})";
  // Besides broken rules, these cover an unknown version, fields nobody knows, aliases in version
  // 1, an alias in version 2 that isn't confirmed, and a file one byte larger than 16 MiB.
  const struct {
    std::string file, answer;
  } rows[] = {
      {file(added +
            R"(,{"rule":{"kind":"replace","source":"гугл","replacement":"x"},"enabled":true})"),
       "source_occupied at гугл"},
      {file(added + R"(,{"rule":{"kind":"hint","text":" "},"enabled":true})"),
       "invalid_request at  "},
      {file(added, "3"), "invalid_request"},
      {file(R"({"rule":{"kind":"hint","text":"a"},"enabled":true,"comment":1})"),
       "invalid_request"},
      {R"({"version":1,"entries":[],"more":1})", "invalid_request"},
      {file(R"({"rule":{"kind":"hint","text":"a"},"enabled":true,)"
            R"("aliases":[{"source":"b","confirmed":true,"context":""}]})"),
       "invalid_request at a"},
      {file(R"({"rule":{"kind":"hint","text":"a"},"enabled":true,)"
            R"("aliases":[{"source":"b","confirmed":false,"context":""}]})",
            "2"),
       "invalid_request at a"},
      {std::string((16 << 20) + 1, ' '), "invalid_request"},
      {"", "invalid_request"},
  };
  // Cut to 200 bytes, or a failure would print the row of 16 MiB.
  for (const auto& [text, answer] : rows) EXPECT_EQ(import(text), answer) << text.substr(0, 200);
  EXPECT_EQ(all().size(), 30u);
  EXPECT_EQ(dictionary->import_from(folder / "missing.json").error().reason,
            DictionaryConflict::Storage);
}

TEST_F(OpenDictionary, APasteDoesntWaitForALargeImport) {
  std::string entries;
  // Each entry begins with a comma, so the first character is dropped when the list is put
  // together below.
  for (int i = 0; i < 30'000; ++i) {
    entries +=
        R"(,{"rule":{"kind":"hint","text":"Word)" + std::to_string(i) + R"("},"enabled":true})";
  }
  std::atomic<bool> done = false;
  // The thread joins when it goes out of scope. It is declared after entries and done, which it
  // uses, so both outlive it.
  const std::jthread importing([&] {
    EXPECT_EQ(import(R"({"version":1,"entries":[)" + entries.substr(1) + "]}"), "done");
    done = true;
  });
  // Asks up to ten times while the import runs, and each time the store has to answer within the
  // 150 ms it is given. The loop ends early once the import is done.
  for (int paste = 0; paste < 10 && !done; ++paste) {
    EXPECT_TRUE(store->effect(std::chrono::milliseconds(150)));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

}  // namespace
}  // namespace quillvox::dictionary
