#!/usr/bin/python3
"""How long the program takes from its start until the dictation key works, with the speech pack verified: from the
build folder, and installed.

    tests/support/desktop.py --sound -- benchmarks/start_up.py build/release/bin [STARTS [KEPT-TEXTS]]
"""
import datetime
import pathlib
import statistics
import subprocess
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests/support"))
from program import Program, copy_of, wait_until

MILESTONES = ("Shortcuts initialized successfully", "speech pack revision")


def logged(program, text):
    """When the program wrote this, or None."""
    for line in program.log().splitlines():
        if text in line:
            return datetime.datetime.fromisoformat(line.split()[0].replace("Z", "+00:00")).timestamp()


def one_start(place=sys.argv[1]):
    began = time.time()
    program = Program(place, wait=False)
    wait_until("the start", lambda: all(logged(program, text) for text in MILESTONES))
    times = [logged(program, text) - began for text in MILESTONES]
    program.end()
    return times


starts = int(sys.argv[2]) if len(sys.argv) > 2 else 20
texts = sys.argv[3] if len(sys.argv) > 3 else "100000"
one_start()  # makes the new user's files
subprocess.run((pathlib.Path(sys.argv[1]) / "fill-history", texts, "6"), check=True)
installed = copy_of(sys.argv[1], "installed/version").with_name("app")
installed.symlink_to("version")
results = [(one_start(), one_start(installed)) for _ in range(starts)]  # by turns, so that both have the same luck
for place, rounds in zip(("built", "installed"), zip(*results)):
    for name, times in zip(("dictation key", "speech pack"), zip(*rounds)):
        print(f"{place:9} {name:14} median {statistics.median(times):.3f} s, {min(times):.3f} to {max(times):.3f} s")
