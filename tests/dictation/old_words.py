#!/usr/bin/python3
"""The settings of an older version are damaged at the first start. The user dictates all the same, and has the words that
were in them once somebody mends the copy.

    desktop.py --sound -- old_words.py FOLDER-OF-THE-PROGRAM
"""
import sys

from program import *

DAMAGED = '{"settings":{"custom_words":["Zebrano'

DATA.mkdir(parents=True, mode=0o700)
(DATA / "settings_store.json").write_text(DAMAGED)
program = Program(sys.argv[1], wait=False)
wait_until("the message", lambda: any("couldn't read your settings" in text for text in shown("Warning")))
window = entry()
dictate()
wait_until("the text", lambda: window.words() == SENTENCE)
assert program.end() == 0

copy = DATA / "settings_store.dictionary-recovery.json"
assert copy.read_text() == DAMAGED
(DATA / "settings_store.json").write_text(json.dumps({"settings": SETTINGS}))  # they are through with the setup
program = Program(sys.argv[1])
wait_until("the page of the words", lambda: press("Parlomo", "Words"))
wait_until("the advice", lambda: any(copy.name in text for text in shown("Parlomo")))
assert program.end() == 0

copy.write_text(DAMAGED + '"]}}')
program = Program(sys.argv[1])
assert rows("SELECT enabled FROM dictionary_rule WHERE source = 'Zebrano'") == [(1,)]
assert program.end() == 0
