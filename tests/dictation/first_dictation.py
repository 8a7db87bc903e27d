#!/usr/bin/python3
"""The first dictation of a new user: they hold the key, speak and let go, and the words stand in the window in front.

    desktop.py --sound -- first_dictation.py FOLDER-OF-THE-PROGRAM
"""
import re
import sys
import time

from program import *

program = Program(sys.argv[1], new_user=True)  # the key works while the setup is shown
window = entry()
copy = Copy("mine")


def since_release(milestone):
    return float(re.findall(rf"milestone={milestone} since_stop_ms=(\S+)", program.log())[-1]) / 1000


def time_added():
    """Dictates the sentence, and answers how long it took without the recogniser's own time."""
    text = f"{window.words()} {SENTENCE}".strip()
    dictate()
    released = time.monotonic()
    wait_until("the text", lambda: window.words() == text)
    took = time.monotonic() - released
    recognition = since_release("text_prepared") - since_release("asr_ready")
    print(f"the text stood there after {took:.2f} s; {recognition:.2f} s of that were the recogniser's")
    return took - recognition


def confirmed():
    """The indicator says so for less than a second."""
    wait_until("the indicator's end", lambda: indicator() == "")
    return any("Text inserted" in now for now in said())


added = time_added()
seen = confirmed()
wait_until("the user's own copy", lambda: clipboard() == "mine", 5)
assert rows("SELECT state, published, dispatched FROM job_ledger") == [("committed", 1, 1)]
assert rows("SELECT count(*) FROM ordinary_attempt") == [(1,)]
assert rows("SELECT count(*) FROM history_entry") == [(1,)]
wait_until("the recording's end", lambda: not rows("SELECT 1 FROM capture", database="recording-spool.sqlite3"), 65)

for _ in range(4):  # other programs may have been busy
    if added > 0.5 or not seen:
        added = min(added, time_added())
        seen = seen or confirmed()
assert added <= 0.5 and seen
assert program.end() == 0
for file in DATA.rglob("*"):  # nobody else may read there what was said
    assert file.is_dir() or b"afternoon" not in file.read_bytes().lower(), file
