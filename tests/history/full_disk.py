#!/usr/bin/python3
"""Where the disk is full, people can still delete what they dictated, and then dictate again. A start that has to tidy
up after a crash works, too.

    desktop.py --sound -- full_disk.py FOLDER-OF-THE-PROGRAM
"""
import sys

from console import Core
from program import *

if sys.argv[2:] != ["mounts"]:
    if not can_mount():
        print("no disk can be mounted here")
        sys.exit()
    os.execvp(OWN_MOUNTS[0], (*OWN_MOUNTS, sys.executable, *sys.argv, "mounts"))
DATA.mkdir(parents=True)
subprocess.run(("mount", "-t", "tmpfs", "-o", "size=50m", "tmpfs", DATA), check=True)


def start_core():
    return Core(sys.argv[1], open(FOLDER / "quillvox-core.log", "a"), AS_ONESELF)


def fill():
    """To the last byte."""
    with open(DATA / "filler", "ab", buffering=0) as filler:
        for size in (1 << 20, 4096, 1):
            try:
                while True:
                    filler.write(bytes(size))
            except OSError:
                pass


for kept in (7, 0):  # days that recordings are kept
    (DATA / "settings_store.json").write_text(json.dumps({"settings": SETTINGS}))
    core = start_core()
    assert core.call("set_history_audio", days=kept)[0]
    texts = [core.dictate() for _ in range(3)]
    if kept:
        wait_until("the recordings", lambda: core.call("history_audio_status", ids=[])[1]["count"] == 3)
    wait_until("the copy of the profile", (DATA / "product-profile.copy").exists)
    fill()
    core.kill()
    core = start_core()
    assert {entry["id"] for entry in core.search("")} >= set(texts)
    assert core.call("delete_history_entry", id=texts[0]) == (True, None)
    if kept:
        assert core.call("delete_history_audio", id=texts[1]) == (True, None)
    assert core.call("clear_history") == (True, None)
    assert core.search("") == []
    print("recordings kept for", kept, "days:", shutil.disk_usage(DATA).free >> 10, "KiB are free", flush=True)
    core.dictate()
    core.end()
    (DATA / "filler").unlink()
