#!/usr/bin/python3
"""How long the list of past dictations and its search take, through the command that the pages call.

    tests/support/desktop.py --sound -- benchmarks/history_search.py build/release/bin [TEXTS [ROUNDS]]
"""
import json
import pathlib
import statistics
import subprocess
import sys
import time

FOLDER = pathlib.Path(sys.argv[1])
TEXTS = sys.argv[2] if len(sys.argv) > 2 else "100000"
ROUNDS = int(sys.argv[3]) if len(sys.argv) > 3 else 50


class Core:
    def __init__(self):
        self.process = subprocess.Popen(FOLDER / "core-console", stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                        stderr=subprocess.DEVNULL, text=True)

    def query(self, word):
        """How many entries came, and after how many milliseconds."""
        query = {"query": {"search": word, "limit": 50}}
        began = time.perf_counter()
        print("main query_history", json.dumps(query), file=self.process.stdin, flush=True)
        for line in self.process.stdout:
            if not line.startswith("!"):
                milliseconds = 1000 * (time.perf_counter() - began)
                assert line.startswith("+ query_history"), line
                return len(json.loads(line.split(" ", 2)[2])["entries"]), milliseconds

    def end(self):
        self.process.stdin.close()
        self.process.wait()


first = Core()  # makes the new user's files
first.query("")
first.end()
subprocess.run((FOLDER / "fill-history", TEXTS, "60"), check=True)

core = Core()
print(f"{TEXTS} texts; milliseconds for a page of 50")
core.query("")
print(f"first search   {core.query('quartermaster')[1]:.0f}")
for name, word in (("no word", ""), ("rare word", "quartermaster"), ("frequent word", "MEETING"), ("unknown word", "xylograph"),
                   ("Russian word", "\u0412\u0421\u0422\u0420\u0415\u0427\u0410")):
    answers = [core.query(word) for _ in range(ROUNDS)]
    times = [milliseconds for _, milliseconds in answers]
    print(f"{name:14} {statistics.median(times):.1f}, worst {max(times):.1f}; {answers[0][0]} found")
core.end()
