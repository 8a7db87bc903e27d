#!/usr/bin/python3
"""The program is killed or ends right after a dictation, and the user's copy, which it was serving, is still there.

    desktop.py --sound -- exit_after_paste.py FOLDER-OF-THE-PROGRAM
"""
import sys
import time

from program import *

program = Program(sys.argv[1])
window = entry()
Copy("mine before")
dictate()
wait_until("the text", lambda: window.words() == SENTENCE)
program.kill()
backups = DATA / "clipboard-recovery"
assert any(backups.iterdir()), "the clipboard was back already, so nothing was proved"
program = Program(sys.argv[1])
assert clipboard() == "mine before"
assert not any(backups.iterdir())
window.end()

window = entry()
copy = Copy("mine")
hold()
wait_for_indicator("Speak now")
say(speech())
let_go()
wait_until("the text", lambda: window.words() == SENTENCE)

asked = time.monotonic()
assert program.end() == 0
print(f"the exit took {time.monotonic() - asked:.2f} s")
assert copy.process.wait(5) == 0, "the clipboard was never taken, so nothing was proved"
assert clipboard() == "mine"
