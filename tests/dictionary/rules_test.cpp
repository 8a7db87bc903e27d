// Rules and what words are heard as, in a real profile.
#include "text/dictionary/dictionary.h"

#include <algorithm>

#include "profile/profile_fixture.h"
#include "text/dictionary/keys.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;

// Each row holds a text, its key as a rule source and its key as an alias. Both keys trim the
// ends, squeeze white space to one space, lower the case and drop the run of marks at the end.
// That run stops at a space, so "Wait . . ." loses one stop and becomes "wait . .". Only the alias
// key folds ё into е, and a text of nothing but marks gets an empty key.
TEST(Keys, SayWhatCountsAsTheSame) {
  const struct {
    std::string text, phrase, alias;
  } rows[] = {{"  Hello,   World!?… ", "hello, world", "hello, world"},
              {"Wait . . .", "wait . .", "wait . ."},
              {"?!", "", ""},
              {"Ёлка\tЕль.", "ёлка ель", "елка ель"},
              {"ΟΔΟΣ", "οδος", "οδος"}};
  for (const auto& [text, phrase, alias] : rows) {
    EXPECT_EQ(normalize_rule_source(text), phrase) << text;
    EXPECT_EQ(alias_key(text), alias) << text;
  }
  // The letter e with a combining acute accent becomes the single code point U+00E9, so both
  // spellings compare equal.
  EXPECT_EQ(to_nfc("cafe\u0301"), "caf\u00e9");
}

class Rules : public testing::Test {
 protected:
  // The entry as JSON, without its identifier, or the conflict.
  std::string save(RuleChange change) {
    const auto saved = dictionary.save(change);
    if (!saved) return records::to_json(saved.error());
    // Set only on success: after a conflict, last still holds the entry that was saved before.
    last = *saved;
    // Cuts off {"id":" with 7 characters, the identifier with 36, and its closing quote and comma
    // with 2, which works only while the identifier comes first.
    return records::to_json(*saved).substr(45);
  }
  // Sends the revision of last, so the change passes only while last is the newest state of that
  // entry.
  std::string change_last(DictionaryRule rule, std::optional<WordAliases> aliases = {}) {
    return save({.id = last.id,
                 .rule = std::move(rule),
                 .expected_revision = last.revision.value,
                 .aliases = std::move(aliases)});
  }
  std::int64_t count(const std::string& table) {
    return *store->write([&](Sqlite& db) {
      auto row = db.prepare("SELECT count(*) FROM " + table);
      row.step();
      return row.integer(0);
    });
  }

  // Members are built in this order and destroyed in reverse: the store needs the folder, and the
  // dictionary needs the store.
  profile::TemporaryFolder folder;
  std::unique_ptr<profile::AccessStore> store = profile::open_store(folder.path());
  Dictionary dictionary{*store};
  DictionaryEntry last;
};

// The rows run in order against one store, so later answers depend on earlier rows. Saving the
// same rule twice gives the existing entry, still at revision 1. Replacements and phrases compete
// for one normalized source, so "Sig." collides with "sig", while a hint may share it. Only the
// first replacement and the hint are stored, hence the count of 2.
TEST_F(Rules, AreSavedOnceUnderTheirWords) {
  const struct {
    DictionaryRule rule;
    std::string answer;
  } rows[] = {
      {Replace{"sig", "Regards"},
       R"("revision":"1","enabled":true,"learned":false,)"
       R"("rule":{"kind":"replace","source":"sig","replacement":"Regards"}})"},
      {Replace{"sig", "Regards"},
       R"("revision":"1","enabled":true,"learned":false,)"
       R"("rule":{"kind":"replace","source":"sig","replacement":"Regards"}})"},
      {Replace{"sig", "Signal"}, "\"source_occupied\""},
      {Phrase{"Sig.", "Regards"}, "\"source_occupied\""},
      {Hint{"sig"},
       R"("revision":"1","enabled":true,"learned":false,"rule":{"kind":"hint","text":"sig"}})"},
      {Hint{" \t"}, "\"invalid_request\""},
      {Replace{"a", std::string("b\0", 2)}, "\"invalid_request\""},
      {Phrase{"?!", "text"}, "\"invalid_request\""},
      {Phrase{std::string(4097, 'a'), "text"}, "\"invalid_request\""},
      {Phrase{"text", std::string(65537, 'a')}, "\"invalid_request\""},
  };
  for (const auto& [rule, answer] : rows) EXPECT_EQ(save({.rule = rule}), answer);
  EXPECT_EQ(count("dictionary_rule"), 2);
}

