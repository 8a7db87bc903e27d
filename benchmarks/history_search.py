#!/usr/bin/python3
"""How long the list of past dictations and its search take, through the command that the pages call.

    tests/support/desktop.py --sound -- benchmarks/history_search.py build/release/bin [TEXTS [ROUNDS]]
"""
import pathlib
import statistics
import subprocess
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests/support"))
from console import Core

FOLDER = pathlib.Path(sys.argv[1])
TEXTS = sys.argv[2] if len(sys.argv) > 2 else "100000"
ROUNDS = int(sys.argv[3]) if len(sys.argv) > 3 else 50
STARTS = 5


def search(word):
    """After how many milliseconds how many entries came."""
    began = time.perf_counter()
    entries = core.search(word)
    return 1000 * (time.perf_counter() - began), len(entries)


def show(name, answers):
    times = [milliseconds for milliseconds, _ in answers]
    print(f"| {name} | {statistics.median(times):.1f} | {max(times):.1f} |")


core = Core(FOLDER)  # makes the new user's files
core.search("")
core.end()
subprocess.run((FOLDER / "fill-history", TEXTS, "6"), check=True)

print(f"{TEXTS} texts; milliseconds for a page of 50: median, worst")
first = []
for _ in range(STARTS):
    core = Core(FOLDER)
    core.search("")
    first.append(search("quartermaster"))
    if len(first) < STARTS:
        core.end()
show("the first search, right after the start", first)
for name, word in (("no word", ""), ("a rare word", "quartermaster"), ("a frequent word", "MEETING"),
                   ("a word that occurs nowhere", "xylograph"),
                   ("a frequent Russian word", "\u0412\u0421\u0422\u0420\u0415\u0427\u0410")):
    show(name, [search(word) for _ in range(ROUNDS)])
core.end()
