#!/usr/bin/python3
"""The screen is locked or the machine sleeps while somebody dictates. What they said waits for them, nothing is typed
into a locker, and no microphone listens behind it.

    desktop.py --sound -- nobody_there.py FOLDER-OF-THE-PROGRAM
"""
import sys
import time

from program import *
from logind import Logind


def listens():
    return "Dictation" in subprocess.run(("pactl", "list", "source-outputs"), capture_output=True, text=True).stdout


def texts():
    return rows("SELECT count(*) FROM history_entry")[0][0]


logind = Logind()
program = Program(sys.argv[1])
window = entry()
leaving = [
    ("the key is held", hold, logind.lock, let_go),
    ("it was tapped", lambda: tap(2), logind.ask_to_lock, lambda: None),
    ("a script began", lambda: program.again("--toggle-transcription"), logind.lock, lambda: None),
    ("the key is held", hold, logind.sleep, let_go),
]
for number, (how, begin, leave, end) in enumerate(leaving, 1):
    print(f"{how}: {leave.__name__}", flush=True)
    begin()
    wait_until("the microphone", lambda: program.log().count("The microphone is being recorded") == number)
    say(speech())
    leave()
    wait_until("the microphone's end", lambda: not listens(), 2)
    say(speech("nobody must hear this"))
    end()
    logind.lock(False)
    logind.sleep(False)
    wait_until("the text", lambda: texts() == number)
    wait_until("its words", lambda: SENTENCE in map(words_of, listed()))
    assert window.text() == ""

dictate()
wait_until("the next text", lambda: window.words() == SENTENCE)
assert program.end() == 0
