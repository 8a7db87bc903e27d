#!/usr/bin/python3
"""Each command is called in the running program, as a page would call it, and answers what it should.

    desktop.py --sound -- every_command.py FOLDER-OF-THE-PROGRAM
"""
import shutil
import sys
import uuid

from console import Core
from language_model import MODEL, bring
from program import *
from sharing_peer import SharingService

JO = "jo@example.org"
SOME = str(uuid.uuid4())  # names nothing
TOKEN = {"id": str, "generation": str}
called = {"capture_dictation_mouse"}


def fits(answer, wanted):
    """A type stands for any value of it. What isn't named of an object may be anything."""
    if isinstance(wanted, type):
        return isinstance(answer, wanted)
    if isinstance(wanted, dict):
        return isinstance(answer, dict) and all(key in answer and fits(answer[key], wanted[key]) for key in wanted)
    if isinstance(wanted, list):
        return isinstance(answer, list) and len(answer) == len(wanted) and all(map(fits, answer, wanted))
    return answer == wanted


def ask(name, wanted=None, /, **arguments):
    called.add(name)
    done, answer = core.repair(name, **arguments)
    assert done and fits(answer, wanted), f"{name} {arguments}: {done} {answer}"
    return answer


def refused(name, why, /, **arguments):
    """Only for what can't be had here."""
    called.add(name)
    done, answer = core.repair(name, **arguments)
    assert not done and answer == why, f"{name} {arguments}: {done} {answer}"


def change(setting, value, command=None, key="enabled"):
    """Whatever it is now, it is this afterwards."""
    ask(command or f"change_{setting}_setting", **{key: value})
    assert ask("get_app_settings", {setting: value})


def windows():
    ask("show_main_window_command")
    ask("is_window_maximized", False)
    ask("window_action", action="minimize")
    core.choose(FOLDER / "new.txt")
    ask("choose_new_file", str(FOLDER / "new.txt"), name="new.txt")
    ask("choose_media_files", [], kind="Files")
    ask("dismiss_overlay_notice")
    ask("get_active_notices", [])
    ask("dismiss_notice", source="dictation", code="PasteFailed")
    ask("dictation_copy_surface", revision="1", active=True)
    ask("dictation_indicator_action", revision="1", action="dismiss")
    ask("dictation_learning_action", id=SOME, action="undo")
    ask("user_is_in_terminal", False)
    session = ask("tray_snapshot", {"language": "auto", "phase": "idle", "withoutSaving": False})["session"]
    ask("tray_action", session=session, action={"kind": "open"})
    ask("ack_tray_open_last", requestId=SOME)

    field = {"contextToken": ask("open_trial_context", str)}
    area = {"x": 0, "y": 0, "width": 300, "height": 100}
    placement = ask("trial_host_epoch", "1", **field)
    ask("trial_host_layout", **field, layout={
        "sequence": "1", "placementEpoch": placement, "rectCss": area, "clipCss": area, "hidden": False,
        "label": "Notes", "description": "", "placeholder": "", "theme": "light"})
    ask("trial_host_example", True, **field, english=True)
    ask("trial_host_traverse", **field, backwards=False)
    ask("begin_trial_dictation", TOKEN, **field, style="HandsFree")
    ask("trial_host_join_completion", **field)
    ask("close_trial_context", **field)


