#!/usr/bin/python3
"""Somebody doesn't wait for their texts: ten sentences, each begun 0.1 s after the last key was let go, stand in the
field in their order.

    desktop.py --sound -- in_a_row.py FOLDER-OF-THE-PROGRAM HOW-OFTEN [busy]

Busy: two other programs for each processor want all of its time.
"""
import difflib
import os
import sys
import time

from program import *

HOW_OFTEN, BUSY = int(sys.argv[2]), "busy" in sys.argv
GAP = 0.1
TEN = SENTENCES[:10]


def lost(heard):
    """The sentences that the text lacks, or has elsewhere. A word may be misheard."""
    same = difflib.SequenceMatcher(None, " ".join(TEN), heard, False).get_matching_blocks()
    places = {place for start, _, length in same for place in range(start, start + length)}
    missing, begin = [], 0
    for sentence in TEN:
        if len(places & set(range(begin, begin + len(sentence)))) < 0.7 * len(sentence):
            missing.append(sentence)
        begin += len(sentence) + 1
    return missing


def recorded():
    return program.log().count("The microphone is being recorded")


program = Program(sys.argv[1], watched=False)
sounds = [speech(sentence) for sentence in TEN]
window = entry()
if BUSY:
    for _ in range(2 * len(os.sched_getaffinity(0))):
        start(("sh", "-c", "while :; do :; done"))
for turn in range(HOW_OFTEN):
    opening = []
    for sound in sounds:
        before = recorded()
        pressed = time.monotonic()
        hold()
        wait_until("the microphone", lambda: recorded() > before)
        opening.append(time.monotonic() - pressed)
        say(sound)
        let_go()
        time.sleep(GAP)
    released = time.monotonic()
    wait_until(lambda: f"ten texts in “{window.text()}”", lambda: not lost(window.words()), 120)
    print(f"{turn + 1}: the microphone after {min(opening):.2f} to {max(opening):.2f} s, "
          f"the last text after {time.monotonic() - released:.1f} s", flush=True)
    assert len(window.words().split()) < 1.1 * len(" ".join(TEN).split()), f"twice: {window.text()}"
    window.end()
    window = entry()
assert program.end() == 0
