#!/usr/bin/python3
"""Dictations as somebody sees them who writes in an editor: the indicator is there, and never in the way. Then they
look at the main window.

    desktop.py --sound -- indicator_over_editor.py FOLDER-OF-THE-PROGRAM
"""
import os
import signal
import subprocess
import sys

from program import *


WORDS = 56  # pixels above the disc, where the words stand


def look(name):
    if "QUILLVOX_SCREENSHOTS" in os.environ:
        screenshot(f"{os.environ['QUILLVOX_SCREENSHOTS']}/{name}.png")


def web_processes():
    children = subprocess.run(("pgrep", "-P", str(program.process.pid), "WebKitWebProces"),
                              capture_output=True, text=True)
    return {int(number) for number in children.stdout.split()}


def indicator_place():
    geometry = xdotool("search", "--name", "^Recording$", "getwindowgeometry", "--shell")
    return {name: int(value) for name, value in (line.split("=") for line in geometry.splitlines())}


def last_used(window):
    """What the window manager is told. One that keeps other programs from stealing the focus goes by it."""
    return int(subprocess.run(("xprop", "-id", window, "_NET_WM_USER_TIME"), capture_output=True, text=True)
               .stdout.split("=")[1])


def pixels(width, above=0):
    """What the screen shows at the indicator's place, from its left edge on."""
    area = f"{width}x{place['HEIGHT'] - above}+{place['X']}+{place['Y'] + above}"
    return subprocess.run(("import", "-window", "root", "-crop", area, "rgb:-"), capture_output=True).stdout


def beside_the_disc():
    return pixels(60, above=WORDS)


def wait_for_news(text, before):
    """What the indicator says after so many other things."""
    wait_until(f"the indicator to say “{text}”", lambda: text in " ".join(said()[before:]))


program = Program(sys.argv[1])
editor = Window("Editor", "zenity", "--text-info", "--editable", "--title=Editor", "--width=1200", "--height=780")
xdotool("type", "first line")
xdotool("key", "Return")
xdotool("type", "last line")
xdotool("key", "ctrl+Home")
wait_until("the typed text", lambda: editor.text() == "first line\nlast line")
# Every change of the window in front, and of the focus, from here on.
fronts = start(("xprop", "-root", "-spy", "_NET_ACTIVE_WINDOW"), stdout=subprocess.PIPE, text=True)
focus = xdotool("getwindowfocus")

# A click on the indicator puts the editor's caret behind its text.
hold()
wait_for_indicator("Speak now")
place = indicator_place()
xdotool("mousemove", str(place["X"] + place["WIDTH"] // 2), str(place["Y"] + WORDS + 30), "click", "1")
look("speak-now")

# Its process is killed. It comes back and shows the dictation that still runs.
before = len(said())
killed = web_processes()
for process in killed:
    os.kill(process, signal.SIGKILL)
wait_until("new pages", lambda: len(web_processes() - killed) == len(killed))
wait_for_news("Speak now", before)
look("after-kill")
voice = start(("paplay", "--device=vmic", speech()))
wait_for_indicator("Recording")
look("listening")
assert voice.wait(30) == 0
beside = beside_the_disc()
assert xdotool("getwindowfocus") == focus
let_go()
wait_for_indicator("magic")
look("magic")
wait_until("the text", lambda: SENTENCE in editor.words())
look("inserted")
assert editor.text().startswith("first line\nlast line"), editor.text()
wait_until("the indicator's end", lambda: indicator_place()["X"] < 0)
assert beside == beside_the_disc()  # nothing but the disc had covered the editor

# Hands free, ended with the mouse. The confirmation shows for less than a second: a busy machine can miss it.
for attempt in range(1, 6):
    before = len(said())
    tap(2)
    wait_for_news("Speak now", before)
    say(speech("hello there"))
    look("hands-free")
    press("Recording", "Stop dictation")
    wait_until("the text", lambda: editor.words().count("hello there") == attempt)
    wait_until("the indicator's end", lambda: indicator_place()["X"] < 0)
    if "Text inserted" in " ".join(said()[before:]):
        break
assert "Text inserted" in " ".join(said()[before:]), said()

assert xdotool("getwindowfocus") == focus
fronts.terminate()
seen = fronts.stdout.read().splitlines()
assert len(seen) == 1, seen  # the editor, from first to last
editor.end()

# The main window, closed and brought back.
main = xdotool("search", "--name", "^Parlomo$")
assert main == xdotool("search", "--onlyvisible", "--name", "^Parlomo$")
xdotool("windowactivate", "--sync", main, "key", "alt+F4")
wait_until("the window's end", lambda: xdotool("search", "--onlyvisible", "--name", "^Parlomo$") == "")
closed = last_used(main)
assert program.again() == 0
wait_until("the window", lambda: xdotool("getactivewindow") == main)
assert last_used(main) > closed
wait_until("the last dictation", lambda: "hello there" in map(words_of, listed()))
assert "Left Ctrl" in " ".join(shown("Parlomo"))
look("main-window")
press("Parlomo", "Copy")
wait_until("the copy", lambda: words_of(clipboard()) == "hello there")

# The indicator over our own window leaves nothing behind.
uncovered = pixels(place["WIDTH"])
hold()
wait_for_indicator("Speak now")
wait_until("the indicator", lambda: pixels(place["WIDTH"]) != uncovered)
xdotool("key", "Escape")
let_go()
wait_until("the window as it was", lambda: pixels(place["WIDTH"]) == uncovered)
assert program.end() == 0
