// What the tray's page may do, and when.
#include <gtest/gtest.h>

#include <fstream>

#include "dictation/state/notice_store.h"
#include "shortcut/scripted_coordinator.h"
#include "store/settings/settings_store.h"
#include "support/temporary_folder.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/snapshot_owner.h"
#include "windows/commands/tray_controls.h"

namespace quillvox::commands {
namespace {

// The fixture is itself the TrayControls that the commands are given. What they do to the tray
// shows up in now, opened and ended, where the tests read it.
class TrayCommands : public testing::Test, protected TrayControls {
 protected:
  TrayCommands() {
    EXPECT_TRUE(settings.open());
    app.add(&settings, &snapshot);
    // The explicit types register these two under their interfaces, not under the types of the
    // test objects.
    app.add<job::DictationControl>(&dictation);
    app.add<TrayControls>(this);
  }

  std::optional<TrayShowing> showing() override { return now; }
  // Closing names a session, so a late call for an earlier showing leaves the present one open.
  void close(const base::Uuid& session) override {
    if (now && now->session == session) now.reset();
  }
  void open_main_window(std::string address) override { opened.push_back(address); }
  void quit() override { ended = true; }

  // Folds the answer into one string: "+" or "-" for success or refusal, then the JSON body, as in
  // "+null". The name has to be in the table, since the result of find() is used unchecked.
  std::string call(const std::string& name, const std::string& arguments = "{}") {
    const Answer answer = table.find(name)->run(app, {"dictation_tray"}, arguments);
    return (answer.ok ? "+" : "-") + answer.body;
  }
  // The session is put in quotes but the action goes in as it is, so it must be JSON already.
  // Session S and action {"kind":"quit"} give {"session":"S","action":{"kind":"quit"}}.
  std::string act(const std::string& action, const std::string& session) {
    return call("tray_action", R"({"session":")" + session + R"(","action":)" + action + "}");
  }
  // Needs an open showing. Once an action has closed it, tests must pass a session that they kept.
  std::string act(const std::string& action) { return act(action, now->session.text()); }

  test::TemporaryFolder folder;
  settings::SettingsStore settings{folder.path()};
  test::ScriptedCoordinator dictation;
  SnapshotOwner snapshot{[] { return Snapshot{}; }, [](const Snapshot&) {}};
  std::optional<TrayShowing> now = TrayShowing{.session = base::Uuid::random()};
  std::vector<std::string> opened;
  bool ended = false;
  App app;
  const Commands table = all_commands();
};

TEST_F(TrayCommands, OnlyThePageOfThisShowingCanAct) {
  const std::string earlier = now->session.text();
  EXPECT_EQ(act(R"({"kind":"settings"})"), "+null");
  // An id full of letters, so that its upper-case spelling below is a different text for the same
  // UUID. That spelling is refused, as is the session of the earlier showing.
  now->session = *base::Uuid::parse("abcdefab-cdef-4bcd-8fab-cdefabcdefab");
  EXPECT_EQ(act(R"({"kind":"quit"})", earlier), "-null");
  EXPECT_EQ(act(R"({"kind":"quit"})", "ABCDEFAB-CDEF-4BCD-8FAB-CDEFABCDEFAB"), "-null");
  EXPECT_FALSE(ended);
  EXPECT_EQ(act(R"({"kind":"quit"})"), "+null");
  EXPECT_TRUE(ended);
  EXPECT_FALSE(now);
  // With no showing left, an action is refused and the snapshot is null. The refused "open" also
  // leaves no trace in the list of opened addresses.
  EXPECT_EQ(act(R"({"kind":"open"})", earlier), "-null");
  EXPECT_EQ(call("tray_snapshot"), "+null");
  EXPECT_EQ(opened, std::vector<std::string>{"#settings"});
}

TEST_F(TrayCommands, TheLanguageChangesBetweenDictations) {
  EXPECT_EQ(act(R"({"kind":"language","language":"ru"})"), "+null");
  EXPECT_TRUE(call("tray_snapshot").contains(R"("language":"ru")"));
  // From here on a dictation runs. The change is refused and the stored language stays "ru".
  EXPECT_TRUE(dictation.start({}));
  EXPECT_EQ(act(R"({"kind":"language","language":"en"})"), "-null");
  EXPECT_EQ(settings.get_settings()->selected_language, "ru");
}

TEST_F(TrayCommands, ADictationIsEndedByItsOwnNumber) {
  const auto started = dictation.start({});
  ASSERT_TRUE(started);
  const std::string job = std::to_string(started->generation.value);
  EXPECT_TRUE(call("tray_snapshot").contains(R"("job":")" + job + R"(","phase":"opening")"));
  // For generation 1 this sends "01", which is the same number but not the same text, and is
  // refused. The extra field after it is reported as an error, not passed over. Neither attempt
  // closes the page; the exact number does.
  EXPECT_EQ(act(R"({"kind":"stop","job":"0)" + job + "\"}"), "-null");
  EXPECT_TRUE(act(R"({"kind":"stop","also":1,"job":")" + job + "\"}").contains("unknown field"));
  EXPECT_TRUE(now);
  EXPECT_EQ(act(R"({"kind":"stop","job":")" + job + "\"}"), "+null");
  EXPECT_FALSE(now);
}

TEST_F(TrayCommands, TheSettingFollowsTheStartWithTheDesktop) {
  // Leads the autostart entry into the temporary folder, so the test leaves the real one of the
  // desktop alone. It has to be set before the first command looks for it.
  setenv("XDG_CONFIG_HOME", folder.path().c_str(), 1);
  state::NoticeStore notices([](const state::NoticesChanged&) {});
  app.add(&notices);
  const auto entry = folder / "autostart" / "quillvox.desktop";
  EXPECT_EQ(call("change_autostart_setting", R"({"enabled":true})"), "+null");
  EXPECT_TRUE(std::filesystem::exists(entry));
  EXPECT_TRUE(settings.get_settings()->autostart_enabled);

  // Now the entry holds something else. Switching off fails, the setting stays on as the entry
  // still exists, and one notice appears. The quote in the expected text belongs to the JSON
  // string.
  std::ofstream(entry) << "[Desktop Entry]\nExec=sh\n";
  EXPECT_TRUE(call("change_autostart_setting", R"({"enabled":false})").starts_with("-\"Another"));
  EXPECT_TRUE(settings.get_settings()->autostart_enabled);
  EXPECT_EQ(notices.active().size(), 1);

  std::filesystem::remove(entry);
  // With the entry already gone, switching off succeeds and takes the notice away.
  EXPECT_EQ(call("change_autostart_setting", R"({"enabled":false})"), "+null");
  EXPECT_FALSE(settings.get_settings()->autostart_enabled);
  EXPECT_TRUE(notices.active().empty());
}

}  // namespace
}  // namespace quillvox::commands
