// The commands that change settings, on real stores.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <future>
#include <sstream>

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
  // As long as this object lives, the process can't write to regular files, because the size limit
  // is zero. That covers the settings file and the databases alike; reading still works.
  NoRoomForFiles() {
    // A write beyond the limit raises SIGXFSZ, which by default ends the process. Once the signal
    // is ignored, the write fails with an error that the program can report.
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &before_);
    // Just the soft limit drops to zero. A process without privileges can't raise its hard limit
    // again, so lowering that one would keep the destructor from restoring the old state.
    const rlimit none{0, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &none);
  }
  // Also runs when a failed assertion leaves the test early. Otherwise later tests in the same
  // process couldn't write their files.
  ~NoRoomForFiles() { setrlimit(RLIMIT_FSIZE, &before_); }

 private:
  rlimit before_{};
};

// Runs the settings commands on real stores and then reads the saved file, so a change that stayed
// in memory wouldn't pass. The commands come straight from the table without the dispatcher's
// window check, which is why those closed to all windows can run here, too.
class SettingsCommands : public testing::Test {
 protected:
  SettingsCommands() {
    EXPECT_TRUE(settings.open());
    app.add(&settings, &product, &policy, &history, &snapshot);
  }

  // "+" or "-" and the JSON.
  std::string call(const std::string& name, const std::string& arguments = "{}") {
    // The sign is in front even of an empty body, so a test may look at the first character
    // without checking the length.
    const Answer answer = table.find(name)->run(app, {"main"}, arguments);
    return (answer.ok ? "+" : "-") + answer.body;
  }
  std::string file() const {
    // Read as bytes, since one test compares the whole file before and after failed writes.
    std::ifstream stream(folder / "settings_store.json", std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  // Reads the file anew at each call and returns the value as JSON, so a text has its quotes:
  // "dark" comes back with them, true and null without. The key must be in the file, as the found
  // member is used at once.
  std::string member(std::string_view key) const {
    const auto document = records::parse(file()).value();
    return records::to_json(*document.find("settings")->find(key));
  }

  // Each member is built from those above it, so the order of these lines matters. Destruction
  // goes the other way round, and the folder goes last.
  profile::TemporaryFolder folder;
  results::Program program{folder.path()};
  settings::SettingsStore settings{folder.path()};
  settings::ProductSettingsOwner product{settings};
  settings::HistoryPolicyOwner policy{settings, *program.store};
  history::History history{*program.store, program.results, policy};
  // The commands need an owner of snapshots in the App. This one makes empty snapshots and drops
  // what it is told to publish, as no test here looks at them.
  SnapshotOwner snapshot{[] { return Snapshot{}; }, [](const Snapshot&) {}};
  App app;
  const Commands table = all_commands();
};

// Each row runs a command and then names a key of the saved file with the JSON expected there. The
// key isn't always the one the command is named after: setting one cue can change what is stored
// for the other. Rows with get_app_settings change nothing and just look at a second key.
TEST_F(SettingsCommands, ChangeTheFileOrAnswerAnError) {
  // The rows share one store and run in order. Turning both cues on stores null for the end, which
  // means that it follows the start. Turning the start off alone writes the end out as true, the
  // value it had until then. Turning both on again brings back null. Then the end goes off alone,
  // and the start stays true.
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

      // Those that no window changes. Another text stands for the usual one.
      {"change_paste_method_setting", R"({"method":"shift_insert"})", "paste_method",
       "\"shift_insert\""},
      {"change_paste_method_setting", R"({"method":"Ctrl_V"})", "paste_method", "\"ctrl_v\""},
      {"change_clipboard_handling_setting", R"({"handling":"copy_to_clipboard"})",
       "clipboard_handling", "\"copy_to_clipboard\""},
      {"change_auto_submit_key_setting", R"({"key":"ctrl_enter"})", "auto_submit_key",
       "\"ctrl_enter\""},
      {"change_auto_submit_setting", R"({"enabled":true})", "auto_submit", "true"},
      {"change_typing_tool_setting", R"({"tool":"xdotool"})", "typing_tool", "\"xdotool\""},
      {"change_sound_theme_setting", R"({"theme":"pop"})", "sound_theme", "\"pop\""},
      {"change_sound_theme_setting", R"({"theme":"bell"})", "sound_theme", "\"marimba\""},
      {"change_audio_feedback_volume_setting", R"({"volume":1.5})", "audio_feedback_volume", "1.5"},
      {"change_overlay_position_setting", R"({"position":"top"})", "overlay_position", "\"top\""},
      {"change_overlay_position_setting", R"({"position":"none"})", "overlay_position",
       "\"bottom\""},
      {"change_paste_delay_ms_setting", R"({"ms":0})", "paste_delay_ms", "0"},
      {"change_paste_delay_after_ms_setting", R"({"ms":18446744073709551615})",
       "paste_delay_after_ms", "18446744073709551615"},
      {"change_reliable_paste_setting", R"({"enabled":true})", "reliable_paste", "true"},
      {"change_append_trailing_space_setting", R"({"enabled":true})", "append_trailing_space",
       "true"},
      {"change_external_script_path_setting", R"({"path":null})", "external_script_path", "null"},
      {"change_chinese_script_setting", R"({"script":"traditional_hk"})", "chinese_script",
       "\"traditional_hk\""},
      {"change_language_detection_setting", R"({"mode":"always"})", "language_detection",
       "\"always\""},
      {"change_language_detection_window_setting", R"({"secs":0})",
       "language_detection_window_secs", "2"},
      {"change_language_detection_window_setting", R"({"secs":4294967295})",
       "language_detection_window_secs", "30"},
      {"change_translate_to_english_setting", R"({"enabled":true})", "translate_to_english",
       "true"},
      {"change_transcribe_accelerator_setting", R"({"accelerator":"cpu"})",
       "transcribe_accelerator", "\"cpu\""},
      {"change_transcribe_gpu_device", R"({"device":"gpu"})", "transcribe_gpu_device", "\"gpu\""},
      {"change_transcribe_gpu_device", R"({"device":null})", "transcribe_gpu_device", "null"},
      {"change_vad_backend_setting", R"({"backend":"earshot"})", "vad_backend", "\"earshot\""},
      {"change_vad_enabled_setting", R"({"enabled":false})", "vad_enabled", "false"},
      {"change_long_form_chunking_setting", R"({"enabled":false})", "long_form_chunking", "false"},
      {"change_filler_word_removal_enabled_setting", R"({"enabled":true})",
       "filler_word_removal_enabled", "true"},
      {"update_custom_words", R"({"words":["b","a","b"]})", "custom_words", R"(["b","a","b"])"},
      {"change_extra_recording_buffer_setting", R"({"ms":250})", "extra_recording_buffer_ms",
       "250"},
      {"change_experimental_enabled_setting", R"({"enabled":true})", "experimental_enabled",
       "true"},
      {"set_model_unload_timeout", R"({"timeout":"hour1"})", "model_unload_timeout", "\"hour1\""},
      {"change_shortcut_activation_setting", R"({"activation":"toggle"})", "shortcut_activation",
       "\"toggle\""},
      {"change_hold_threshold_ms_setting", R"({"ms":100})", "hold_threshold_ms", "100"},
      {"change_start_hidden_setting", R"({"enabled":true})", "start_hidden", "true"},
      {"change_show_tray_icon_setting", R"({"enabled":false})", "show_tray_icon", "false"},
      {"change_debug_mode_setting", R"({"enabled":true})", "debug_mode", "true"},
      {"set_log_level", R"({"level":"warn"})", "log_level", "\"warn\""},
      {"change_show_whats_new_on_update_setting", R"({"enabled":false})",
       "show_whats_new_on_update", "false"},
      {"change_whats_new_last_seen_version_setting", R"({"version":" 1.2\n"})",
       "whats_new_last_seen_version", "\"1.2\""},
      {"set_clamshell_microphone", R"({"deviceName":"Lid"})", "clamshell_microphone", "\"Lid\""},
      {"set_clamshell_microphone", R"({"deviceName":"default"})", "clamshell_microphone", "null"},
      {"set_selected_output_device", R"({"deviceName":"Desk"})", "selected_output_device",
       "\"Desk\""},
      {"change_airpods_mode_setting", R"({"enabled":true})", "airpods_mode", "true"},
      {"update_microphone_mode", R"({"alwaysOn":false})", "always_on_microphone", "false"},
      // What the program doesn't offer is off again at once.
      {"change_lazy_stream_close_setting", R"({"enabled":true})", "lazy_stream_close", "false"},
      {"change_post_process_enabled_setting", R"({"enabled":true})", "post_process_enabled",
       "false"},
  };
  for (const auto& [command, arguments, key, value] : rows) {
    // Only the sign is compared, because the bodies differ between commands. A value that the
    // setting doesn't know is no error either: the theme "Dark" gets a "+", and so does a window
    // of 0 seconds.
    EXPECT_EQ(call(command, arguments)[0], '+') << command;
    // Here the replaced values show: "Dark" is saved as "system", "bell" as "marimba", 0 seconds
    // as 2 and 4294967295 seconds as 30. The delay 18446744073709551615 has to come back digit for
    // digit, which it wouldn't after a detour through a floating-point number.
    EXPECT_EQ(member(key), value) << command << arguments;
  }
  // The last row that touched app_language left it empty, and the file keeps it so. Only the
  // answer to the pages has a language filled in.
  EXPECT_TRUE(call("get_app_settings").contains(R"("app_language":"en-US")"))
      << "the pages get the language that an empty setting stands for";

  // Taken before the limit is set, to compare with at the end.
  const std::string before = file();
  // Holds until the end of the test, so the expectations from here on are about failed writes.
  const NoRoomForFiles full_disk;
  // Many rows now ask for what is saved already, such as the language "ru". They must fail as
  // well, so a command may not report success just because nothing would change.
  for (const auto& [command, arguments, key, value] : rows) {
    // The other commands word this failure differently or, like get_app_settings, don't write at
    // all.
    if (command.starts_with("change_")) {
      EXPECT_EQ(call(command, arguments), "-\"settings_storage\"") << command;
    }
  }
  // One cause, but an answer for each family of commands: a plain text here, another for the
  // history policy, and an object with a code for the product settings.
  EXPECT_EQ(call("complete_onboarding"), "-\"storage\"");
  EXPECT_EQ(call("set_history_policy", R"({"enabled":true,"retention":7})"),
            "-\"history_policy_write\"");
  // Revision "0" is the right one, since no product setting has been changed in this test. The
  // refusal is therefore about storage and not about a stale revision.
  EXPECT_EQ(call("product_settings_patch",
                 R"({"patch":{"textStyle":"business"},"expectedRevision":"0"})"),
            R"(-{"code":"storage"})");
  // Not one byte may differ. A save that emptied the file before writing the new text would lose
  // the user's settings here.
  EXPECT_EQ(file(), before);
}

TEST_F(SettingsCommands, KeepPromptsThatNothingReads) {
  // Adds the same name and text at each call and returns the id that the program gave the new
  // prompt.
  const auto add = [&] {
    const auto answer = call("add_post_process_prompt", R"({"name":"n","prompt":"p"})");
    return records::parse(answer.substr(1)).value().find("id")->text;
  };
  // Equal contents don't make equal prompts: both stay, each with its own id.
  const std::string first = add(), second = add();
  EXPECT_NE(first, second);
  const auto with = [](const std::string& id) { return R"({"id":")" + id + R"("})"; };
  EXPECT_EQ(call("set_post_process_selected_prompt", with(first)), "+null");
  // Deletes the prompt that is selected. The selection then has to fall back to the built-in one,
  // or it would name a prompt that no longer exists.
  EXPECT_EQ(call("delete_post_process_prompt", with(first)), "+null");
  EXPECT_EQ(member("post_process_selected_prompt_id"), "\"default_improve_transcriptions\"");
  // Two prompts are left at this point, so the answer is about the unknown id.
  EXPECT_EQ(call("delete_post_process_prompt", with(first)),
            "-\"Prompt with id '" + first + "' not found\"");
  EXPECT_EQ(call("delete_post_process_prompt", with(second)), "+null");
  // Now only the built-in prompt remains. The id "x" is unknown, too, but the answer shows that
  // the number of prompts is checked before the id.
  EXPECT_EQ(call("delete_post_process_prompt", with("x")), "-\"Cannot delete the last prompt\"");
  EXPECT_EQ(call("set_post_process_provider", R"({"providerId":"openai"})"),
            "-\"Provider 'openai' not found\"");
}

TEST_F(SettingsCommands, ProductSettingsNameWhatTheySaw) {
  // The patch names the revision that the page saw, 0 for settings not changed so far. A
  // successful change makes it 1.
  const std::string patch = R"({"patch":{"indicatorPosition":"top-left"},"expectedRevision":"0"})";
  EXPECT_TRUE(call("product_settings_patch", patch).starts_with(R"(+{"revision":"1",)"));
  // Sent again, the patch still names 0 while the settings are at 1. This keeps a page from
  // overwriting a change it hasn't seen.
  EXPECT_EQ(call("product_settings_patch", patch), R"(-{"code":"stale_revision"})");
  // Apart from "01", those that give a revision give the current one, so they aren't refused as
  // stale but for their form: an empty patch, an unknown setting, null for a value, "true" as text
  // instead of a boolean, a leading zero, an extra member, and a list instead of an object.
  for (const char* unreadable :
       {R"({"patch":{},"expectedRevision":"1"})", R"({"patch":{"place":1},"expectedRevision":"1"})",
        R"({"patch":{"indicatorPosition":null},"expectedRevision":"1"})",
        R"({"patch":{"omitShortPeriod":"true"},"expectedRevision":"1"})",
        R"({"patch":{"omitShortPeriod":true},"expectedRevision":"01"})",
        R"({"patch":{"omitShortPeriod":true},"expectedRevision":"1","force":true})", "[]"}) {
    EXPECT_EQ(call("product_settings_patch", unreadable), R"(-{"code":"invalid_patch"})")
        << unreadable;
  }
}

TEST_F(SettingsCommands, AShorterTimeTakesOldTextsAtOnce) {
  // A retention of null keeps texts without a limit of days, so the dictation below isn't removed
  // before the time is shortened.
  EXPECT_TRUE(call("set_history_policy", R"({"enabled":true,"retention":null})")
                  .contains(R"("enabled":true,"retentionDays":null)"));
  auto text = program.recognise("eight days old");
  // Makes publish() keep the dictation in the history, where the shorter time can find it.
  text.archive = [&](base::Sqlite& db, const auto& it) { return history.keep(db, it); };
  (void)program.store->write([&](base::Sqlite& db) {
    // Stores the policy in force under the operation of this dictation, before it is published.
    settings::record_capture_policy(db, policy.snapshot(), results::operation_of(text.original));
  });
  ASSERT_TRUE(program.publish(text));
  (void)program.store->write([](base::Sqlite& db) {
    // Makes the entry old without waiting. The time of day becomes midnight, so an entry of 10
    // January is dated 2 January, 00:00. It is thus at least eight days old, whatever the hour of
    // the test, and beyond a retention of seven. The form with nine decimals and Z is written out
    // in full.
    db.run(
        "UPDATE history_entry SET created_at = strftime('%Y-%m-%dT00:00:00.000000000Z', "
        "created_at, '-8 days')");
  });
  // The recording has to exist now, or its absence further down would prove nothing.
  ASSERT_TRUE(std::filesystem::exists(program.file(text.original)));

  // Zero days is refused, and with the same text as a failed write. The policy stays without a
  // limit, and the old entry stays, too.
  EXPECT_EQ(call("set_history_policy", R"({"enabled":true,"retention":0})"),
            "-\"history_policy_write\"");
  // Seven days is less than the age of the entry, so this call has to remove it.
  EXPECT_TRUE(call("set_history_policy", R"({"enabled":true,"retention":7})")
                  .contains(R"("retentionDays":7)"));
  // Checked right after the answer, without waiting: the recording must be gone when the command
  // returns, not at some later cleaning.
  EXPECT_FALSE(std::filesystem::exists(program.file(text.original)));

  // This switch is set by a command of its own but is read back as part of the policy's snapshot.
  EXPECT_EQ(call("set_without_saving", R"({"enabled":true})"), "+null");
  EXPECT_TRUE(call("history_policy_snapshot").contains(R"("withoutSaving":true)"));
}

// Nothing else may be called: a new command joins this list.
TEST(AllCommands, RunForTheirWindowsAlone) {
  // The first column has the windows for which the commands run, the second those that are denied.
  // A window in neither is told that there is no such command: tray_action runs for the tray, and
  // the other two windows don't find it. In the last row no window may run the commands; the tray
  // is denied and the others don't find them. The pieces of a list are joined as they stand, so
  // each needs a space before the next name, or two names become one.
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
       "cancel_preparation copy_preparation_diagnostic initialize_shortcuts"},
      {"main", "recording_overlay dictation_tray",
       "change_theme_setting change_overlay_style_setting "
       "change_app_language_setting change_spoken_languages_setting "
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
       "desktop_update get_available_models set_active_model "
       "own_selection_ticket save_clipboard_backup list_clipboard_backups restore_last_clipboard "
       "last_clipboard_restore_available "
       "recognition_report_preview submit_recognition_report list_recognition_reports "
       "delete_recognition_report corpus_status diagnostics_status set_corpus_consent "
       "set_diagnostics_consent"},
      {"recording_overlay", "main dictation_tray",
       "dictation_copy_surface dictation_indicator_action dictation_learning_action "
       "user_is_in_terminal"},
      {"dictation_tray", "", "tray_snapshot tray_action"},
      {"", "dictation_tray",
       "toggle_history_entry_saved get_audio_file_path update_history_limit "
       "update_recording_retention_period get_language_status get_model_info get_retired_models "
       "rescan_local_models get_current_model get_transcription_model_status get_model_load_status "
       "is_model_loading unload_model_manually download_model cancel_download "
       "download_language_detector is_language_detector_downloaded delete_model "
       "delete_retired_model "
       "change_paste_method_setting change_clipboard_handling_setting "
       "change_auto_submit_key_setting change_typing_tool_setting change_overlay_position_setting "
       "change_paste_delay_ms_setting change_paste_delay_after_ms_setting "
       "change_reliable_paste_setting change_auto_submit_setting "
       "change_append_trailing_space_setting change_external_script_path_setting "
       "get_available_typing_tools change_chinese_script_setting change_language_detection_setting "
       "change_language_detection_window_setting change_translate_to_english_setting "
       "change_transcribe_accelerator_setting change_transcribe_gpu_device "
       "change_vad_backend_setting change_vad_enabled_setting change_long_form_chunking_setting "
       "change_filler_word_removal_enabled_setting update_custom_words "
       "change_extra_recording_buffer_setting change_lazy_stream_close_setting "
       "change_experimental_enabled_setting set_model_unload_timeout get_available_accelerators "
       "change_shortcut_activation_setting change_hold_threshold_ms_setting "
       "get_keyboard_implementation change_keyboard_implementation_setting run_keyboard_diagnostic "
       "get_secure_input_status initialize_input_simulation change_start_hidden_setting "
       "change_show_tray_icon_setting change_debug_mode_setting set_log_level "
       "change_show_whats_new_on_update_setting change_whats_new_last_seen_version_setting "
       "change_update_checks_setting is_update_checks_locked trigger_update_check "
       "change_sound_theme_setting change_audio_feedback_volume_setting play_test_sound "
       "check_custom_sounds get_available_output_devices get_selected_output_device "
       "set_selected_output_device get_microphone_channels set_selected_channel is_recording "
       "get_clamshell_microphone set_clamshell_microphone change_airpods_mode_setting "
       "update_microphone_mode get_microphone_mode is_laptop change_post_process_enabled_setting "
       "set_post_process_provider change_post_process_model_setting "
       "change_post_process_api_key_setting change_post_process_base_url_setting "
       "change_post_process_api_format_setting fetch_post_process_models "
       "check_apple_intelligence_available add_post_process_prompt update_post_process_prompt "
       "delete_post_process_prompt set_post_process_selected_prompt get_default_settings "
       "is_portable get_app_dir_path get_log_dir_path open_app_data_dir open_log_dir "
       "open_recordings_folder"},
  };
  // The loop below really runs commands for the windows that may call them, among them one that
  // opens the privacy settings. Set before the dispatcher exists, because changing the environment
  // isn't safe while other threads read it.
  setenv("PATH", "", 1);  // no program shall open its window
  const Commands table = all_commands();
  // One direction: each name in the list is a command. The loop over the table checks the other,
  // so list and table can't drift apart.
  for (const auto& row : rows) {
    std::istringstream names(std::string(row.names));
    for (std::string name; names >> name;) EXPECT_TRUE(table.find(name)) << name << " is missing";
  }
  // Stays empty on purpose of the check: a command that passes the window check soon ends for want
  // of its part or its arguments. That counts as running, as only the decision about the window
  // matters here.
  App app;
  Dispatcher dispatcher(table, app);
  // Waits for the answer and returns its body without the sign, since refusals are told apart by
  // their text.
  const auto answer = [&](const std::string& window, const std::string& name) {
    std::promise<std::string> body;
    dispatcher.call({window}, name, "{}", [&](const Answer& got) { body.set_value(got.body); });
    return body.get_future().get();
  };
  for (const auto& [name, command] : table.all()) {
    // The spaces around both texts make whole names match, also the first and last of a row.
    // Without them auth_sign_out would be found inside auth_sign_out_preview.
    const auto row = std::ranges::find_if(rows, [&](const auto& each) {
      return (" " + std::string(each.names) + " ").contains(" " + name + " ");
    });
    // The row is used below, so the test can't go on without one.
    ASSERT_NE(row, std::end(rows)) << name << " is in no row";
    // Some say the same to a wrong window as without their part of the core.
    if (command.refusals.window == command.refusals.service) continue;
    for (const std::string window : {"main", "recording_overlay", "dictation_tray"}) {
      const std::string got = answer(window, name);
      // A command may have its own text for a wrong window, but some windows get the general
      // denial all the same, so either counts as refused.
      const bool refused = got == command.refusals.window || got == Refusals().window;
      const bool unknown = got == "\"Command " + name + " not found\"";
      // The two checks settle all three outcomes. Where neither column names the window, the call
      // must be neither run nor refused, which leaves the answer that the command isn't found.
      EXPECT_EQ(!refused && !unknown, row->runs.contains(window)) << window << " " << name << got;
      EXPECT_EQ(refused, row->refused.contains(window)) << window << " " << name << got;
    }
  }
}

}  // namespace
}  // namespace quillvox::commands
