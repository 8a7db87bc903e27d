#!/usr/bin/python3
"""How much longer people wait for a dictated text while a new version is fetched and unpacked, and whether any of
their speech is lost.

    tests/support/desktop.py --sound -- benchmarks/updating.py build/release/bin [ROUNDS]

Each round dictates three times with nothing else going on, and then until the new version is ready.
"""
import pathlib
import re
import shutil
import statistics
import subprocess
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests/support"))
from file_server import FileServer
from installed import ROOT, renumber
from program import DATA, FOLDER, SENTENCE, Program, copy_of, dictate, entry, press, wait_until

SOURCES = pathlib.Path(__file__).parents[1]
ROUNDS = int(sys.argv[2]) if len(sys.argv) > 2 else 3
SPEED = 12_000_000  # bytes a second
web, built = FOLDER / "web", copy_of(sys.argv[1])
web.mkdir()


def publish(version):
    renumber(built, version)
    subprocess.run((SOURCES / "setup/release", web, "--origin", f"{server.address}/rate={SPEED}", "--program", built,
                    "A new version"), check=True)


def one_text():
    """Milliseconds from the key's release to the paste."""
    window = entry()
    dictate()
    wait_until("the text", lambda: SENTENCE in window.words())
    window.end()
    time.sleep(2)  # until the clipboard is the user's again
    return float(re.findall(r"milestone=pasted since_stop_ms=(\S+)", program.log())[-1])


times = {"nothing else going on": [], "a new version is fetched and unpacked": []}
with FileServer(web) as server:
    publish("0.12.16")
    ROOT.mkdir(parents=True)
    subprocess.run(("tar", "-C", ROOT, "-xf", web / "updates/0.12.16/Quillvox-Setup.tar.gz"), check=True)
    (ROOT / "quillvox").rename(ROOT / "0.12.16")
    (ROOT / "app").symlink_to("0.12.16")
    publish("0.12.17")
    for _ in range(ROUNDS):
        program = Program(ROOT / "app")
        one_text()  # the first one loads what the others find
        for _ in range(3):
            times["nothing else going on"].append(one_text())
        wait_until("the help", lambda: press("Parlomo", "Help"))
        wait_until("the button", lambda: press("Parlomo", "Check for updates"))  # which fetches it, too
        while not (ROOT / "0.12.17").exists():
            times["a new version is fetched and unpacked"].append(one_text())
        assert "xruns" not in program.log() and "dropped" not in program.log(), program.log()
        program.kill()  # at its end, the new version would take over
        shutil.rmtree(ROOT / "0.12.17")
        shutil.rmtree(DATA / "desktop-updates")
print(f"milliseconds from the key's release to the paste, {ROUNDS} times; no sound was lost")
for name, all_times in times.items():
    print(f"| {name} | {len(all_times)} | {statistics.median(all_times):.0f} | {max(all_times):.0f} |")
