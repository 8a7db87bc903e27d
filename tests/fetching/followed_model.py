#!/usr/bin/python3
"""Somebody shares a speech model, and others dictate with it: from a web server, from a folder, and with the next one.

    desktop.py --sound -- followed_model.py FOLDER-OF-THE-PROGRAM
"""
import os
import pathlib
import shutil
import subprocess
import sys

TESTS = pathlib.Path(__file__).parents[1]
sys.path += [str(TESTS / "engine")]
import tiny_models
from file_server import FileServer
from main_window import choose, look_at
from program import *

place, shared = copy_of(sys.argv[1]), FOLDER / "shared models"
OTHER_HOME = {**os.environ, "XDG_DATA_HOME": str(FOLDER / "other/data"), "XDG_CONFIG_HOME": str(FOLDER / "other/config")}
OWN = DATA / "own-model"


def pack(what, **options):
    made = subprocess.run((place / "quillvox-pack", what), capture_output=True, text=True, **options)
    assert made.returncode == 0, made
    return made.stdout


def share(kind, text):
    """Another user makes the model, and copies their folder to where others find it."""
    tiny_models.write(kind, FOLDER / kind, text, ["en"])
    pack(FOLDER / kind, env=OTHER_HOME)
    shutil.rmtree(shared, ignore_errors=True)
    shutil.copytree(FOLDER / "other/data/local.quillvox.desktop/own-model", shared)


def expect(text):
    """From the next press of the key on, or the one after, which may find the model being checked."""
    def dictated():
        before = window.text()
        hold()
        wait_until("the indicator", lambda: {"Speak now", "Preparing"} & set(said()))
        if "Preparing" in said():
            return let_go()
        say(speech())
        let_go()
        wait_until("a text", lambda: window.text() != before)
        return window.words().replace(" ", "").endswith(text.replace(" ", ""))
    wait_until(f"“{text}”", dictated)


share("whisper", "good day")
with FileServer(FOLDER) as server:
    told = pack(f"{server.address}/shared%20models")
    assert f"follows {server.address}/shared%20models/speech-pack" in told and "whisper" in told, told
    program = Program(place)
    window = entry()
    expect("good day")
    server.requests.clear()

    # The next model is another one, made of other files.
    share("zipformer", "good evening")
    assert program.end() == 0
    program = Program(place)
    choose("Help")
    wait_until("the offer", lambda: "Update speech models · 1 MB" in listed())
    choose("Update speech models · 1 MB")
    window.to_front()
    expect("good evening")

# A folder that everybody can reach does as well; the program that runs notices it.
shutil.rmtree(OWN)
expect(SENTENCE)
pack(shared)
expect("good evening")

# It stays when the program is another one.
assert program.end() == 0
shutil.rmtree(shared)
place = place.rename(FOLDER / "elsewhere")
program = Program(place)
window.to_front()
expect("good evening")
heard = subprocess.run((place / "quillvox-tool", "--list-models"), capture_output=True, text=True).stdout
assert "✓  zipformer" in heard, heard
assert program.end() == 0