def keys():
    ask("initialize_shortcuts")
    ask("change_binding", {"success": True, "error": None}, id="transcribe", binding="f9")
    ask("reset_binding", {"success": True, "error": None}, id="transcribe")
    core.to_front()
    ask("start_tamsel_keys_recording", bindingId="transcribe")
    ask("stop_tamsel_keys_recording")
    ask("suspend_all_bindings")
    ask("resume_all_bindings")
    ask("get_dictation_mouse", None)
    ask("set_dictation_mouse", "back", button="back")
    ask("set_dictation_mouse", None, button=None)
    ask("cancel_dictation_mouse_capture", session=7)
    window = entry()
    core.begin("capture_dictation_mouse", "anyone", session=8)
    wait_until("the button", lambda: xdotool("click", "8") or not core.answers.empty())
    assert core.finish() == (True, "back")
    window.end()
    core.to_front(False)
    ask("get_keyboard_implementation", str)
    ask("change_keyboard_implementation_setting", {"success": True, "reset_bindings": []}, implementation="tamsel_keys")
    ask("get_secure_input_status", {"enabled": False, "culprit_pid": None, "covered_bindings": []})
    ask("initialize_input_simulation")
    refused("run_keyboard_diagnostic", "The keyboard diagnostic is only supported on macOS", durationSecs=1)
    for name in ("ask_for_desktop_keys", "ask_to_type", "stop_typing"):  # Wayland's
        refused(name, f"a part of the program that {name} needs is not running")


def sounds():
    devices = ask("get_available_microphones", list)
    assert fits(devices[0], {"index": "default", "name": "Default", "is_default": True}) and len(devices) > 1
    ask("get_windows_microphone_permission_status", {"supported": True, "overall_access": "allowed"})
    ask("open_microphone_privacy_settings")
    ask("set_selected_microphone", deviceName=devices[1]["index"])
    ask("get_selected_microphone", devices[1]["index"])
    ask("set_selected_microphone", deviceName="default")
    test = ask("start_microphone_test", {"token": TOKEN, "revision": str})
    ask("stop_microphone_test", token=test["token"])
    ask("get_microphone_channels", int, deviceName="default")
    ask("set_selected_channel", channel=None)
    ask("is_recording", False)
    ask("set_clamshell_microphone", deviceName="default")
    ask("get_clamshell_microphone", "default")
    ask("get_microphone_mode", False)
    ask("update_microphone_mode", alwaysOn=False)
    ask("get_available_output_devices", list)
    ask("set_selected_output_device", deviceName="default")
    ask("get_selected_output_device", "default")
    ask("play_test_sound", soundType="start")
    ask("check_custom_sounds", {"start": False, "stop": False})


