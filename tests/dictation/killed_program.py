#!/usr/bin/python3
"""The program is killed at any moment of a dictation. What was spoken isn't lost, and nothing is typed twice.

    desktop.py --sound -- killed_program.py FOLDER-OF-THE-PROGRAM HOW-OFTEN
"""
import random
import sys
import threading
import time

from program import *

HOW_OFTEN = int(sys.argv[2])
LONGEST = 10  # seconds, until the clipboard is the user's again
WORTH_KEEPING = 2  # seconds of speech


def start_program():
    program = Program(sys.argv[1])
    wait_until("the main window", lambda: "Dictations" in shown("Parlomo"))
    return program


def kept():
    """The dictations that the user finds again: in the history, and among the unfinished ones."""
    unfinished = [text for text in shown("Parlomo") if text in ("Dictation interrupted", "Text available")]
    return rows("SELECT count(*) FROM history_entry")[0][0], len(unfinished)


def dictate_and_die(moment):
    """Kills the program so many seconds after the key went down. Answers how long the user had spoken."""
    died = []

    def die():
        program.kill()
        died.append(time.monotonic())

    def says(text):
        wait_until(text, lambda: died or text in said())
        return time.monotonic()

    window.to_front()  # the program's own was, after its start
    killer = threading.Timer(moment, die)
    hold()
    killer.start()
    says("Speak now")
    voice = start(("paplay", "--device=vmic", speech()))
    began = says("Recording")
    wait_until("the end of the speech", lambda: died or voice.poll() is not None)
    ended = time.monotonic()
    voice.kill()
    let_go()
    killer.join()
    return ended - began


program = start_program()
window = entry()
text = ""
for number in range(HOW_OFTEN):
    before = kept()
    moment = (number + random.random()) * LONGEST / HOW_OFTEN
    spoken = dictate_and_die(moment)
    program = start_program()
    if spoken > WORTH_KEEPING:
        wait_until("the dictation", lambda: kept() != before)
    added = window.words()[len(text):].strip()
    text = window.words()
    print(f"{moment:.2f} s: {spoken:.1f} s spoken, kept {before} -> {kept()}, typed “{added}”", flush=True)
    assert added in ("", SENTENCE)

window.to_front()
dictate()
text = f"{text} {SENTENCE}".strip()
wait_until("the next dictation", lambda: window.words() == text)
assert program.end() == 0
