#!/usr/bin/python3
"""How much longer people wait for a dictated text while the program has more to do.

    tests/support/desktop.py --sound -- benchmarks/busy_dictations.py build/release/bin [ROUNDS [TEXTS]]

Each round has one dictation of each kind: with nothing else going on, and while the past dictations are searched
without a pause. Then the same with 10,000 words of the user's own.
"""
import json
import pathlib
import re
import statistics
import subprocess
import sys
import threading
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests/support"))
from console import Core
from program import FOLDER, SENTENCE, entry, hold, let_go, say, speech, wait_until

PROGRAM = pathlib.Path(sys.argv[1])
ROUNDS = int(sys.argv[2]) if len(sys.argv) > 2 else 10
TEXTS = sys.argv[3] if len(sys.argv) > 3 else "100000"
RULES = 10_000


class Searches:
    """One after the other, for as long as this lasts."""

    def __enter__(self):
        self.wanted = True
        self.count = 0
        self.thread = threading.Thread(target=self.run)
        self.thread.start()

    def run(self):
        while self.wanted:
            core.search(("meeting", "xylograph", "quartermaster")[self.count % 3])
            self.count += 1

    def __exit__(self, *_):
        self.wanted = False
        self.thread.join()


class Nothing:
    def __enter__(self):
        pass

    def __exit__(self, *_):
        pass


def marks(name):
    return [float(time) for time in re.findall(rf"milestone={name} since_stop_ms=(\S+)", log.read_text())]


def dictate():
    """Milliseconds from the key's release to the paste, and those of them that the recogniser didn't take."""
    global text
    number = len(marks("pasted"))
    hold()
    wait_until("the microphone", lambda: log.read_text().count("The microphone is being recorded") > number)
    say(speech())
    let_go()
    text = f"{text} {SENTENCE}".strip()
    wait_until("the text", lambda: window.words() == text)
    pasted = wait_until("its mark", lambda: marks("pasted")[number:])[0]
    recognised = marks("original_accepted")[-1] - marks("asr_ready")[-1]
    time.sleep(2)  # until the clipboard is the user's again
    return pasted, pasted - recognised


def measure(conditions):
    times = {name: [] for name in conditions}
    dictate()  # the first one loads what the others find
    for _ in range(ROUNDS):
        for name, condition in conditions.items():
            with condition():
                times[name].append(dictate())
    for name, all_times in times.items():
        whole, own = zip(*all_times)
        print(f"| {name} | {statistics.median(whole):.0f} | {max(whole):.0f} | {statistics.median(own):.0f} |", flush=True)


log = FOLDER / "log"
core = Core(PROGRAM, log.open("w"))  # makes the new user's files
core.search("")
core.end()
subprocess.run((PROGRAM / "fill-history", TEXTS, "6"), check=True)
core = Core(PROGRAM, log.open("w"))
window = entry()
text = ""
print(f"{ROUNDS} dictations each; milliseconds from the key's release to the paste: median, worst, and the median without"
      " recognition")
measure({f"{TEXTS} texts": Nothing, "the same, searched without a pause": Searches})

words = FOLDER / "words.json"
words.write_text(json.dumps({"version": 1, "entries": [
    {"rule": {"kind": "replace", "source": f"the kalomi{number}", "replacement": f"Kalomi {number}"}, "enabled": True}
    for number in range(RULES)]}))
core.choose(words)
assert core.call("import_dictionary") == (True, True)
measure({f"and {RULES} words of one's own": Nothing})
core.end()
