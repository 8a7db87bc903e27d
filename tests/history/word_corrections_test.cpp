/*
 * Corrects single words in the text of a dictation and learns dictionary rules from them. A view
 * is opened on one revision of a result; a request names that view, the revision and a span of
 * bytes, and is refused once any of them no longer fits. An applied correction makes a new
 * revision, so requests built earlier go stale. Where a rule for the word already exists, nothing
 * changes until the proposal that comes back is confirmed.
 */
#include "dictation/history/word_corrections.h"

#include "history_fixture.h"

namespace quillvox::history {
namespace {

class Words : public testing::Test {
 protected:
  Words() { EXPECT_TRUE(corrections.open(view, {id, 1}, scope)); }

  // Builds a request against the text as it is now, for the first place where the word occurs. The
  // word has to occur, and it may lie inside another: "netis" is found at bytes 9 to 14, the tail
  // of "kubernetis".
  WordCorrection change(std::string_view word, std::string_view replacement) {
    const std::string text = run.text(now(), ResultVariant::Ready);
    const std::size_t start = text.find(word);
    return {view, now(), start, start + word.size(), std::string(replacement), true};
  }
  results::ResultReference now() { return {id, run.program.results.view(id)->revision.value}; }
  // Turns errors and outcomes alike into one word, so that a test can compare either with a
  // string.
  static std::string kind(const std::expected<state::CorrectionOutcome, ResultError>& outcome) {
    if (!outcome) return std::string(result_error_code(outcome.error()));
    return records::to_value(*outcome).find("kind")->text;
  }
  std::string correct(const WordCorrection& correction) {
    return kind(corrections.correct(correction));
  }

  profile::TemporaryFolder folder;
  Session run{folder.path()};
  const Uuid scope = run.program.store->current_session()->scope();
  const Uuid view = Uuid::random();
  const Uuid id = run.dictate("?", "Ask kubernetis, after 5 cups, о деплое.");
  dictionary::Dictionary dictionary{*run.program.store};
  WordCorrections corrections{*run.program.store, run.program.results, run.history, &dictionary};
};

TEST_F(Words, AreRememberedWhereTheyWereMisspelt) {
  const struct {
    std::string_view word, replacement;
    bool is_learnable;
  } rows[] = {
      {"kubernetis", "Kubernetes", true}, {"netis", "netes", false},  {"cups", "cup", false},
      {"after", "before", false},         {"деплое", "деплоя", true}, {"Ask", "Ask", false}};
  for (const auto& [word, replacement, is_learnable] : rows) {
    EXPECT_EQ(corrections.can_remember(change(word, replacement)), is_learnable) << word;
    // A learnable row would be applied and change the text under the rows after it, so only the
    // refused ones are sent. They leave the revision at 1.
    if (is_learnable) continue;
    EXPECT_EQ(correct(change(word, replacement)), "ineligible") << word;
  }
  EXPECT_EQ(now().revision, 1u);
  EXPECT_EQ(correct(change("kubernetis", "Kubernetes")), "applied");
  EXPECT_EQ(run.found("ask"), "Ask Kubernetes, after 5 cups, о деплое.");
  const auto rules = dictionary.list({}, 10)->entries;
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_EQ(rules[0].rule,
            dictionary::DictionaryRule(dictionary::Replace{"kubernetis", "Kubernetes"}));
}

TEST_F(Words, CountOnlyAsThePageSawThem) {
  WordCorrection correction = change("kubernetis", "Kubernetes");
  correction.end = 1000;
  EXPECT_EQ(correct(correction), "invalid_span");
  // The first such byte belongs to the "о" before the last word, so the span begins in the middle
  // of a character.
  correction = change("\xBE", "?");  // the second half of a letter
  EXPECT_EQ(correct(correction), "invalid_span");
  correction = change("kubernetis", " ");
  EXPECT_EQ(correct(correction), "ineligible");

  correction = change("kubernetis", "Kubernetes");
  // Closing some other view leaves this one open.
  corrections.close(Uuid::random());
  EXPECT_EQ(correct(correction), "applied");
  // The request still names revision 1, while the first call has already made a newer one.
  EXPECT_EQ(correct(correction), "stale_result");
  corrections.close(view);
  // This request names the current revision, but its view is closed.
  EXPECT_EQ(correct(change("Kubernetes", "kubernetis")), "stale_result");

  const Uuid bare = run.dictate("only recognised");
  EXPECT_TRUE(corrections.open(view, {bare, 1}, scope));
  EXPECT_EQ(correct({view, {bare, 1}, 0, 4, "Only"}), "working_copy_required");
  // A view opens only on a revision that exists and under the scope of the session.
  EXPECT_FALSE(corrections.open(view, {bare, 2}, scope));
  EXPECT_FALSE(corrections.open(view, {bare, 1}, Uuid::random()));
}

TEST_F(Words, AskBeforeTheyChangeARule) {
  const auto rule = dictionary.save({.rule = dictionary::Replace{"kubernetis", "K8s"}});
  ASSERT_TRUE(rule);
  const auto ask = [&] {
    const auto outcome = corrections.correct(change("kubernetis", "Kubernetes"));
    EXPECT_EQ(kind(outcome), "rule_conflict");
    // The get throws on any other outcome, so a test can't go on with a made-up proposal.
    return std::get<state::CorrectionRuleConflict>(*outcome);
  };
  const auto first = ask();
  EXPECT_EQ(first.existing_replacement, "K8s");
  EXPECT_EQ(now().revision, 1u);
  EXPECT_EQ(run.files(), run.named_files()) << "nothing is left of the text";
  // Revision 2 doesn't exist yet, so this is refused, and the attempt uses the proposal up: the
  // right numbers come too late in the next call. A new proposal has to be asked for.
  EXPECT_EQ(kind(corrections.confirm(first.proposal_id, 2, 1)), "stale_result");
  EXPECT_EQ(kind(corrections.confirm(first.proposal_id, 1, 1)), "stale_rule") << "asked once";

  const auto second = ask();
  EXPECT_EQ(kind(corrections.confirm(second.proposal_id, 1, 1)), "applied");
  EXPECT_EQ(dictionary.list({}, 10)->entries[0].rule,
            dictionary::DictionaryRule(dictionary::Replace{"kubernetis", "Kubernetes"}));
}

}  // namespace
}  // namespace quillvox::history
