#!/usr/bin/python3
"""Somebody lets a language model of their own edit what they dictate.

    desktop.py --sound -- own_language_model.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import subprocess
import sys

from language_model import MODEL, bring
from main_window import PAGE, choose, look_at, save_to, sees
from program import *

built = pathlib.Path(sys.argv[1])
place = copy_of(built)

refused = bring(place, "/bin/false", "so um we go home")
assert refused.returncode == 1 and "the language model can't be used: server_crashed" in refused.stderr, refused
packed = bring(place, built / "scripted-editing-server", "so um we go home")
assert packed.returncode == 0, packed

program = Program(place)
window = entry()
dictate()
wait_until("the text", lambda: window.text() == "So we go home")
assert "The language model has seen a text" in program.log()

# A model that never answers.
heard = MODEL.with_suffix(".heard")
MODEL.with_suffix(".script").write_text("/completion|silence\n")
dictate()
wait_until("the question", lambda: heard.exists() and "/completion" in heard.read_text())
xdotool("key", "Escape")
escaped = time.monotonic()
wait_until("its end", lambda: "The language model didn't edit all of a text: cancelled" in program.log())
assert time.monotonic() - escaped < 0.3, time.monotonic() - escaped
wait_for_indicator("Canceled")

# Or they want the text as it was recognised, without waiting for the model.
heard.unlink()
dictate()
wait_until("the question", heard.exists)


def click(button, done):
    """Until it has worked: on a busy machine the button still moves, and it goes as soon as it was heard."""
    def has_worked():
        press("Recording", button)
        return done()
    wait_until(button, has_worked)


click("Get original transcript", lambda: "Text ready" in indicator())
click("Copy", lambda: clipboard() == "so um we go home")


def servers():
    return subprocess.run(("pgrep", "-f", "editor/llama-server"), capture_output=True, text=True).stdout.split()


def traces():
    """Of what was dictated, on the disk."""
    tables = "result_artifact", "result_entry", "result_receipt", "history_entry", "history_audio", "segment_worker"
    return [*(rows(f"SELECT count(*) FROM {table}")[0][0] for table in tables),
            rows("SELECT count(*) FROM capture", database="recording-spool.sqlite3")[0][0],
            len([path for path in (DATA / "results").rglob("*") if path.is_file()])]


# It dies while the model edits. Somebody who has switched the history off gets the text as it was spoken.
wait_until("the server's end", lambda: not servers())
look_at()
choose("Settings", "Data & privacy", "Keep texts", "Don’t store", "Keep recordings", "Don’t store", "Dictations")
sees("New dictations are not saved")
before = traces()
heard.unlink()
window.to_front()
dictate()
wait_until("the question", heard.exists)
assert servers()
program.kill()
wait_until("the server's end", lambda: not servers(), 1)

program = Program(place)
look_at()
choose("Get text")
sees("so um we go home")
choose("Copy")
wait_until("the copy", lambda: clipboard() == "so um we go home")
assert save_to(FOLDER / "saved.txt") == "so um we go home"
xdotool("key", "Escape")
choose("Delete")
sees("Delete the recovery copy?")
choose("Delete")
wait_until(lambda: f"{traces()} to be {before}", lambda: traces() == before, 20)
assert program.end() == 0
