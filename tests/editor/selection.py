#!/usr/bin/python3
"""Somebody selects a text and says what to do with it.

    desktop.py --sound -- selection.py FOLDER-OF-THE-PROGRAM
"""
import json
import pathlib
import sys

from language_model import MODEL, bring
from program import *

SAID = "Перенеси только встречу на 15 мая."
BEFORE, AFTER = "Ждём на встречу 12 мая. С собой бумаги", "Ждём на встречу 15 мая. С собой бумаги"


def answer(**reply):
    MODEL.with_suffix(".reply").write_text(json.dumps({"version": 1, "segment": 0, **reply}, ensure_ascii=False))


built = pathlib.Path(sys.argv[1])
place = copy_of(built)
packed = bring(place, built / "scripted-editing-server", SAID)
assert packed.returncode == 0, packed
program = Program(place)
window = Window("Entry", "zenity", "--entry", "--title", "Entry", "--entry-text", BEFORE)

xdotool("key", "ctrl+a")
answer(decision="unchanged")
dictate()
wait_for_indicator("The text couldn’t be edited")
assert window.text() == BEFORE, window.text()

answer(decision="replace", text=AFTER)
dictate()
wait_until("the text", lambda: window.text() == AFTER)
wait_for_indicator("Text inserted")
assert rows("SELECT role FROM job_stage_part ORDER BY role") == [("instruction",), ("replacement",), ("source",)]
assert rows("SELECT count(*) FROM history_entry") == [(0,)]

xdotool("key", "ctrl+End")  # nothing is selected
dictate()
wait_until("the words", lambda: window.text() == f"{AFTER} перенеси только встречу на 15 мая")
assert program.end() == 0
