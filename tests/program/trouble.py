#!/usr/bin/python3
"""What can't start says so in a window, and leaves the user's data as it is.

    desktop.py -- trouble.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys

from program import *


def refusal(started):
    """Why the program doesn't start. It ends once the user has read it."""
    reason = wait_until("the reason", lambda: " ".join(shown("Error")))
    xdotool("search", "--sync", "--onlyvisible", "--all", "--pid", str(started.process.pid), "--name", "^Parlomo$",
            "windowactivate", "--sync")
    xdotool("key", "Escape")
    assert started.process.wait(timeout=30) == 1
    return reason


# A profile that can't be used: there is no dictation, but everything else.
profile = DATA / "product-profile.sqlite3"
profile.mkdir(parents=True)
program = Program(sys.argv[1], wait=False)
wait_until("the message", lambda: any("What you have dictated is kept" in text for text in shown("Warning")))

# Somebody mends it and starts the program again, which takes the first one's place. What is only damaged is replaced.
profile.rmdir()
profile.write_text("not a database, but perhaps somebody wants to see it")
again = Program(sys.argv[1])
assert program.process.wait(timeout=10) == 0
wait_until("the message", lambda: any("a copy has taken its place" in text for text in shown("Warning")))
assert [kept.read_text() for kept in DATA.glob("product-profile.damaged-*")][0].startswith("not a database")

# Another session knows nothing of the running program, but finds the same data.
session = FOLDER / "session"
session.mkdir(mode=0o700)
editor = entry()
program = Program(sys.argv[1], wait=False, XDG_RUNTIME_DIR=str(session))
wait_until("the reason", lambda: shown("Error"))
xdotool("type", "still mine")
assert editor.text() == "still mine"
editor.end()
assert "already running" in refusal(program)
assert again.end() == 0

# Without the key that sealed them the data can't be read. The message says what has to come back.
key = pathlib.Path.home() / ".config/local.quillvox.desktop/user.key"
key.rename(FOLDER / "user.key")
program = Program(sys.argv[1], wait=False)
wait_until("the message", lambda: any(f"Bring back the old file {key}" in text for text in shown("Warning")))
(FOLDER / "user.key").rename(key)
again = Program(sys.argv[1])
assert again.end() == 0
profile.unlink()
profile.mkdir()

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
