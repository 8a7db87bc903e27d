#!/usr/bin/python3
"""A new version takes the place of the old one, or the old one goes on with every text: whatever the new one does, and
however often all of it is killed.

    desktop.py --sound -- trials.py FOLDER-OF-THE-PROGRAM [NUMBER-OF-KILLS]

With a number of kills it also waits for a version that hangs, which takes three minutes.
"""
import random
import signal
import subprocess
import sys
import time

from installed import ROOT, end, installed, processes, renumber
from program import *

OLD, NEW = "0.12.16", "0.12.17"
PENDING, FAILED = ROOT / "update-pending.json", ROOT / "update-failed.txt"
KILLS = int(sys.argv[2]) if len(sys.argv) > 2 else 5


def put_there(version):
    """The build, under another number."""
    place = ROOT / version
    shutil.rmtree(place, ignore_errors=True)  # a program that was killed may have removed a part of it
    shutil.copytree(built, place)
    renumber(place, version)


def arrange():
    """The old version is installed, and the next start tries the new one."""
    for name in (OLD, NEW):
        put_there(name)
    for file in (ROOT / "app", PENDING, FAILED):
        file.unlink(missing_ok=True)
    (ROOT / "app").symlink_to(OLD)
    PENDING.write_text(json.dumps({"from": OLD, "to": NEW, "tries": 0}))


def texts():
    return rows("SELECT count(*) FROM history_entry")[0][0]


def works(version):
    """It is installed, alone, and somebody dictates with it. Then they log out."""
    wait_until("its window", lambda: xdotool("getactivewindow", "getwindowname") == "Parlomo")
    wait_until(f"{version} alone", lambda: set(processes().values()) == {version} and installed() == version)
    window = entry()
    dictate()
    wait_until("the text", lambda: SENTENCE in window.words())
    window.end()
    wait_until("the end of the trial", lambda: not list(DATA.glob("before-update*")) and not PENDING.exists())
    end()


built = copy_of(sys.argv[1])
for arguments in ([], ["--start-hidden"]):
    arrange()
    program = Program(ROOT / "app", *arguments, wait=False)
    if arguments:
        wait_until("the trial", lambda: not PENDING.exists() or '"tries":0' not in PENDING.read_text().replace(" ", ""))
        assert program.again() == 0  # reaches the new version, whose window this shows
    wait_until("the new version", lambda: installed() == NEW)
    print(f"{arguments}: the new version works after {time.monotonic() - program.began:.2f} s")
    works(NEW)
    assert program.process.wait(timeout=10) == 0 and not (ROOT / OLD).exists()

spoil = f"""sqlite3 {DATA}/product-profile.sqlite3 'PRAGMA user_version = 99; DELETE FROM history_entry'
echo x >{DATA}/settings_store.json; kill -9 $$"""
failures = {"ends at once": "exit 0", "raises the schema and dies": spoil, "lacks a library": None}
if len(sys.argv) > 2:
    failures["hangs"] = "exec sleep 1000"
before = texts()
for what, script in failures.items():
    arrange()
    if script:
        (ROOT / NEW / "quillvox").write_text(f"#!/bin/sh\n{script}\n")
    else:
        (ROOT / NEW / "quillvox-desktop.so").unlink()
    if what != "hangs":
        nowhere = subprocess.run((ROOT / "app/quillvox",), env={**os.environ, "DISPLAY": ""}, capture_output=True)
        assert nowhere.returncode == 1 and not FAILED.exists()  # the old one didn't work either
    program = Program(ROOT / "app", wait=False)
    wait_until("the old version", FAILED.exists, seconds=200)
    wait_until("the notice", lambda: any("again, with all your texts" in text for text in shown("Parlomo")))
    print(f"a new version that {what}: the old one works after {time.monotonic() - program.began:.2f} s")
    assert FAILED.read_text() == NEW and texts() == before
    works(OLD)
    before += 1
    assert not (ROOT / NEW).exists()

for kills in range(KILLS):
    if not PENDING.exists():
        arrange()
    program = subprocess.Popen((ROOT / "app/quillvox",), stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    time.sleep(random.uniform(0, 1))
    end(signal.SIGKILL)
    program.wait()
Program(ROOT / "app", wait=False)
wait_until("one of the two", lambda: not PENDING.exists() and processes())
assert texts() == before
works(installed())
print(f"killed {KILLS} times: the next start works")
