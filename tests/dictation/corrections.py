#!/usr/bin/python3
"""Dictates into every known program that is installed and tells of its text, and corrects a word there. The correction
must be noticed, and nothing wakes before the user makes it.

    desktop.py --sound -- corrections.py FOLDER-OF-THE-PROGRAM [name of a program ...]
"""
import shutil
import sys

from other_programs import OtherProgram
from program import *
from usage import wakings

TELLING = ("zenity", "l3afpad", "geany", "gnome-text-editor", "featherpad", "kwrite", "soffice", "chromium",
           "firefox-esr")


def notes():
    return len(rows("SELECT 1 FROM dictionary_learning_pending"))


program = Program(sys.argv[1])
failed = False
print(f"{'program':20}noticed   wake-ups a second")
for letter, name in zip("oaeiuylrn", sys.argv[2:] or filter(shutil.which, TELLING)):
    other = OtherProgram(name)
    before, arrived = notes(), program.log().count("A pasted text has arrived")
    dictate(speech("the meeting has been moved today"))
    wait_until("the text", lambda: program.log().count("A pasted text has arrived") > arrived)
    time.sleep(4)  # the indicator has gone by then
    wakes = wakings(program.process.pid, 5)  # something small is always due within them
    xdotool("key", "ctrl+Left", "ctrl+Left", "Right")
    xdotool("type", letter)
    try:
        wait_until("a note of it", lambda: notes() > before, 10)
        noticed = True
    except AssertionError:
        noticed = False
    print(f"{name:20}{'yes' if noticed else 'NO':10}{wakes:.1f}", "" if noticed else other.text(), flush=True)
    other.end()
    failed |= not noticed or wakes >= 5
sys.exit(failed)