def settings():
    for setting in ("mute_while_recording", "reliable_paste", "auto_submit", "append_trailing_space",
                    "translate_to_english", "vad_enabled", "long_form_chunking", "filler_word_removal_enabled",
                    "experimental_enabled", "start_hidden", "show_tray_icon", "debug_mode", "show_whats_new_on_update",
                    "airpods_mode", "audio_feedback"):
        change(setting, True)
    for setting in ("lazy_stream_close", "post_process_enabled"):
        change(setting, False)
    for setting, key, value in (
            ("selected_language", "language", "en"), ("spoken_languages", "languages", ["en", "de"]),
            ("app_language", "language", "en"), ("theme", "theme", "dark"), ("overlay_style", "style", "live"),
            ("paste_method", "method", "shift_insert"), ("clipboard_handling", "handling", "copy_to_clipboard"),
            ("auto_submit_key", "key", "ctrl_enter"), ("typing_tool", "tool", "auto"),
            ("overlay_position", "position", "top"), ("paste_delay_ms", "ms", 70), ("paste_delay_after_ms", "ms", 70),
            ("external_script_path", "path", None), ("chinese_script", "script", "simplified"),
            ("language_detection", "mode", "always"), ("transcribe_accelerator", "accelerator", "cpu"),
            ("vad_backend", "backend", "silero"), ("shortcut_activation", "activation", "toggle"),
            ("hold_threshold_ms", "ms", 300), ("sound_theme", "theme", "pop"),
            ("audio_feedback_volume", "volume", 0.5)):
        change(setting, value, key=key)
    change("extra_recording_buffer_ms", 250, "change_extra_recording_buffer_setting", "ms")
    change("autostart_enabled", False, "change_autostart_setting")
    change("transcribe_gpu_device", None, "change_transcribe_gpu_device", "device")
    change("custom_words", [], "update_custom_words", "words")
    change("model_unload_timeout", "never", "set_model_unload_timeout", "timeout")
    change("log_level", "info", "set_log_level", "level")
    change("language_detection_window_secs", 10, "change_language_detection_window_setting", "secs")
    change("whats_new_last_seen_version", "1.0", "change_whats_new_last_seen_version_setting", "version")
    ask("change_recording_cue_setting", atEnd=True, enabled=False)
    ask("complete_onboarding")
    ask("get_default_settings", {"theme": "system"})
    ask("get_language_status", {"kind": "selected", "language": "en"}, modelId="")
    seen = core.state()["settings"]["revision"]
    ask("product_settings_patch", {"omitShortPeriod": False, "textStyle": "soft_edit"}, expectedRevision=seen,
        patch={"omitShortPeriod": False})
    ask("is_portable", False)
    ask("get_app_dir_path", str(DATA))
    ask("get_log_dir_path", str)
    for name in ("logs", "recordings"):
        (DATA / name).mkdir(exist_ok=True)
    for name in ("open_app_data_dir", "open_log_dir", "open_recordings_folder"):
        ask(name)
    ask("get_available_typing_tools", ["auto"])
    ask("is_laptop", False)
    ask("get_available_accelerators", {"transcribe": list, "gpu_devices": list})
    ask("is_update_checks_locked", True)
    ask("trigger_update_check")
    refused("change_update_checks_setting",
            "Update checks are disabled by system configuration (TAMSEL_DISABLE_UPDATER)", enabled=True)

    # Texts edited elsewhere aren't offered.
    ask("check_apple_intelligence_available", False)
    refused("fetch_post_process_models", "Remote providers are disabled in Quillvox", providerId="custom")
    for command, more in (("set_post_process_provider", {}), ("change_post_process_model_setting", {"model": "m"}),
                          ("change_post_process_api_key_setting", {"apiKey": "k"}),
                          ("change_post_process_base_url_setting", {"baseUrl": "u"}),
                          ("change_post_process_api_format_setting", {"apiFormat": "openai"})):
        refused(command, "Provider 'custom' not found", providerId="custom", **more)
    prompts = [ask("add_post_process_prompt", {"id": str, "name": "A"}, name="A", prompt="B")["id"] for _ in range(2)]
    ask("update_post_process_prompt", id=prompts[0], name="C", prompt="D")
    ask("set_post_process_selected_prompt", id=prompts[0])
    ask("delete_post_process_prompt", id=prompts[1])


def models():
    ready = ask("preparation_snapshot", {"phase": "ready", "errorCode": None})
    ask("prepare_product", {"phase": "ready"}, expectedAccountScopeId=core.state()["accountScopeId"])
    ask("confirm_preparation", {"phase": "ready"}, id=ready["id"], revision=ready["revision"])
    ask("cancel_preparation", {"phase": "ready"}, id=ready["id"])
    ask("copy_preparation_diagnostic", id=core.state()["preparation"]["id"])
    ask("start_preparation_v7")
    seen = core.state()["preparation"]
    ask("pause_preparation", id=seen["id"])
    ask("resume_preparation", id=seen["id"])
    ask("confirm_download_v7", id=seen["id"], revision=seen["revision"])

    own, = (model["id"] for model in ask("get_available_models", list) if model["is_downloaded"])
    ask("get_model_info", {"id": own, "source": "Local"}, modelId=own)
    shutil.copytree(place / "speech-pack/files/models", DATA / "models", dirs_exist_ok=True)
    (DATA / "models/whisper-base.gguf").rename(DATA / "models/mine.gguf")
    (DATA / "models/moonshine-base").mkdir()
    ask("rescan_local_models")
    ask("get_model_info", {"is_custom": True}, modelId="mine")
    ask("delete_model", modelId="mine")
    retired, = ask("get_retired_models", [{"id": "moonshine-base", "replacement_repo": str}])
    ask("delete_retired_model", modelId=retired["id"])
    ask("get_retired_models", [])
    ask("download_model", modelId=own)  # it is there
    ask("cancel_download", modelId=own)
    ask("set_active_model", modelId=own)
    ask("get_current_model", "")  # the pack's is what dictates without a choice
    ask("get_transcription_model_status", own)
    ask("get_model_load_status", {"is_loaded": True, "current_model": own})
    ask("is_model_loading", False)
    ask("unload_model_manually")
    ask("is_language_detector_downloaded", False)
    refused("download_language_detector", "The catalog names no language detector")


