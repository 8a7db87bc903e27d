#!/usr/bin/python3
"""What a day with thousands of dictations costs: at rest with the list in view, while it is scrolled, and once one more
comes.

    tests/support/desktop.py --sound -- benchmarks/long_day.py build/release/bin [TEXTS...]
"""
import os
import pathlib
import statistics
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests/support"))
from program import (DATA, Program, entry, hold, let_go, nodes, say, shutil, speech, subprocess, wait_until,
                     xdotool)
from usage import children, usage

import gi

gi.require_version("Gdk", "3.0")
from gi.repository import Atspi, Gdk, GLib

BIN = pathlib.Path(sys.argv[1])
REST = 30  # seconds
TICKS = os.sysconf("SC_CLK_TCK")


def processes():
    main = program.process.pid
    return [main, *children(main, "WebKit")]


def processor_time():
    """In seconds, of the program and its pages."""
    fields = [pathlib.Path(f"/proc/{each}/stat").read_text().rpartition(")")[2].split() for each in processes()]
    return sum(int(field[11]) + int(field[12]) for field in fields) / TICKS


def load(seconds=REST):
    before = processor_time()
    time.sleep(seconds)
    return 100 * (processor_time() - before) / seconds


def area():
    """A part of the list on the screen."""
    try:
        for node in nodes("Parlomo"):
            if node.get_role_name() == "entry" and node.get_name() == "Search dictations":
                box = Atspi.Component.get_extents(node, Atspi.CoordType.SCREEN)
                return box.x - 300, box.y + box.height + 20, 500, 300
    except GLib.Error:  # it changed meanwhile
        pass
    return None


def pixels(place):
    return Gdk.pixbuf_get_from_window(Gdk.get_default_root_window(), *place).get_pixels()


def scroll(place, steps):
    """Milliseconds until each turn of the wheel shows."""
    xdotool("mousemove", str(place[0] + 50), str(place[1] + 100))
    times = []
    for _ in range(steps):
        before, began = pixels(place), time.monotonic()
        xdotool("click", "5")
        while pixels(place) == before and time.monotonic() - began < 2:
            pass
        times.append(1000 * (time.monotonic() - began))
        time.sleep(max(0, 0.05 - (time.monotonic() - began)))
    return times


for texts in sys.argv[2:] or ("100", "10000"):
    shutil.rmtree(DATA, ignore_errors=True)
    program = Program(BIN, watched=False)
    program.end()
    subprocess.run((BIN / "fill-history", texts, "1", texts), check=True)
    program = Program(BIN, watched=False)
    place = wait_until("the list", area)
    time.sleep(40)  # nobody watches for the start any more
    at_rest = load()
    before = usage(*processes())
    turns = scroll(place, 200)
    after = usage(*processes())
    other = entry()
    began = processor_time()
    hold()
    wait_until("the microphone", lambda: "The microphone is being recorded" in program.log())
    say(speech())
    let_go()
    wait_until("the text", other.text)
    time.sleep(5)
    one_more = processor_time() - began
    time.sleep(40)
    later = usage(*processes())
    print(f"{texts} texts on one day: {at_rest:.2f} % of a core at rest, {before.threads} threads, "
          f"{before.megabytes:.0f} MB; a turn of the wheel shows after {statistics.median(turns):.0f} ms, the slowest of "
          f"{len(turns)} after {max(turns):.0f}, and {after.megabytes:.0f} MB then; one more dictation takes "
          f"{one_more:.1f} s of a processor; {later.threads} threads and {later.megabytes:.0f} MB later", flush=True)
    other.end()
    program.end()
