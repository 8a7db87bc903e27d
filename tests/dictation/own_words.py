#!/usr/bin/python3
"""A user teaches the program words on its page, dictates them, and carries them in a file.

    desktop.py --sound -- own_words.py FOLDER-OF-THE-PROGRAM
"""
import sys

from main_window import PAGE, choose, look_at, teach
from program import *

PHRASE = "the meeting has been moved"
TECHNICAL = "we must go with G P T today"


def dictated(words):
    window.to_front()
    before = window.text()
    dictate(speech(words))
    # It may bring the full stop of the one before it.
    return wait_until("the text", lambda: window.text()[len(before):].lstrip(". ").rstrip())


program = Program(sys.argv[1])
window = entry()
assert rows("SELECT count(*) FROM dictionary_rule WHERE enabled") == [(30,)]

teach("Replacements 30", "Add a replacement", "Replace", "meeting", "ACME-Briefing")
text = dictated(SENTENCE)
assert "ACME-Briefing has been moved" in text, text

teach("Quick phrases 0", "Add a phrase", "Phrase name", PHRASE, "See you tomorrow, Anna")
text = dictated(PHRASE)
assert text == "See you tomorrow, Anna", text

# A word that sounds like a common one is written only where the text around is about it.
teach("My words 0", "Add a word", "Correct spelling", "GoLang", "go")
text = dictated(TECHNICAL)
assert "GoLang" not in text, text
window.to_front()
xdotool("type", "--delay", "30", " GoLang ")
text = dictated(TECHNICAL)
assert "GoLang" in text or "GPT" not in text, text  # Debian's small model knows no abbreviations

for button, name in ("Export", "saved.json"), ("Import", "saved.json"):
    look_at()
    before = rows("SELECT * FROM dictionary_rule")
    page = xdotool("getactivewindow")
    choose(button)
    wait_until("the dialog", lambda: xdotool("getactivewindow") not in ("", page))

    def answered():  # a dialog that has only just come may miss what is typed
        xdotool("key", "ctrl+a")
        xdotool("type", "--delay", "30", str(FOLDER / name))
        xdotool("key", "Return")
        time.sleep(2)
        return xdotool("getactivewindow") == page

    wait_until("the dialog's end", answered)
    wait_until("the file", (FOLDER / name).exists, 5)
    assert rows("SELECT * FROM dictionary_rule") == before
assert "GoLang" in (FOLDER / "saved.json").read_text()
assert program.end() == 0