def words():
    rule = ask("save_rule", {"id": str, "revision": "1"}, id=None, enabled=True, expectedRevision=None,
               rule={"kind": "hint", "text": "Zweihander"}, aliases=[])
    listed = lambda: [one["rule"] for one in ask("list_rules", {"nextCursor": None}, cursor=None, limit=100)["entries"]]
    assert rule["rule"] in listed()
    core.choose(FOLDER / "words.json")
    ask("export_dictionary", True)
    ask("remove_rule", id=rule["id"], expectedRevision=rule["revision"])
    assert rule["rule"] not in listed()
    ask("import_dictionary", True)
    assert rule["rule"] in listed()
    ask("set_word_learning", True, enabled=True)
    ask("word_learning_enabled", True)
    ask("damaged_words_file", None)


def dictations():
    ask("set_history_audio", days=7)
    token = core.begin_dictation()
    ask("is_recording", True)
    ask("cancel_capture", {"operationId": token["id"]}, token=token)
    ask("cancel_operation")

    field = str(uuid.uuid4())
    ask("draft_focus", field=field, active=True)
    ask("dictation_page_focus", id=field, active=True)
    token = ask("begin_dictation", TOKEN, style="HandsFree", draftField=field)
    wait_until("the microphone", lambda: core.state()["capture"]["phase"] == "quiet")
    say(speech("the meeting is on friday"))
    ask("stop_capture", token=token)
    wait_until("the text", lambda: core.search("friday"))
    core.to_front()
    ask("draft_target", token, field=field, id=token["id"])
    core.to_front(False)
    ask("draft_inserted", token=token)

    found = ask("result_snapshot", {"id": token["id"], "preview": str}, resultId=token["id"])
    ask("last_result", {"id": token["id"]})
    now = {"id": found["id"], "revision": found["revision"]}
    page = {"variant": "ready", "offset": "0", "limit": 4096}
    read = ask("read_result", {"offset": "0", "nextOffset": None}, **now, **page)["text"]
    assert "friday" in read.lower(), read
    ask("copy_result", **now, variant="ready")
    ask("ordinary_result_copied", True, **now)
    ask("confirm_ordinary_paste", False, **now)
    ask("export_result", **now, variant="ready", path=str(FOLDER / "text.txt"))
    assert (FOLDER / "text.txt").read_text() == read
    ask("arm_result_replay", {"kind": str}, **now, variant="ready")
    ask("cancel_result_replay", intentId=SOME)

    # A word is put right, and then otherwise.
    scope = ask("product_snapshot", {"revision": str, "lastResult": {"id": token["id"]}})["accountScopeId"]

    def correct(word, replacement, **more):
        result = ask("result_snapshot", dict, resultId=token["id"])
        text = ask("read_result", dict, id=result["id"], revision=result["revision"], **page)["text"]
        start = text.index(word)
        view = str(uuid.uuid4())
        ask("open_word_correction_view", True, viewId=view, resultId=result["id"], accountScopeId=scope,
            expectedResultRevision=result["revision"])
        about = {"viewId": view, "resultId": result["id"], "expectedResultRevision": result["revision"],
                 "span": {"start": str(start), "end": str(start + len(word))}, "replacement": replacement}
        ask("word_correction_candidate", {"canRemember": True}, **about)
        return view, ask("correct_result_word", more, **about, remember=True)

    correct("meeting", "meetink", kind="applied")
    handle = ask("result_snapshot", {"undo": dict}, resultId=token["id"])
    ask("undo_result_edit", {"undo": None}, resultId=token["id"], undoToken=handle["undo"]["token"],
        expectedRevision=handle["revision"])
    view, conflict = correct("meeting", "meetingg", kind="rule_conflict", existingReplacement="meetink")
    handle = ask("confirm_rule", {"kind": "applied"}, proposalId=conflict["proposalId"],
                 expectedResultRevision=conflict["resultRevision"],
                 expectedRuleRevision=conflict["ruleRevision"])["handle"]
    ask("close_word_correction_view", viewId=view)
    ask("ensure_working_copy", {"hasReady": True}, resultId=token["id"], expectedRevision=handle["revision"])
    return token["id"]


