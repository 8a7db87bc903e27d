// The commands that find and remove past dictations, on real stores.
#include <gtest/gtest.h>

#include "dictation/history/history.h"
#include "results/results_fixture.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {
namespace {

// Runs the history commands straight from the table, on stores in a temporary folder. dictate()
// makes the entries that the commands then find, change or remove.
class HistoryCommands : public testing::Test {
 protected:
  HistoryCommands() {
    EXPECT_TRUE(settings.open());
    app.add(&history);
  }

  // "+" or "-" and the JSON.
  std::string call(const std::string& name, const std::string& arguments) {
    const Answer answer = table.find(name)->run(app, {"main"}, arguments);
    return (answer.ok ? "+" : "-") + answer.body;
  }
  // Takes the members without braces, so a test writes just "limit":2.
  std::string query(const std::string& members) {
    return call("query_history", R"({"query":{)" + members + "}}");
  }
  void dictate(const std::string& text) {
    auto dictation = program.recognise(text);
    // publish() calls this with its database, which turns the published result into a history
    // entry as well.
    dictation.archive = [&](base::Sqlite& db, const auto& it) { return history.keep(db, it); };
    ASSERT_TRUE(program.publish(dictation));
  }

  // The order counts: the stores need the folder, the policy needs the settings and the store, and
  // the history needs the policy. They are destroyed in reverse.
  profile::TemporaryFolder folder;
  results::Program program{folder.path()};
  settings::SettingsStore settings{folder.path(), {.installed = true}};
  settings::HistoryPolicyOwner policy{settings, *program.store};
  history::History history{*program.store, program.results, policy};
  App app;
  const Commands table = all_commands();
};

TEST_F(HistoryCommands, PagesFollowEachOther) {
  // The newest comes first, so a page of two holds "three" and "two words", and "one" is left for
  // the next page.
  for (const char* text : {"one", "two words", "three"}) dictate(text);
  const std::string first = query(R"("limit":2)");
  const auto page = records::parse(first.substr(1)).value();
  const auto& entries = page.find("entries")->members;
  // Stops the test here, as entries[1] is read below.
  ASSERT_EQ(entries.size(), 2u);
  const auto second = records::to_json(entries[1].value);
  EXPECT_TRUE(second.contains(R"("revision":"1")")) << second;
  EXPECT_TRUE(second.contains(R"("appLabel":null,"preview":"two words","wordCount":2,)"
                              R"("delivery":"saved","reported":false)"))
      << second;
  // The cursor goes back as the JSON it came in. The last page has null in its place.
  const std::string cursor = records::to_json(*page.find("nextCursor"));
  const std::string rest = query(R"("search":null,"limit":2,"cursor":)" + cursor);
  EXPECT_TRUE(rest.contains(R"("preview":"one")")) << rest;
  EXPECT_FALSE(rest.contains("two words")) << rest;
  EXPECT_TRUE(rest.ends_with(R"("nextCursor":null})")) << rest;

  const std::string id = entries[1].value.find("id")->text;
  const std::string entry = R"({"id":")" + id + R"("})";
  EXPECT_EQ(call("delete_history_entry", entry), "+null");
  // The entry is gone, so deleting it again is an error and not a silent success.
  EXPECT_EQ(call("delete_history_entry", entry), R"(-"not_found")");
  EXPECT_FALSE(query(R"("limit":9)").contains(id));
  EXPECT_EQ(call("clear_history", "{}"), "+null");
  EXPECT_EQ(query(R"("limit":9)"), R"(+{"entries":[],"nextCursor":null})");
}

// Each step makes a new revision: the dictation is 1, the correction 2 and the undo 3. Undoing
// brings back the old text, not the old number.
TEST_F(HistoryCommands, ACorrectionCanBeUndone) {
  dictate("the pare");
  const std::string id = program.results.last_result_view().value()->id.text();
  EXPECT_EQ(call("edit_history_text", R"({"id":")" + id + R"(","revision":"1","text":"the park"})"),
            "+null");
  const auto edited = program.results.last_result_view().value();
  EXPECT_EQ(edited->preview, "the park");
  // The undo has to name the revision it saw and the token that came with the correction.
  const std::string undo = R"({"resultId":")" + id + R"(","expectedRevision":"2","undoToken":")" +
                           edited->undo->token.text() + R"("})";
  const std::string undone = call("undo_result_edit", undo);
  EXPECT_TRUE(undone.contains(R"("revision":"3","effectiveVariant":"ready","hasReady":true)"))
      << undone;
  EXPECT_TRUE(undone.contains(R"("preview":"the pare","undo":null)")) << undone;
  // The same request still names revision 2, while the result is at 3 by now.
  EXPECT_EQ(call("undo_result_edit", undo), R"(-"stale_revision")");
}

TEST_F(HistoryCommands, BadQueriesHaveTheirAnswers) {
  const std::string id = "0a1b2c3d-0000-4000-8000-000000000001";
  // A limit runs from 1 to 100, and both neighbours of that range are refused. Times that can't be
  // read are an "invalid_span", also inside a cursor, whereas a malformed id in a cursor counts as
  // "not_found".
  const struct {
    std::string members, answer;
  } rows[] = {
      {R"("limit":100)", R"(+{"entries":[],"nextCursor":null})"},
      {R"("limit":0)", R"(-"invalid_span")"},
      {R"("limit":101)", R"(-"invalid_span")"},
      {R"("limit":1,"from":"yesterday")", R"(-"invalid_span")"},
      {R"("limit":1,"cursor":{"createdAt":"x","id":")" + id + "\"}", R"(-"invalid_span")"},
      {R"("limit":1,"cursor":{"createdAt":"2026-01-01T00:00:00Z","id":"0A"})", R"(-"not_found")"},
  };
  for (const auto& [members, answer] : rows) EXPECT_EQ(query(members), answer) << members;
  // A missing or unknown field is reported by name within a longer message, so only that part is
  // compared.
  EXPECT_TRUE(query("").contains("missing field `limit`")) << query("");
  EXPECT_TRUE(query(R"("limit":1,"page":2)").contains("unknown field `page`"));
  EXPECT_EQ(call("delete_history_entry", R"({"id":")" + id + R"("})"), R"(-"not_found")");
  // Without the history in the App, the same query gets an answer of its own.
  app.remove<history::History>();
  EXPECT_EQ(query(R"("limit":1)"), R"(-"history_unavailable")");
}

}  // namespace
}  // namespace quillvox::commands
