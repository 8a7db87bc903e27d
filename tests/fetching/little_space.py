#!/usr/bin/python3
"""With 300 MB left on the disk no speech model is fetched, since dictation needs them; with an older one, dictation goes
on.

    desktop.py --sound -- little_space.py FOLDER-OF-THE-PROGRAM
"""
import sys

from file_server import FileServer
from main_window import choose, sees
from program import *
from speech_model import Publisher

if not can_mount():
    print("no disk can be mounted here")
    sys.exit()
place = copy_of(sys.argv[1])
publisher = Publisher(place, FOLDER)
with FileServer(FOLDER) as server:
    publisher.bring(f"{server.address}/publisher")
    program = Program(place, disk="300m")
    choose("Download")
    sees("Not enough disk space")
    sees("Free up 28")
    assert not any("/files/" in request for request in server.requests)
    assert program.end() == 0

    publisher.bring(f"{server.address}/publisher", with_files=True)
    (publisher.model / "LICENSE").write_text("free")
    publisher.publish()
    program = Program(place, disk="300m")
    choose("Help", "Update speech models · 1 MB")
    wait_until("the attempt", lambda: "the disk is full" in program.log())
    window = entry()
    dictate()
    wait_until("the text", lambda: window.words() == SENTENCE)
    assert program.end() == 0