def history(dictation):
    ask("history_totals", {"count": 1, "words": 5}, **{"from": "2020-01-01T00:00:00Z"})
    row, = ask("query_history", {"entries": [{"id": dictation}], "nextCursor": None}, query={"limit": 10})["entries"]
    now = {"id": dictation, "revision": row["revision"]}
    ask("export_history", 0, selection={"kind": "all"}, format="json", path=str(FOLDER / "history.json"))
    ask("history_audio_status", {"days": 7, "count": 1, "recordings": [{"id": dictation}]}, ids=[dictation])
    ask("read_history_audio", "audio/wav", id=dictation, offsetMs=0)
    assert "friday" in ask("transcribe_history_audio", {"text": str}, **now, language="en")["text"].lower()
    ask("edit_history_text", **now, text="Another text", typedCorrection=False)
    ask("delete_history_audio", id=dictation)
    ask("history_policy_snapshot", {"enabled": True, "retentionDays": None})
    ask("set_history_policy", {"enabled": True, "retentionDays": 30}, enabled=True, retention=30)
    ask("set_without_saving", enabled=False)
    ask("delete_history_entry", id=dictation)
    ask("clear_history")

    ask("list_clipboard_backups", {"entries": [], "next": None}, after=None)
    refused("save_clipboard_backup", "not_found", id=SOME)  # there is none
    ask("last_clipboard_restore_available", "not_attempted", id=dictation, revision="1")
    ask("restore_last_clipboard", "not_attempted", id=dictation, revision="1")
    refused("own_selection_ticket", "integration_unavailable")


def files():
    entry = ask("transcribe_file", {"id": int, "transcription_text": ""}, path=str(speech("good morning")))
    listed = lambda: ask("get_history_entries", {"entries": [{"id": entry["id"]}], "has_more": False}, cursor=None,
                         limit=10)["entries"][0]
    wait_until("its text", lambda: "morning" in listed()["transcription_text"].lower())
    ask("get_audio_file_path", str, fileName=entry["file_name"])
    ask("toggle_history_entry_saved", id=entry["id"])
    assert listed()["saved"]
    ask("retry_history_entry_transcription", id=entry["id"])
    ask("cancel_history_entry_transcription", id=entry["id"])
    ask("update_history_limit", limit=100)
    ask("update_recording_retention_period", period="never")
    ask("delete_history_entry", id=entry["id"])


def unfinished():
    """One whose program was killed while somebody spoke."""
    global core
    core.begin_dictation()
    say(speech("good morning"))
    time.sleep(3)  # by then it is on the disk
    core.kill()
    core = Core(place)
    wait_until("the speech model", lambda: core.state()["preparation"]["phase"] == "ready")
    entry, = ask("list_recoveries", {"entries": [{"kind": "audio"}], "pendingRevision": str})["entries"]
    seen = {"id": entry["id"], "expectedRevision": entry["revision"]}
    assert "morning" in ask("preview_recovery_audio", {"text": str}, **seen, language="en")["text"].lower()
    ask("discard_recording", **seen)


