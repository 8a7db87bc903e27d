#!/usr/bin/python3
"""What can't start says so in a window, and leaves the user's data as it is.

    desktop.py -- trouble.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from program import *  # noqa: E402, F403


def refusal(started):
    """Why the program doesn't start. It ends once the user has read it."""
    reason = wait_until("the reason", lambda: " ".join(shown("Error")))
    xdotool("search", "--sync", "--onlyvisible", "--name", "^Parlomo$", "windowactivate", "--sync")
    xdotool("key", "Escape")
    assert started.process.wait(timeout=30) == 1
    return reason


# A profile that can't be read: there is no dictation, but everything else.
DATA.mkdir(parents=True)
profile = DATA / "product-profile.sqlite3"
profile.write_text("not a database, but perhaps somebody can mend it")
program = Program(sys.argv[1], wait=False)
wait_until("the message", lambda: any("What you have dictated is kept" in text for text in shown("Warning")))
assert program.again("--toggle-transcription") == 0
assert program.end() == 0
assert profile.read_text().startswith("not a database")

# Old settings whose words nobody can read stay as they are.
settings = DATA / "settings_store.json"
words = '{"settings":{"custom_words":{"an":"unknown form"}}}'
settings.write_text(words)
program = Program(sys.argv[1], wait=False)
assert "cannot protect vocabulary without a readable product profile" in refusal(program)
assert settings.read_text() == words

# No place for any data.
DATA.rename(FOLDER / "away")
DATA.write_text("a file in the folder's place")
program = Program(sys.argv[1], wait=False)
assert "can't be used" in refusal(program)
