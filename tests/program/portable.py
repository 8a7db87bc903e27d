#!/usr/bin/python3
"""A program that people carry along: all that it writes stays beside it. Only the user's key stays at home.

    desktop.py --sound -- portable.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys

from program import *

HOME = pathlib.Path.home()


def files(folder):
    return {str(path.relative_to(folder)) for path in folder.rglob("*") if not path.is_dir()}


place = copy_of(sys.argv[1])
(place / "quillvox.portable").write_text("Quillvox Portable Mode\n")

before = files(HOME)
program = Program(place)
hold()
wait_for_indicator("Speak now")
say(speech())
let_go()
wait_until("the page with the text", lambda: SENTENCE in map(words_of, listed()))
assert program.end() == 0

written = files(HOME) - before
assert written == {".config/local.quillvox.desktop/user.key"}, written
kept = files(place / "QuillvoxData")
assert {"settings_store.json", "product-profile.sqlite3", "logs/quillvox.log"} <= kept, kept
