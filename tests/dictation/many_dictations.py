#!/usr/bin/python3
"""Somebody dictates again and again: every text stands there once, in its place, and the program stays as it was.

    desktop.py --sound -- many_dictations.py FOLDER-OF-THE-PROGRAM HOW-MANY
"""
import difflib
import random
import sys
import time

from program import *
from recordings import recordings
from usage import usage

HOW_MANY = int(sys.argv[2])
SETTLED = 5  # seconds, after which nothing of a dictation goes on


program = Program(sys.argv[1], watched=False)  # a screen reader's questions cost it memory, too
window = entry()
copy = Copy("mine")
text = ""
after_ten = None
for number, (sound, words) in zip(range(1, HOW_MANY + 1), recordings(FOLDER)):
    hold()
    wait_until("the microphone", lambda: program.log().count("The microphone is being recorded") == number)
    say(sound)
    let_go()
    wait_until("the text", lambda: window.text() != text)
    before, text = text, window.text()
    assert text.startswith(before)
    heard = text[len(before):]
    alike = difflib.SequenceMatcher(None, words, words_of(heard), False).ratio()
    print(f"{number:3} {alike:.2f} {heard.strip()}", flush=True)
    assert alike > 0.7 and heard.startswith((" ", ". ")) == (number > 1), f"said: {words}"
    if number == 10:
        time.sleep(SETTLED)
        after_ten = usage(program.process.pid)
    else:
        time.sleep(random.uniform(0.2, 3))

time.sleep(SETTLED)
assert window.text() == text and clipboard() == "mine"
assert rows("SELECT count(*) FROM history_entry") == [(HOW_MANY,)]
assert rows("SELECT count(*) FROM ordinary_attempt") == [(HOW_MANY,)]
now = usage(program.process.pid)
print("after the tenth:", after_ten, "at the end:", now)
assert not after_ten or now.is_like(after_ten)
assert program.end() == 0
