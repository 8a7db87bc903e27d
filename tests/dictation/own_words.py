#!/usr/bin/python3
"""A user teaches the program a replacement and a phrase on its page, and dictates them.

    desktop.py --sound -- own_words.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from program import *  # noqa: E402, F403

PAGE = "Parlomo"


def teach(tab, button, source, replacement):
    xdotool("search", "--onlyvisible", "--name", f"^{PAGE}$", "windowactivate", "--sync")
    for name in ("Words", tab, button):
        wait_until(name, lambda: press(PAGE, name))
    wait_until("the form", lambda: press(PAGE, "Cancel") and press(PAGE, button))
    xdotool("sleep", "0.3", "type", source)
    xdotool("key", "Tab", "type", replacement)
    wait_until("the button", lambda: press(PAGE, "Save"))
    wait_until("the rule", lambda: rows("SELECT 1 FROM dictionary_rule WHERE source = ?", source))


def dictated():
    window.to_front()
    before = window.text()
    dictate()
    return wait_until("the text", lambda: window.text()[len(before):].strip())


program = Program(sys.argv[1])
window = entry()
assert rows("SELECT count(*) FROM dictionary_rule WHERE enabled") == [(30,)]

teach("Replacements 30", "Add a replacement", "meeting", "ACME-Briefing")
text = dictated()
assert "ACME-Briefing has been moved" in text, text

teach("Quick phrases 0", "Add a phrase", SENTENCE, "See you tomorrow, Anna")
text = dictated()
assert text == "See you tomorrow, Anna", text
assert program.end() == 0
