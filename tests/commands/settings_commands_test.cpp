// The commands that change settings, on real stores.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <future>

#include "dictation/history/history.h"
#include "results/results_fixture.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/dispatcher.h"
#include "windows/commands/snapshot_owner.h"

namespace quillvox::commands {
namespace {

// As on a full disk, and for root, too.
class NoRoomForFiles {
 public:
  NoRoomForFiles() {
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit none{0, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
  }
  ~NoRoomForFiles() { setrlimit(RLIMIT_FSIZE, &before_); }

 private:
  rlimit before_{};
};

class SettingsCommands : public testing::Test {
 protected:
  SettingsCommands() {
    EXPECT_TRUE(settings.open());
    app.add(&settings, &product, &policy, &history, &snapshot);
  }

  // "+" or "-" and the JSON.
  std::string call(const std::string& name, const std::string& arguments = "{}") {
    const Answer answer = table.find(name)->run(app, {"main"}, arguments);
    return (answer.ok ? "+" : "-") + answer.body;
  }
  std::string file() const {
    std::ifstream stream(folder / "settings_store.json", std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  std::string member(std::string_view key) const {
    const auto document = records::parse(file()).value();
    return records::to_json(*document.find("settings")->find(key));
  }

  profile::TemporaryFolder folder;
  results::Program program{folder.path()};
  settings::SettingsStore settings{folder.path()};
  settings::ProductSettingsOwner product{settings};
  settings::HistoryPolicyOwner policy{settings, *program.store};
  history::History history{*program.store, program.results, policy};
  SnapshotOwner snapshot{[] { return Snapshot{}; }, [](const Snapshot&) {}};
  App app;
  const Commands table = all_commands();
};

TEST_F(SettingsCommands, ChangeTheFileOrAnswerAnError) {
  const struct {
    std::string command, arguments, key, value;
  } rows[] = {
      {"change_selected_language_setting", R"({"language":"ru"})", "selected_language", "\"ru\""},
      {"change_app_language_setting", R"({"language":"en"})", "app_language", "\"en\""},
      {"change_app_language_setting", R"({"language":""})", "app_language", "\"\""},
      {"change_theme_setting", R"({"theme":"dark"})", "theme", "\"dark\""},
      {"change_theme_setting", R"({"theme":"Dark"})", "theme", "\"system\""},
      {"change_mute_while_recording_setting", R"({"enabled":true})", "mute_while_recording",
       "true"},
      // The cue at the end follows the other one, until one of them is set alone.
      {"change_audio_feedback_setting", R"({"enabled":true})", "audio_feedback_end", "null"},
      {"change_recording_cue_setting", R"({"atEnd":false,"enabled":false})", "audio_feedback",
       "false"},
      {"get_app_settings", "{}", "audio_feedback_end", "true"},
      {"change_audio_feedback_setting", R"({"enabled":true})", "audio_feedback_end", "null"},
      {"change_recording_cue_setting", R"({"atEnd":true,"enabled":false})", "audio_feedback_end",
       "false"},
      {"get_app_settings", "{}", "audio_feedback", "true"},
      {"complete_onboarding", "{}", "onboarding_completed", "true"},
  };
  for (const auto& [command, arguments, key, value] : rows) {
    EXPECT_EQ(call(command, arguments)[0], '+') << command;
    EXPECT_EQ(member(key), value) << command << arguments;
  }
  EXPECT_TRUE(call("get_app_settings").contains(R"("app_language":"en-US")"))
      << "the pages get the language that an empty setting stands for";

  const std::string before = file();
  const NoRoomForFiles full_disk;
  for (const auto& [command, arguments, key, value] : rows) {
    if (command.starts_with("change_")) {
      EXPECT_EQ(call(command, arguments), "-\"settings_storage\"") << command;
    }
  }
  EXPECT_EQ(call("complete_onboarding"), "-\"storage\"");
  EXPECT_EQ(call("set_history_policy", R"({"enabled":true,"retention":7})"),
            "-\"history_policy_write\"");
  EXPECT_EQ(call("product_settings_patch",
                 R"({"patch":{"textStyle":"business"},"expectedRevision":"0"})"),
            R"(-{"code":"storage"})");
  EXPECT_EQ(file(), before);
}

TEST_F(SettingsCommands, ProductSettingsNameWhatTheySaw) {
  const std::string patch = R"({"patch":{"indicatorPosition":"top-left"},"expectedRevision":"0"})";
  EXPECT_TRUE(call("product_settings_patch", patch).starts_with(R"(+{"revision":"1",)"));
  EXPECT_EQ(call("product_settings_patch", patch), R"(-{"code":"stale_revision"})");
  EXPECT_EQ(call("product_settings_patch", R"({"patch":{},"expectedRevision":"1"})"),
            R"(-{"code":"invalid_patch"})");
  EXPECT_EQ(call("product_settings_patch", R"({"patch":{"place":1},"expectedRevision":"1"})"),
            R"(-{"code":"malformed"})");
}

TEST_F(SettingsCommands, AShorterTimeTakesOldTextsAtOnce) {
  EXPECT_TRUE(call("set_history_policy", R"({"enabled":true,"retention":null})")
                  .contains(R"("enabled":true,"retentionDays":null)"));
  auto text = program.recognise("eight days old");
  text.archive = [&](base::Sqlite& db, const auto& it) { return history.keep(db, it); };
  (void)program.store->write([&](base::Sqlite& db) {
    settings::record_capture_policy(db, policy.snapshot(), results::operation_of(text.original));
  });
  ASSERT_TRUE(program.publish(text));
  (void)program.store->write([](base::Sqlite& db) {
    db.run(
        "UPDATE history_entry SET created_at = strftime('%Y-%m-%dT00:00:00.000000000Z', "
        "created_at, '-8 days')");
  });
  ASSERT_TRUE(std::filesystem::exists(program.file(text.original)));

  EXPECT_EQ(call("set_history_policy", R"({"enabled":true,"retention":0})"),
            "-\"history_policy_write\"");
  EXPECT_TRUE(call("set_history_policy", R"({"enabled":true,"retention":7})")
                  .contains(R"("retentionDays":7)"));
  EXPECT_FALSE(std::filesystem::exists(program.file(text.original)));

  EXPECT_EQ(call("set_without_saving", R"({"enabled":true})"), "+null");
  EXPECT_TRUE(call("history_policy_snapshot").contains(R"("withoutSaving":true)"));
}

// Nothing else may be called: a new command joins this list.
TEST(AllCommands, RunForTheirWindowsAlone) {
  const struct {
    std::string_view runs, refused, names;  // for the rest the command doesn't exist
  } rows[] = {
      {"main recording_overlay", "dictation_tray",
       "begin_dictation stop_capture cancel_capture cancel_operation request_original "
       "product_snapshot product_settings_patch history_policy_snapshot set_history_policy "
       "change_selected_language_setting complete_onboarding show_main_window_command "
       "dismiss_overlay_notice get_windows_microphone_permission_status get_app_settings "
       "get_active_notices dismiss_notice get_available_microphones "
       "open_microphone_privacy_settings read_result result_snapshot last_result "
       "confirm_ordinary_paste ordinary_result_copied copy_result query_history "
       "export_history delete_history_entry clear_history list_rules save_rule remove_rule "
       "word_learning_enabled set_word_learning "
       "export_result undo_result_edit ensure_working_copy "
       "word_correction_candidate correct_result_word confirm_rule "
       "change_autostart_setting preparation_snapshot prepare_product confirm_preparation "
       "cancel_preparation copy_preparation_diagnostic"},
      {"main", "recording_overlay dictation_tray",
       "change_theme_setting change_app_language_setting change_spoken_languages_setting "
       "change_audio_feedback_setting "
       "change_recording_cue_setting change_mute_while_recording_setting set_without_saving "
       "list_recoveries preview_recovery_audio discard_recording is_window_maximized "
       "window_action export_dictionary import_dictionary damaged_words_file history_totals "
       "read_history_audio "
       "delete_history_audio set_history_audio history_audio_status transcribe_history_audio "
       "change_binding reset_binding start_tamsel_keys_recording stop_tamsel_keys_recording "
       "suspend_all_bindings resume_all_bindings "
       "get_selected_microphone set_selected_microphone get_dictation_mouse set_dictation_mouse "
       "capture_dictation_mouse cancel_dictation_mouse_capture ask_for_desktop_keys ask_to_type "
       "stop_typing "
       "start_microphone_test stop_microphone_test open_trial_context close_trial_context "
       "trial_host_epoch trial_host_layout trial_host_example trial_host_traverse "
       "begin_trial_dictation trial_host_join_completion ack_tray_open_last "
       "open_word_correction_view close_word_correction_view "
       "recover_recording read_recovery_part copy_recovery_part export_recovery_part "
       "draft_focus dictation_page_focus draft_target draft_inserted "
       "arm_result_replay cancel_result_replay edit_history_text choose_new_file "
       "auth_begin auth_resend auth_verify_code auth_cancel auth_sign_out_preview auth_sign_out "
       "transcribe_file choose_media_files get_history_entries "
       "retry_history_entry_transcription cancel_history_entry_transcription "
       "start_preparation_v7 pause_preparation resume_preparation confirm_download_v7 "
       "desktop_update "
       "recognition_report_preview submit_recognition_report list_recognition_reports "
       "delete_recognition_report corpus_status diagnostics_status set_corpus_consent "
       "set_diagnostics_consent"},
      {"recording_overlay", "main dictation_tray",
       "dictation_copy_surface dictation_indicator_action dictation_learning_action "
       "user_is_in_terminal"},
      {"dictation_tray", "", "tray_snapshot tray_action"},
      {"", "dictation_tray",
       "toggle_history_entry_saved get_audio_file_path update_history_limit "
       "update_recording_retention_period get_language_status"},
  };
  setenv("PATH", "", 1);  // no program shall open its window
  const Commands table = all_commands();
  App app;
  Dispatcher dispatcher(table, app);
  const auto answer = [&](const std::string& window, const std::string& name) {
    std::promise<std::string> body;
    dispatcher.call({window}, name, "{}", [&](const Answer& got) { body.set_value(got.body); });
    return body.get_future().get();
  };
  for (const auto& [name, command] : table.all()) {
    const auto row = std::ranges::find_if(rows, [&](const auto& each) {
      return (" " + std::string(each.names) + " ").contains(" " + name + " ");
    });
    ASSERT_NE(row, std::end(rows)) << name << " is in no row";
    // Some say the same to a wrong window as without their part of the core.
    if (command.refusals.window == command.refusals.service) continue;
    for (const std::string window : {"main", "recording_overlay", "dictation_tray"}) {
      const std::string got = answer(window, name);
      const bool refused = got == command.refusals.window || got == Refusals().window;
      const bool unknown = got == "\"Command " + name + " not found\"";
      EXPECT_EQ(!refused && !unknown, row->runs.contains(window)) << window << " " << name << got;
      EXPECT_EQ(refused, row->refused.contains(window)) << window << " " << name << got;
    }
  }
}

}  // namespace
}  // namespace quillvox::commands
