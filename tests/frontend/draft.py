#!/usr/bin/python3
"""A dictation that is begun in the draft goes to its caret, and into no other window.

    desktop.py --sound -- draft.py FOLDER-OF-THE-PROGRAM
"""
import sys

from main_window import PAGE, choose, look_at
from program import *


def draft():
    return "".join(shown(PAGE, "entry"))


program = Program(sys.argv[1])
window = entry()
look_at()
choose("Draft")
wait_until("the text field", lambda: shown(PAGE, "entry"))
xdotool("type", "--delay", "30", "Dear Anna, ")
for count in 1, 2:
    choose("Dictate")
    wait_until("the microphone", lambda: "Listening" in shown(PAGE))
    say(speech())
    choose("Finish")
    wait_until("the text", lambda: words_of(draft()).count(SENTENCE) == count)
dictate()  # with the key the draft is a field like others
wait_until("the text", lambda: words_of(draft()).count(SENTENCE) == 3)
assert draft().startswith("Dear Anna, "), draft()
assert window.text() == ""

choose("Copy")
wait_until("the copy", lambda: clipboard() == draft())

# The user goes elsewhere meanwhile: the text waits among the dictations.
choose("Dictate")
wait_until("the microphone", lambda: "Listening" in shown(PAGE))
say(speech("thank you"))
window.to_front()
program.again("--toggle-transcription")
wait_until("the text in the history", lambda: rows("SELECT count(*) FROM history_entry") == [(4,)])
time.sleep(1)
assert window.text() == "" and words_of(draft()).count(SENTENCE) == 3
assert "thank you" not in words_of(draft())
assert program.end() == 0
