#!/usr/bin/python3
"""People sign in with a code, and with a link from their browser; what they dictate lands all the while.

    desktop.py --sound -- signing_in.py FOLDER-OF-THE-PROGRAM
"""
import json
import sys

from main_window import PAGE, ask_for_code, choose, look_at, sees, sign_in
from program import *
from service_peer import Service

JO = "jo@example.org"
SIGNED_IN = "Signed in as j…@e…"


def dictation_lands():
    before = len(window.words())
    window.to_front()
    dictate()
    wait_until("the text", lambda: window.words()[before:].strip() == SENTENCE)


def sign_out():
    look_at()
    choose("Sign out")
    sees("For reports and sharing")
    wait_until("no dialog", lambda: not any(SIGNED_IN in text for text in shown(PAGE)))


folder = copy_of(sys.argv[1])
with Service(FOLDER) as service:
    deployment = folder / "deployment.json"
    deployment.write_text(json.dumps(json.loads(deployment.read_text()) | {"access-service": service.block()}))
    program = Program(folder)
    window = entry()
    dictation_lands()
    assert not service.log, "nobody asks without need"

    look_at()
    choose("Settings", "Data & privacy")
    sign_in(JO, service.mails)
    sees(SIGNED_IN)
    dictation_lands()
    sign_out()
    dictation_lands()

    # From the browser, into the running program.
    look_at()
    ask_for_code(JO)
    window.to_front()
    subprocess.run(("gio", "open", service.mails[JO].link), check=True)
    wait_until("the main window", lambda: xdotool("getactivewindow", "getwindowname") == PAGE)
    sees(SIGNED_IN)
    sign_out()

    # As its first start.
    look_at()
    ask_for_code(JO)
    assert program.end() == 0
    start(("xdg-open", service.mails[JO].link))
    sees(SIGNED_IN)
    look_at()
    started_by_link = int(xdotool("getactivewindow", "getwindowpid"))
    dictation_lands()
    assert service.paths().count("/v1/auth/exchange") == 3
    assert rows("SELECT count(*) FROM history_entry") == [(4,)], "all texts are there"
    assert service.secrets_in(pathlib.Path.home(), pathlib.Path(program.log_file.name)) == []
    os.kill(started_by_link, signal.SIGTERM)