def unedited():
    """A language model takes too long. The text as it was heard can be had, also after the program was killed."""
    global core
    core.end()
    packed = bring(place, built / "scripted-editing-server", "so um we go home")
    assert packed.returncode == 0, packed
    MODEL.with_suffix(".script").write_text("/completion|silence\n")
    asked = MODEL.with_suffix(".heard")
    core = Core(place)

    def dictate_until_edited():
        asked.unlink(missing_ok=True)
        token = core.begin_dictation()
        say(speech())
        ask("stop_capture", token=token)
        wait_until("the question", lambda: asked.exists() and "/completion" in asked.read_text())
        return token

    ask("request_original", token=dictate_until_edited())
    wait_until("the text", lambda: core.search("so um we go home"))
    dictate_until_edited()
    core.kill()
    core = Core(place)
    entry, = ask("list_recoveries", {"entries": [{"kind": "sealed"}]})["entries"]
    receipt = ask("recover_recording", {"kind": "dictation", "receipt": {"parts": ["original"]}}, id=entry["id"],
                  expectedRevision=entry["revision"])["receipt"]
    part = {"recoveryId": receipt["recoveryId"], "receiptRevision": receipt["revision"], "part": "original"}
    ask("read_recovery_part", {"text": "so um we go home"}, **part, offset="0", limit=4096)
    ask("copy_recovery_part", **part)
    ask("export_recovery_part", **part, path=str(FOLDER / "part.txt"))
    assert (FOLDER / "part.txt").read_text() == "so um we go home"


def account(service):
    challenge = ask("auth_begin", {"challengeId": str}, email=JO)["challengeId"]
    ask("auth_cancel", challengeId=challenge)
    challenge = ask("auth_begin", {"challengeId": str}, email=JO)["challengeId"]
    ask("auth_resend", challengeId=challenge)
    ask("auth_verify_code", challengeId=challenge, code=service.mails[JO].code)

    agreed = {"version": 2, "expectedAccountScopeId": core.state()["accountScopeId"]}
    for kind in ("corpus", "diagnostics"):
        policy = ask(f"{kind}_status", {"enabled": False})["notice"]["policyId"]
        for enabled in (True, False):
            ask(f"set_{kind}_consent", {"enabled": enabled}, **agreed, enabled=enabled, policyId=policy)
    dictation = {"id": core.dictate(), "revision": "1"}
    ask("recognition_report_preview", {"original": str, "reported": False}, **dictation)
    ask("submit_recognition_report", {"alreadyReported": False}, **dictation, correction="", includeAudio=False,
        typedCorrection=False)
    report, = ask("list_recognition_reports", {"reports": [{"id": dictation["id"]}]})["reports"]
    ask("delete_recognition_report", **{key: report[key] for key in ("id", "revision", "reportId")})
    seen = ask("auth_sign_out_preview", {"entries": []})["pendingRevision"]
    ask("auth_sign_out", {"kind": "signed_out"}, expectedPendingRevision=seen, discardPending=False)


# Programs that the desktop would open.
tools = FOLDER / "tools"
tools.mkdir()
for name in ("pavucontrol", "xdg-open"):
    (tools / name).symlink_to("/bin/true")
os.environ["PATH"] = f"{tools}:{os.environ['PATH']}"

built = pathlib.Path(sys.argv[1])
place = copy_of(built)
shutil.copy(built / "core-console", place)
DATA.mkdir(parents=True, exist_ok=True)
(DATA / "settings_store.json").write_text(json.dumps({"settings": SETTINGS}))
with SharingService(FOLDER) as service:
    deployment = place / "deployment.json"
    deployment.write_text(json.dumps(json.loads(deployment.read_text()) | {"access-service": service.block()}))
    core = Core(place)
    wait_until("the speech model", lambda: core.state()["preparation"]["phase"] == "ready")
    for subject in (windows, keys, sounds, models, words, files):
        print(subject.__name__, flush=True)
        subject()
    history(dictations())
    unfinished()
    account(service)
    unedited()
    settings()
    ask("desktop_update", {"phase": str}, action="status")
    names = set(core.names())
    assert called >= names, f"nobody has called {names - called}"
    core.end()
