// What the program learns from the user's corrections.
#include "text/dictionary/learning.h"
#include "profile/profile_fixture.h"
#include "text/dictionary/correction_pair.h"
#include "text/dictionary/rules.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;

TEST(CorrectionPair, IsOneMisheardWord) {
  // Many rows differ from a neighbour in one detail that turns the answer round: a second blank,
  // other punctuation, a capital at the beginning of the text. The word "password" rules out a
  // correction in its own sentence, but not behind a full stop or a line break. Two corrected
  // words at once give nothing, and neither does a mere ending, as in "render" and "renders".
  const struct {
    std::string delivered, corrected, pair;  // "source|replacement", or nothing
  } rows[] = {
      {"see you on git hub tomorrow", "see you on GitHub tomorrow", "git hub|GitHub"},
      {"run kuber netes", "run Kubernetes", ""},
      {"run Kuber netes", "run Kubernetes", "Kuber netes|Kubernetes"},
      {"we deploy with kubernetis today", "we deploy with kubernetes today",
       "kubernetis|kubernetes"},
      {"kubernetis and gitlub", "kubernetes and gitlab", ""},
      {"a  gitlub", "a gitlab", ""},
      {"on gitlub, now", "on GitLab, now", "gitlub|GitLab"},
      {"on gitlub, now", "on GitLab; now", ""},
      {"my password is gitlub", "my password is gitlab", ""},
      {"my password is long. On gitlub", "my password is long. On gitlab", "gitlub|gitlab"},
      {"my password\ngitlub", "my password\ngitlab", "gitlub|gitlab"},
      {"add 5 cups", "add 5 caps", ""},
      {"berlin is far", "Berlin is far", ""},
      {"so berlin is far", "so Berlin is far", "berlin|Berlin"},
      {"(iphone)", "(iPhone)", "iphone|iPhone"},
      {"на гитхаб", "на GitHub", "гитхаб|GitHub"},
      {"на гитхаб", "на github", ""},
      {"через эй пи ай", "через API", "эй пи ай|API"},
      {"через эй пи", "через API", ""},
      {"через эй  пи ай", "через API", ""},
      {"в постгре эс кью эл", "в PostgreSQL", "постгре эс кью эл|PostgreSQL"},
      {"это стол", "это стола", ""},
      {"we render", "we renders", ""},
      {"a cat", "a Kat", ""},
      {"we are able", "we are unable", ""},
      {"same", "same", ""},
  };
  for (const auto& [delivered, corrected, expected] : rows) {
    const auto pair = learn_pair_from_correction(delivered, corrected);
    // No pair becomes an empty string, so one comparison covers both outcomes.
    EXPECT_EQ(pair ? pair->source + "|" + pair->replacement : "", expected) << delivered;
  }
}

// Works on the store without opening a dictionary, so there are no starter rules and the words
// counted are those that a test has brought in.
class Learning : public testing::Test {
 protected:
  template <class Body>
  auto in_profile(Body body) {
    return *store->write([&](Sqlite& db) { return body(db); });
  }
  // Reports the current pair as corrected in the given dictation. It reads the member at the time
  // of the call, so a test can assign another pair in between. The inner star unwraps the outcome
  // of learning; what remains is the alias, or nothing if none was learned.
  std::optional<LearnedAlias> correct(const base::Uuid& dictation) {
    return in_profile([&](Sqlite& db) { return *learn_correction_pair(db, dictation, pair); });
  }
  std::size_t words() {
    return in_profile([](Sqlite& db) { return read_all_dictionary_entries(db).size(); });
  }

  profile::TemporaryFolder folder;
  std::unique_ptr<profile::AccessStore> store = profile::open_store(folder.path());
  CorrectionPair pair = {"kubernetis", "kubernetes"};
  const base::Uuid first = base::Uuid::random(), second = base::Uuid::random();
};

TEST_F(Learning, TakesTwoDictations) {
  EXPECT_FALSE(correct(first));
  // The same dictation again counts once, however often it is corrected. It takes a second one to
  // learn the word.
  EXPECT_FALSE(correct(first));
  const auto learned = correct(second);
  ASSERT_TRUE(learned);
  // Nobody had entered the word, so learning has made it, along with the alias.
  const auto word = in_profile([](Sqlite& db) { return *find_hint(db, "kubernetes"); });
  EXPECT_TRUE(word.learned && word.enabled);
  EXPECT_EQ(word.aliases, (WordAliases{{"kubernetis", true, ""}}));

  const auto undo = [&] {
    return in_profile([&](Sqlite& db) { return *undo_learned_alias(db, *learned); });
  };
  // Undoing takes the word away too, as it came with the alias. A second undo finds nothing and
  // says so.
  EXPECT_TRUE(undo());
  EXPECT_EQ(words(), 0u);
  EXPECT_FALSE(undo());
}

TEST_F(Learning, AddsToAWordThatIsThere) {
  in_profile([](Sqlite& db) {
    // Here the word is the user's own and already has an alias, so learning may only add to it,
    // and undoing may only take its own alias back.
    return save_rule(db, {.rule = Hint{"kubernetes"}, .aliases = WordAliases{{"kuber", true, ""}}})
        .has_value();
  });
  EXPECT_FALSE(correct(first));
  const auto learned = correct(second);
  ASSERT_TRUE(learned);
  EXPECT_FALSE(correct(base::Uuid::random())) << "it is known";
  EXPECT_TRUE(in_profile([&](Sqlite& db) { return *undo_learned_alias(db, *learned); }));
  const auto word = in_profile([](Sqlite& db) { return *find_hint(db, "kubernetes"); });
  EXPECT_EQ(word.aliases, (WordAliases{{"kuber", true, ""}}));
}

TEST_F(Learning, NothingThatTheUserDoesNotWant) {
  const auto save = [&](const RuleChange& change) {
    in_profile([&](Sqlite& db) { return save_rule(db, change).has_value(); });
  };
  // The user already has a rule for what was heard, and that one wins.
  save({.rule = Replace{"kubernetis", "K8s"}});
  EXPECT_FALSE(correct(first));
  EXPECT_FALSE(correct(second));
  pair = {"gitlub", "gitlab"};
  // The word to be learned is there but switched off, and corrections must not bring it back.
  save({.rule = Hint{"gitlab"}, .enabled = false});
  EXPECT_FALSE(correct(first));
  EXPECT_FALSE(correct(second));
  pair = {"notoin", "notion"};
  // Notes the first of the two dictations, then learning is switched off before the second.
  EXPECT_FALSE(correct(first));
  // The comma gives the body a plain true to return, whatever set_word_learning yields.
  in_profile([](Sqlite& db) { return set_word_learning(db, false), true; });
  EXPECT_FALSE(correct(second));
  in_profile([](Sqlite& db) { return set_word_learning(db, true), true; });
  // If the first dictation were still remembered, this one would be the second and teach the word.
  EXPECT_FALSE(correct(second)) << "what was noted before is forgotten";
}

}  // namespace
}  // namespace quillvox::dictionary
