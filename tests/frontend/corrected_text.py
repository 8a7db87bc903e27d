#!/usr/bin/python3
"""A dictated text is corrected in the main window, taken back, saved to a file and inserted once more.

    desktop.py --sound -- corrected_text.py FOLDER-OF-THE-PROGRAM
"""
import sys

from main_window import PAGE, choose, correct, has_typed, look_at, save_to, sees
from program import *


def open_first():
    """The older one of the two dictations."""
    look_at()
    choose(wait_until("the text in the list", lambda: [name for name in listed() if SENTENCE in words_of(name)])[0])


def search(words):
    """It also knows what was spoken."""
    choose("Search dictations")
    xdotool("key", "ctrl+a", "type", "--delay", "30", words)
    has_typed(words)


def check_correction():
    look_at()
    wait_until("the correction", lambda: corrected in listed())
    search("shifted")
    wait_until("only the correction", lambda: corrected in listed() and "Thank you" not in listed())
    choose("Clear search", corrected, "Copy all")
    sees("Copied")
    assert clipboard() == corrected
    xdotool("key", "Escape")


program = Program(sys.argv[1])
window = entry()
dictate()
wait_until("the text", lambda: window.words() == SENTENCE)
dictate(speech("thank you"))
wait_until("the next text", lambda: window.words() != SENTENCE)
original = wait_until("both", lambda: [name for name in listed() if words_of(name) == SENTENCE])[0]

corrected = original.replace("moved", "shifted")
look_at()
correct(original, corrected)
wait_until("the way back", lambda: "Undo correction" in listed())
xdotool("key", "Escape")
check_correction()

# It outlives the program, and so does the way back.
assert program.end() == 0
program = Program(sys.argv[1])
check_correction()
choose(corrected, "Undo correction")
wait_until("the old text", lambda: original in shown(PAGE))

choose("More")
assert save_to(FOLDER / "saved.txt") == original


def offered():
    return any("Alt+Shift+V" in text for text in shown(PAGE))


before = window.text()
choose("Insert again")
wait_until("what to do next", offered)
window.to_front()
xdotool("key", "alt+shift+v")
wait_until("the older text", lambda: words_of(window.text()[len(before):]) == SENTENCE)
wait_until("the end of the offer", lambda: not offered(), 5)

# Whoever dictates meanwhile wants the new text.
open_first()
choose("Insert again")
wait_until("what to do next", offered)
window.to_front()
hold()
wait_until("the end of the offer", lambda: not offered(), 5)
let_go()
assert program.end() == 0
