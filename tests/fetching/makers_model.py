#!/usr/bin/python3
"""The makers' service hands out the speech model: to somebody without an account, and again after tickets have ended.

    desktop.py --sound -- makers_model.py FOLDER-OF-THE-PROGRAM
"""
import json
import pathlib
import shutil
import sys

from file_server import FileServer
from main_window import choose, sees
from program import *
from service_peer import Service, refusal


def refused(status, code):
    text = json.dumps(refusal(status, code)[1])
    return f"HTTP/1.1 {status} No\r\nContent-Length: {len(text)}\r\n\r\n{text}".encode()


place = copy_of(sys.argv[1])
home = FOLDER / "publisher"
shutil.copytree(place / "speech-pack", home / "speech-pack")
shutil.rmtree(place / "speech-pack/files")

with Service(FOLDER) as service, FileServer(home, certificates=FOLDER) as files:
    service.hand_out(home / "speech-pack", f"{files.address}/speech-pack/files")
    deployment = json.loads((place / "deployment.json").read_text()) | {"access-service": service.block()}
    deployment["product-pack"]["distributionOrigins"] = [files.address]
    (place / "deployment.json").write_text(json.dumps(deployment))

    program = Program(place)
    sees("Dictation model")
    wait_until("the question for the newest pack", lambda: service.log)
    assert [(asked.path, asked.token) for asked in service.log] == [("/v1/packs/current?platform=linux-x64", "")]

    # No guest is welcome; then one is, whose first ticket ends before it is used.
    service.scripted["/v1/auth/guest"] = [refused(401, "session_required")]
    choose("Download")
    sees("Sign in to download the model")
    service.files = f"{files.address}/status=403/speech-pack/files"
    choose("Try again")
    wait_until("two tickets", lambda: len(files.requests) >= 2)
    service.files = f"{files.address}/speech-pack/files"
    sees("Text appears at the cursor")
    assert len(service.guests) == 1 and not service.accounts
    window = entry()
    dictate()
    wait_until("the text", lambda: window.words() == SENTENCE)
    assert program.end() == 0
    assert service.secrets_in(DATA, pathlib.Path(program.log_file.name)) == []
