#!/usr/bin/python3
"""Holding the dictation key, tapping it, and typing while it is held.

    desktop.py --sound -- gestures.py FOLDER-OF-THE-PROGRAM
"""
import sys
import time

from program import *


def jobs(state="held"):
    """How the dictations were started that are in this state."""
    return [style for style, in rows("SELECT capture_style FROM job_ledger WHERE state = ?", state)]


program = Program(sys.argv[1])
window = entry()

# A short tap means nothing, and two of them dictate until the next one.
tap()
time.sleep(0.6)
assert jobs() == []
tap(2)
wait_for_indicator("Speak now")
assert jobs() == ["hands_free"]
say(speech())
tap()
wait_until("the text", lambda: window.words() == SENTENCE)

# Ctrl+B is an order to the application, even when the user was slow.
hold()
wait_for_indicator("Speak now")
assert jobs() == ["hold"]
say(speech("this is not meant for you"))
xdotool("key", "b")
wait_until("the dictation to go", lambda: jobs() == [])
let_go()

# Ctrl and the wheel zoom: nothing is said of a dictation that wasn't meant.
hold()
wait_for_indicator("Speak now")
xdotool("click", "5")
wait_until("the dictation to go", lambda: jobs() == [])
let_go()
time.sleep(1)
assert said()[-1] == "Speak now", said()

# Once the user speaks, the wheel changes nothing. The recording ends when the key goes up, whatever is said afterwards.
hold()
wait_for_indicator("Speak now")
say(speech())
xdotool("click", "5")
let_go()
say(speech("this comes too late"))
wait_until("the second text", lambda: window.words().count(SENTENCE) == 2)
assert "late" not in window.words() and "meant" not in window.words()
assert sorted(jobs("committed")) == ["hands_free", "hold"]

# With a key binding of the desktop's own, a later start of the program stands for the key.
assert program.again("--toggle-transcription") == 0
wait_until("the recording", lambda: "Speak now" in indicator())
say(speech())
assert program.again("--toggle-transcription") == 0
wait_until("the third text", lambda: window.words().count(SENTENCE) == 3)
assert program.end() == 0
