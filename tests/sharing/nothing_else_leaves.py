#!/usr/bin/python3
"""Somebody shares all that can be shared. What they see and do beside that stays on their computer.

    desktop.py --sound -- nothing_else_leaves.py FOLDER-OF-THE-PROGRAM
"""
import getpass
import json
import platform
import re
import sys

from main_window import PAGE, choose, look_at, scroll_down, sees, sign_in, teach
from program import *
from sharing_peer import SharingService

JO = "jo@example.org"
HEADERS = {"host", "accept", "authorization", "cache-control", "content-type", "content-length"}
# None of these may be seen by anybody.
CLIPBOARD, TITLE, WORD, PASTED = "Xylophone Clip", "Quartz Title", "Zweihander", "Jabberwock password"
BEFORE, PRIVATE = "bananas are yellow before anybody agrees", "elephants walk in private"


def said_to_makers(service):
    """All of it but the recordings."""
    def without_sound(body):
        return {key: value for key, value in (body or {}).items() if key not in ("audioWav", "chunkBase64")}
    return json.dumps([(request.path, without_sound(request.body)) for request in service.log])


def dictate_text(text):
    before = len(window.words())
    window.to_front()
    dictate(speech(text))
    wait_until(f"“{text}”", lambda: window.words()[before:].strip())
    return rows("SELECT operation_id FROM history_entry ORDER BY created_at DESC LIMIT 1")[0][0].hex()


folder = copy_of(sys.argv[1])
with SharingService(FOLDER) as service:
    deployment = folder / "deployment.json"
    deployment.write_text(json.dumps(json.loads(deployment.read_text()) | {"access-service": service.block()}))
    program = Program(folder)
    window = entry(TITLE)
    copy = Copy(CLIPBOARD)
    teach("My words 0", "Add a word", "Correct spelling", WORD, "zwei hander")
    dictate_text(BEFORE)
    assert not service.log, "nobody asks without need"

    look_at()
    choose("Settings", "Data & privacy")
    sign_in(JO, service.mails)
    sees("Signed in as j…@e…")
    xdotool("key", "Escape")
    scroll_down()
    choose("Share all new dictations", "I agree to share")
    wait_until("the consent", lambda: len(service.consents) == 1)
    choose("App diagnostics", "Allow reporting")
    wait_until("the other one", lambda: len(service.consents) == 2)

    shared = dictate_text(SENTENCE)
    wait_until("it at the makers'", lambda: list((service.folder / "dictations").glob("*.json")), 5)
    wait_until("the report on the program", (service.folder / "checks").exists, 10)
    sent, = (service.folder / "dictations").glob("*.json")
    assert sent.stem.replace("-", "") == shared
    sent = json.loads(sent.read_text())
    assert sent["finalText"] and sent["language"], sent

    # Something is pasted into its text, which is then reported.
    look_at()
    choose("Dictations")
    choose(sent["finalText"], "Edit")
    wait_until("the field", lambda: focus_is_on(PAGE, "Final text"))
    Copy(PASTED)
    xdotool("key", "End", "key", "ctrl+v")
    wait_until("the pasted text", lambda: any(PASTED in text for text in shown(PAGE)))
    choose("Save")
    sees("Saved")
    choose("More", "Recognition error", "Send recording and text")
    sees("Report sent")
    choose("Done", "Close")

    look_at()
    choose("Settings", "Data & privacy", "Without saving")
    sees("Dictations made in Without saving mode are never shared")
    window.to_front()
    dictate(speech(PRIVATE))
    wait_until("its text", lambda: "elephants" in window.words())
    time.sleep(5)

    said = said_to_makers(service)
    names = [getpass.getuser(), platform.node(), str(pathlib.Path.home())]
    for text in (CLIPBOARD, TITLE, WORD, PASTED, "password", "banana", "elephant", "zenity", *names):
        assert not re.search(rf"\b{re.escape(text)}", said, re.IGNORECASE), f"{text!r} in {said}"
    assert {name for request in service.log for name in request.headers} <= HEADERS
    recordings = {file.stem.replace("-", "") for file in service.folder.rglob("*-*-*-*-*.wav")}
    assert recordings == {shared}, recordings
    assert program.end() == 0
