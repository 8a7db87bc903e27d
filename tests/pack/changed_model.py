#!/usr/bin/python3
"""A model that changed since the pack was checked takes part in no dictation, and the user is told; once it is whole
again, so is dictation.

    desktop.py --sound -- changed_model.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys

from program import *

own = copy_of(sys.argv[1])
program = Program(own)
window = entry()


def dictate(expected):
    hold()
    wait_for_indicator("Speak now")
    say(speech())
    let_go()
    wait_until("the text", lambda: window.words() == expected)


dictate(SENTENCE)
model = own / "speech-pack/files/models/tokens.txt"
good = model.read_bytes()
model.write_bytes(bytes([good[0] ^ 1]) + good[1:])
hold()
wait_for_indicator("Failed to Load Model")
let_go()
wait_until("the window to tell", lambda: any("install Parlomo anew" in text for text in shown("Parlomo")))
wait_until("the notice", lambda: "Failed to Load Model" in shown("Parlomo"))
assert window.words() == SENTENCE

model.write_bytes(good)
hold()  # still refused, but the pack is looked at again
wait_until("the pack", lambda: any("and speak" in text for text in shown("Parlomo")))
let_go()
dictate(f"{SENTENCE} {SENTENCE}")
assert program.end() == 0
