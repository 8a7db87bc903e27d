#!/usr/bin/python3
"""The first dictation of a new user: they hold the key, speak and let go, and the words stand in the window in front.

    desktop.py --sound -- first_dictation.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from program import *  # noqa: E402, F403

program = Program(sys.argv[1])
window = entry()
copy = Copy("mine")

hold()
wait_for_indicator("Speak now")
say(speech())
let_go()
released = time.monotonic()
wait_until("the text", lambda: window.text() == SENTENCE)
print(f"the text stood there {time.monotonic() - released:.2f} s after the key went up")
wait_for_indicator("inserted")
wait_until("the user's own copy", lambda: clipboard() == "mine", 5)

assert rows("SELECT state, published, dispatched FROM job_ledger") == [("committed", 1, 1)]
assert rows("SELECT count(*) FROM history_entry") == [(1,)]
assert program.end() == 0
