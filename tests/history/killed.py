#!/usr/bin/python3
"""The program is killed while it exports and deletes dictations. The old file is whole, and of each dictation everything
is there or nothing.

    desktop.py --sound -- killed.py FOLDER-OF-THE-PROGRAM
"""
import itertools
import json
import pathlib
import random
import sys
import threading

from console import Core
from program import *

PROGRAM = pathlib.Path(sys.argv[1])
TEXTS = 1000
KILLS = 5
LONGEST = 0.3  # seconds until the program dies; an export takes as long


def start_core():
    core = Core(PROGRAM)
    core.search("")
    return core


def die_soon():
    threading.Timer(random.uniform(0, LONGEST), core.kill).start()


def texts():
    """Of the listed dictations and on disk."""
    listed = itertools.chain(*rows("SELECT lower(hex(original)), lower(hex(ready)) FROM history_entry"))
    return {text for text in listed if text}, {path.stem for path in DATA.glob("results/*/*.artifact")}


core = start_core()  # makes the new user's files
core.end()
subprocess.run((PROGRAM / "fill-history", str(TEXTS), "6", str(TEXTS)), check=True)
core = start_core()

exported = FOLDER / "history.json"
whole = 0
for _ in range(KILLS):
    exported.write_text("old")
    die_soon()
    core.begin("export_history", selection={"kind": "all"}, format="json", path=str(exported))
    core.process.wait()
    if exported.read_text() != "old":
        assert len(json.loads(exported.read_text())["entries"]) == TEXTS
        whole += 1
    core = start_core()
print(f"killed while exporting: {whole} of {KILLS} files were written before, the others stayed as they were", flush=True)

for _ in range(KILLS):
    entries = core.search("", 100)
    die_soon()
    try:
        for entry in entries:
            core.begin("delete_history_entry", id=entry["id"])
    except BrokenPipeError:
        pass
    core.process.wait()
    core = start_core()
    left, files = texts()
    wait_until("the rest of the files to go", lambda: texts()[0] == texts()[1], 10)
    print(f"killed while deleting: {len(left)} texts are left, {len(files - left)} files went later", flush=True)
assert 0 < len(left) < TEXTS
core.end()
