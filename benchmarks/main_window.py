#!/usr/bin/python3
"""What people see of the list of past dictations, by the pixels of the real window: how long it takes to show, and how
fast letters appear in the search while results come in.

    tests/support/desktop.py --sound -- benchmarks/main_window.py build/release/bin [TEXTS [DAYS]]
"""
import pathlib
import statistics
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests/support"))
from console import Core
from program import *

gi.require_version("Gdk", "3.0")
from gi.repository import Gdk

FOLDER = pathlib.Path(sys.argv[1])
TEXTS = sys.argv[2] if len(sys.argv) > 2 else "10000"
DAYS = sys.argv[3] if len(sys.argv) > 3 else "365"
ROUNDS = 10
TYPED = "the meeting will open again when summer comes"
PAUSES = 0.06, 0.15, 0.3  # seconds between letters: in the last, results come after each


def place(role, name):
    """Where something lies on the screen."""
    for node in nodes("Parlomo"):
        if node.get_role_name() == role and node.get_name() == name:
            box = Atspi.Component.get_extents(node, Atspi.CoordType.SCREEN)
            return box.x, box.y, box.width, box.height


def pixels(area):
    return Gdk.pixbuf_get_from_window(Gdk.get_default_root_window(), *area).get_pixels()


def click(area):
    x, y, width, height = area
    xdotool("mousemove", str(x + width // 2), str(y + height // 2))
    time.sleep(0.3)
    began = time.monotonic()
    xdotool("click", "1")
    return began


def since(began):
    return 1000 * (time.monotonic() - began)


def show(what, times):
    print(f"| {what} | {statistics.median(times):.0f} | {max(times):.0f} |", flush=True)


settings = pathlib.Path.home() / ".config/gtk-3.0/settings.ini"
settings.parent.mkdir(parents=True, exist_ok=True)
settings.write_text("[Settings]\ngtk-cursor-blink=false\n")  # it would count as a letter
core = Core(FOLDER)  # makes the new user's files
core.search("")
core.end()
subprocess.run((FOLDER / "fill-history", TEXTS, DAYS, "1000"), check=True)

program = Program(FOLDER, watched=False)
search = wait_until("the list", lambda: place("entry", "Search dictations"))
links = [wait_until(name, lambda: place("link", name)) for name in ("Settings", "Dictations")]
x, y, width, height = search
rows_area = links[1][0] + links[1][2] + 60, y + height + 20, x + width - links[1][0] - links[1][2] - 80, 150
print(f"{TEXTS} texts; milliseconds: median, worst")

shown = []
for _ in range(ROUNDS):
    time.sleep(1)
    complete = pixels(rows_area)
    click(links[0])
    wait_until("the settings", lambda: pixels(rows_area) != complete)
    time.sleep(1)
    began = click(links[1])
    wait_until("the list", lambda: pixels(rows_area) == complete)
    shown.append(since(began))
show("a click until the list stands there", shown)

click(search)
for pause in PAUSES:
    letters = []
    for letter in TYPED:
        before = pixels(search)
        began = time.monotonic()
        xdotool("key", "space" if letter == " " else letter)
        if letter != " ":
            wait_until("the letter", lambda: pixels(search) != before)
            letters.append(since(began))
        time.sleep(max(0, pause - (time.monotonic() - began)))
    show(f"a letter until it stands in the search, one every {pause} s", letters)
    xdotool("key", "Escape")
    time.sleep(1)
assert program.end() == 0
