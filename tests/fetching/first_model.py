#!/usr/bin/python3
"""Parlomo comes without its speech model, fetches it, and later a newer one, while its user dictates.

    desktop.py --sound -- first_model.py FOLDER-OF-THE-PROGRAM

QUILLVOX_SCREENSHOTS=FOLDER also leaves pictures.
"""
import os
import sys

from file_server import FileServer
from main_window import choose, look_at, sees
from program import *
from speech_model import Publisher

place = copy_of(sys.argv[1])


def look(name):
    if folder := os.environ.get("QUILLVOX_SCREENSHOTS"):
        time.sleep(0.7)
        screenshot(f"{folder}/{name}.png")


def files_asked():
    asked = [request.split("speech-pack/")[-1] for request in server.requests]
    server.requests.clear()
    return asked


publisher = Publisher(place, FOLDER)
with FileServer(FOLDER) as server:
    publisher.bring(f"{server.address}/rate=8000000/publisher")
    program = Program(place)
    sees("Dictation model")
    look("offered")
    window = entry()
    hold()
    wait_for_indicator("No Model Selected")
    let_go()
    look_at()
    choose("Download")
    sees("Preparing dictation")
    look("downloading")
    hold()
    wait_for_indicator("Preparing")
    look("indicator")
    let_go()
    choose("Pause")
    sees("Download paused")
    look("paused")
    assert program.end() == 0

    program = Program(place)
    sees("Download paused")
    choose("Resume")
    sees("Preparing dictation")
    program.kill()
    program = Program(place)  # which goes on by itself
    sees("Resuming download")
    look("resumed")
    sees("Text appears at the cursor")
    window.to_front()
    dictate()
    wait_until("the text", lambda: window.words() == SENTENCE)
    assert program.end() == 0

    # The publisher changes a small file.
    (publisher.model / "LICENSE").write_text("free")
    publisher.publish()
    server.requests.clear()
    program = Program(place)
    choose("Help")
    wait_until("the offer", lambda: "Update speech models · 1 MB" in listed())
    look("update")
    assert files_asked() == ["index.json"]
    choose("Update speech models · 1 MB")
    window.to_front()
    dictate()
    wait_until("the text", lambda: window.words() == f"{SENTENCE} {SENTENCE}")
    wait_until("the newer model", lambda: "revision 2 is ready" in program.log())
    assert files_asked() == ["index.json", "files/licenses/notice.txt"]
    dictate()
    wait_until("the text", lambda: window.words() == " ".join([SENTENCE] * 3))
    assert program.end() == 0

# Nobody answers any more.
program = Program(place)
window.to_front()
dictate()
wait_until("the text", lambda: window.words() == " ".join([SENTENCE] * 4))
assert program.end() == 0
