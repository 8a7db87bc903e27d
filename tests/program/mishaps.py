#!/usr/bin/python3
"""What happens to the pages: their process dies while somebody dictates, and the disk is full when a setting is changed.

    desktop.py --sound -- mishaps.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys

from program import *

PAGE = "Parlomo"


def choose(*names):
    for name in names:
        wait_until(name, lambda: press(PAGE, name))


def reads(text):
    return any(text in shown_text for shown_text in shown(PAGE))


def page_processes():
    return subprocess.run(("pgrep", "-P", str(program.process.pid), "WebKitWebProc"), capture_output=True,
                          text=True).stdout.split()


program = Program(sys.argv[1], disk="50m" if can_mount() else None)
choose("Settings", "Appearance")
wait_until("the settings", lambda: reads("Dictation indicator"))
window = entry()
hold()
wait_for_indicator("Speak now")
voice = start(("paplay", "--device=vmic", speech()))
wait_for_indicator("Recording")
for process in page_processes():
    os.kill(int(process), signal.SIGKILL)
voice.wait()
let_go()
wait_until("the text", lambda: window.words() == SENTENCE)
wait_until("the same place", lambda: reads("Dictation indicator"))

if can_mount():
    data = pathlib.Path(f"/proc/{program.process.pid}/root{DATA}")
    before = (data / "settings_store.json").read_bytes()
    subprocess.run(("dd", "if=/dev/zero", f"of={data / 'filler'}", "bs=4k"), capture_output=True)
    choose("Top left")
    wait_until("the reason", lambda: reads("Could not save the setting"))
    assert reads("Bottom center") and (data / "settings_store.json").read_bytes() == before
    (data / "filler").unlink()
    choose("Top left")
    wait_until("the new place", lambda: reads("Top left") and not reads("Could not save the setting"))
assert program.end() == 0
