#!/usr/bin/python3
"""A user corrects the same word in two dictations: the program learns it and says so, and the user undoes that.

    desktop.py --sound -- learned_word.py FOLDER-OF-THE-PROGRAM
"""
import sys

from program import *

LEARNED = "SELECT 1 FROM dictionary_word_alias WHERE source = 'moved'"


def correct():
    """Dictates, and makes “mooved” of “moved”."""
    before = window.text()
    dictate(speech("the meeting has been moved today"))
    wait_until("the text", lambda: "moved today" in window.text()[len(before):])
    time.sleep(1.5)
    xdotool("key", "ctrl+Left", "ctrl+Left", "Right")
    xdotool("type", "o")
    wait_until("the correction", lambda: "mooved today" in window.text()[len(before):])


program = Program(sys.argv[1])
window = entry()
correct()
wait_until("a note of it", lambda: rows("SELECT 1 FROM dictionary_learning_pending"), 10)
xdotool("key", "End")
correct()
wait_until("the word", lambda: rows(LEARNED), 10)
wait_until("the notice", lambda: "Added to My words" in indicator(), 5)
if len(sys.argv) > 2:
    time.sleep(0.5)
    screenshot(sys.argv[2])


def undone():
    """The button tells how many seconds are left, and slips away from under the mouse while the notice grows."""
    any(press("Recording", name) for name in ("Undo", *(f"{left} Undo" for left in range(6))))
    return not rows(LEARNED)


wait_until("the undoing", undone, 5)
assert not rows("SELECT 1 FROM dictionary_rule WHERE source = 'mooved'")
wait_until("the notice's end", lambda: indicator() == "", 5)
assert program.end() == 0
