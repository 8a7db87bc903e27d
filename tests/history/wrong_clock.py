#!/usr/bin/python3
"""A clock that is wrong for one start costs nobody their dictations.

    desktop.py --sound -- wrong_clock.py FOLDER-OF-THE-PROGRAM
"""
import sys
import time

from console import Core
from program import *


def start_core(clock=None):
    return Core(sys.argv[1], open(FOLDER / "quillvox-core.log", "a"), on_date(clock) if clock else ())


def kept(core):
    return {entry["id"] for entry in core.search("")}, core.call("history_audio_status", ids=[])[1]["count"]


DATA.mkdir(parents=True)
(DATA / "settings_store.json").write_text(json.dumps({"settings": SETTINGS}))
core = start_core()
texts = {core.dictate()}
wait_until("the recording", lambda: kept(core) == (texts, 1))
core.end()
for clock in ("+60d", "@1970-01-05 12:00:00"):
    core = start_core(clock)
    print(clock, "shows", kept(core), flush=True)
    texts.add(core.dictate())
    wait_until("the recording", lambda: len(list(DATA.glob("history-audio-v1/*.qva"))) == len(texts))
    core.end()
    core = start_core()
    # What was dictated meanwhile may get its right date a moment later.
    wait_until(lambda: f"all texts and recordings; there are {kept(core)}", lambda: kept(core) == (texts, len(texts)), 10)
    time.sleep(1)
    assert kept(core) == (texts, len(texts))
    core.end()
