// The commands of the page "Words".
#include <gtest/gtest.h>

#include "profile/profile_fixture.h"
#include "text/dictionary/dictionary.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/main_window_controls.h"

namespace quillvox::commands {
namespace {

// Takes one rule through its whole life on a real store. The commands run straight from the table,
// without the dispatcher's window check.
TEST(DictionaryCommands, SaveListAndRemove) {
  const profile::TemporaryFolder folder;
  const auto store = profile::open_store(folder.path());
  dictionary::Dictionary dictionary(*store);
  App app;
  const Commands table = all_commands();
  const auto call = [&](const std::string& name, const std::string& arguments) {
    const Answer answer = table.find(name)->run(app, {"main"}, arguments);
    return (answer.ok ? "+" : "-") + answer.body;
  };
  // No dictionary has been added to the App yet, which the page sees as a storage error.
  EXPECT_EQ(call("list_rules", R"({"cursor":null,"limit":30})"), "-\"storage\"");
  app.add(&dictionary);

  const std::string rule = R"("rule":{"kind":"phrase","source":"Sign off","replacement":"Yours "})";
  const std::string saved =
      call("save_rule", R"({"id":null,)" + rule + R"(,"enabled":true,"expectedRevision":null})");
  // The new id isn't known beforehand, so the text before and after it is compared.
  EXPECT_TRUE(saved.starts_with(R"(+{"id":")") &&
              saved.ends_with(R"(","revision":"1","enabled":true,"learned":false,)" + rule + "}"))
      << saved;
  // A listed entry has the same JSON as the answer to saving it, here without its leading sign.
  EXPECT_EQ(call("list_rules", R"({"cursor":null,"limit":30})"),
            R"(+{"entries":[)" + saved.substr(1) + R"(],"nextCursor":null})");

  // The sign and {"id":" take 8 characters, and the text of a Uuid is 36 long.
  const std::string id = saved.substr(8, 36);
  const auto remove = [&](const std::string& revision) {
    return call("remove_rule", R"({"id":")" + id + R"(","expectedRevision":")" + revision + "\"}");
  };
  // A revision is plain decimal text without sign or leading zero. The last one is 2^64, one more
  // than 64 bits can hold.
  for (const char* revision : {"01", "+1", "", "18446744073709551616"}) {
    EXPECT_EQ(remove(revision), "-\"invalid_request\"") << revision;
  }
  // The largest 64-bit number is well formed, so it gets as far as the comparison with the stored
  // revision 1. The rule survives the refusal, and the next call removes it.
  EXPECT_EQ(remove("18446744073709551615"), "-\"stale_revision\"");
  EXPECT_EQ(remove("1"), "+null");

  EXPECT_EQ(call("save_rule", R"({"rule":{"kind":"hint","text":"a","more":1},"enabled":true})"),
            "-\"invalid_request\"");
}

TEST(DictionaryCommands, AskForAFile) {
  // Plays the window and its file dialog: it notes the name that was proposed and returns the path
  // set by the test. An empty path is a user who chose nothing.
  struct User final : MainWindowControls {
    void show_main_window() override {}
    bool is_maximized() override { return false; }
    void act(commands::WindowAction) override {}
    std::optional<std::filesystem::path> choose_file(
        const std::optional<std::string>& new_name) override {
      offered = new_name;
      return chosen;
    }
    std::optional<std::string> offered;
    std::optional<std::filesystem::path> chosen;
  } user;
  const profile::TemporaryFolder folder;
  const auto store = profile::open_store(folder.path());
  dictionary::Dictionary dictionary(*store);
  App app;
  app.add(&dictionary);
  // The interface is named because the App would otherwise file the part under User, where the
  // commands don't look.
  app.add<MainWindowControls>(&user);
  const Commands table = all_commands();
  const auto call = [&](const std::string& name) {
    return table.find(name)->run(app, {"main"}, "{}").body;
  };

  // Choosing nothing is an answer of false, not an error.
  EXPECT_EQ(call("export_dictionary"), "false");
  EXPECT_EQ(user.offered, "Quillvox.json");
  // The ending must be json, in capitals or not.
  user.chosen = folder / "words.txt";
  EXPECT_EQ(call("export_dictionary"), "\"invalid_request\"");
  user.chosen = folder / "words.JSON";
  EXPECT_EQ(call("export_dictionary"), "true");
  // Reads the file that the export has just written, since chosen still names it. For opening, no
  // name is proposed.
  EXPECT_EQ(call("import_dictionary"), "true");
  EXPECT_EQ(user.offered, std::nullopt);
}

}  // namespace
}  // namespace quillvox::commands