TEST_F(Rules, ChangeOnlyFromWhatTheCallerHasSeen) {
  save({.rule = Replace{"kube", "Kubernetes"}});
  const DictionaryEntry first = last;
  EXPECT_TRUE(change_last(Replace{"kube", "Kubernetes"}).contains(R"("revision":"1")"));
  EXPECT_TRUE(change_last(Replace{"cube", "Kubernetes"}).contains(R"("revision":"2")"));

  // Going back to the first entry makes last hold revision 1 while the store is at 2.
  last = first;
  EXPECT_EQ(change_last(Replace{"kube", "K8s"}), "\"stale_revision\"");
  // An identifier and an expected revision belong together: a change needs both, a new rule
  // neither.
  EXPECT_EQ(save({.id = first.id, .rule = first.rule}), "\"invalid_request\"");
  EXPECT_EQ(save({.rule = first.rule, .expected_revision = 1}), "\"invalid_request\"");
  EXPECT_EQ(dictionary.remove(first.id, 1).error(), DictionaryConflict::StaleRevision);
  const auto page = dictionary.list({}, 1);
  ASSERT_TRUE(page);
  // The refused change and removal have left revision 2 untouched.
  EXPECT_EQ(page->entries.at(0).rule, (DictionaryRule(Replace{"cube", "Kubernetes"})));
  EXPECT_TRUE(dictionary.remove(first.id, 2));
  EXPECT_EQ(dictionary.remove(first.id, 2).error(), DictionaryConflict::NotFound);
}

// Refused are an escape sequence, the control character U+0085 and two characters that steer the
// direction of text. Line breaks, tabs, the zero width joiner and Hebrew letters pass. The last
// save can use "sign" again because the refused ones stored nothing.
TEST_F(Rules, HoldNothingThatNobodySees) {
  for (const char* text : {"a\x1b[2J", "a\u0085", "a\u202Ecod", "a\u2066b"}) {
    EXPECT_EQ(dictionary.save({.rule = Phrase{"sign", text}}).error(),
              DictionaryConflict::InvalidRequest);
    EXPECT_EQ(dictionary.save({.rule = Hint{text}}).error(), DictionaryConflict::InvalidRequest);
  }
  EXPECT_TRUE(dictionary.save({.rule = Phrase{"sign", "Anna\r\n\t\u200D\u05D0"}}));
}

// With three hints and a limit of 2, the first page gives two entries and a cursor, the second one
// entry and no cursor, which ends the loop. Pages go by identifier, not by word, and a limit must
// lie from 1 to 100.
TEST_F(Rules, ComeInPages) {
  std::vector<base::Uuid> seen;
  for (const char* word : {"one", "two", "three"}) save({.rule = Hint{word}});
  std::optional<base::Uuid> cursor;
  do {
    const auto page = dictionary.list(cursor, 2);
    ASSERT_TRUE(page);
    for (const auto& entry : page->entries) seen.push_back(entry.id);
    cursor = page->next_cursor;
  } while (cursor);
  EXPECT_EQ(seen.size(), 3u);
  EXPECT_TRUE(std::ranges::is_sorted(seen));
  EXPECT_EQ(dictionary.list({}, 0).error(), DictionaryConflict::InvalidRequest);
  EXPECT_EQ(dictionary.list({}, 101).error(), DictionaryConflict::InvalidRequest);
}

TEST_F(Rules, KeepWhatAWordIsHeardAs) {
  const WordAliases notion = {{"ноушн", true, ""}, {"ношен", false, ""}};
  save({.rule = Hint{"Notion"}, .aliases = notion});
  EXPECT_EQ(last.aliases, notion);
  EXPECT_TRUE(change_last(Hint{"Notion"}).contains(R"("revision":"1")")) << "they stay";
  EXPECT_EQ(last.aliases, notion);

  // Whoever adds the word again doesn't change it.
  EXPECT_TRUE(save({.rule = Hint{"Notion"}, .aliases = WordAliases{notion[0]}}).contains("ноушн"));
  // Without an identifier this counts as adding, and an alias that the stored word lacks is a
  // conflict, not a merge.
  EXPECT_EQ(save({.rule = Hint{"Notion"}, .aliases = WordAliases{{"нотион", true, ""}}}),
            "\"source_occupied\"");

  // One that the user turned down is remembered.
  EXPECT_TRUE(change_last(Hint{"Notion"}, WordAliases{notion[0]}).contains(R"("revision":"2")"));
  EXPECT_EQ(count("dictionary_declined_alias"), 1);
  EXPECT_EQ(dictionary.list({}, 1)->entries.at(0).aliases, WordAliases{notion[0]});

  // Aliases are compared by their keys, so case, a space at the end or ё for е makes duplicates.
  // The refusals don't touch last, so its revision stays current throughout the loop.
  for (const WordAliases& wrong :
       {WordAliases{{"Ноушн", true, ""}, {"ноушн ", true, ""}}, WordAliases(17, {"a", true, ""}),
        WordAliases{{"Ё", true, ""}, {"е", true, ""}}, WordAliases{{"12", true, ""}},
        WordAliases{{"a/b", true, ""}}, WordAliases{{"ab", true, "two words"}}}) {
    EXPECT_EQ(change_last(Hint{"Notion"}, wrong), "\"invalid_request\"");
  }
  EXPECT_EQ(save({.rule = Replace{"a", "b"}, .aliases = notion}), "\"invalid_request\"");

  // They end with the word.
  change_last(Replace{"Notion", "notion"});
  // Turning the hint into a replacement deletes its aliases, though the change itself named none.
  EXPECT_EQ(count("dictionary_word_alias"), 0);
}

}  // namespace
}  // namespace quillvox::dictionary
