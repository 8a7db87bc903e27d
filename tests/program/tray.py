#!/usr/bin/python3
"""The icon in the panel: how it looks, what its window does, and how the program ends where there is no panel.

    desktop.py --sound -- tray.py FOLDER-OF-THE-PROGRAM
"""
import subprocess
import sys

from main_window import choose
from panel import choose_at_icon, click_icon, start_panel
from program import *


def main_window(*options):
    return xdotool("search", *options, "--name", "^Parlomo$")


def icon():
    """Its picture, in the corner where the panel is."""
    time.sleep(0.3)  # taking pictures without a pause keeps it from being drawn
    where = ("-window", "root", "-crop", "24x24+1256+0")
    return subprocess.run(("import", *where, "rgb:-"), capture_output=True, check=True).stdout


# The tray of a new user leads to the setup.
DATA.mkdir(parents=True)
(DATA / "settings_store.json").write_text('{"settings": {"onboarding_completed": true}}')

# Without a panel a hidden window would be lost, so the program shows it after a while. What the user types meanwhile
# goes where it should.
editor = entry()
program = Program(sys.argv[1], "--start-hidden", wait=False)
window = wait_until("the window", lambda: main_window("--onlyvisible"))
time.sleep(1)
xdotool("type", "still mine")
assert editor.text() == "still mine"
editor.end()
xdotool("windowactivate", "--sync", window, "key", "alt+F4")
wait_until("the window to be minimised", lambda: not main_window("--onlyvisible"))
assert program.process.poll() is None
xdotool("windowactivate", "--sync", window)  # taken up again, it isn't closed for good
xdotool("key", "alt+F4")
wait_until("the window to be minimised again", lambda: not main_window("--onlyvisible"))
assert program.process.poll() is None
subprocess.run(("wmctrl", "-i", "-c", window), check=True)  # as the task bar does
assert program.process.wait(timeout=30) == 0

start_panel()
program = Program(sys.argv[1], "--start-hidden", wait=False)
wait_until("the dictation key", lambda: "Shortcuts initialized successfully" in program.log())
wait_until("the icon", lambda: len(set(icon())) > 20)  # a bare panel has few tones
assert not main_window("--onlyvisible")

editor = entry()
idle = icon()
choose_at_icon("Start dictation")
wait_for_indicator("Speak now")
recording = icon()
assert recording != idle
say(speech())
choose_at_icon("Finish recording")
wait_until("the sentence", lambda: "meeting" in editor.words())
wait_until("the first picture", lambda: icon() == idle)
editor.end()

# A press of Escape or a click elsewhere closes the tray's window.
for elsewhere in (("key", "Escape"), ("mousemove", "300", "700", "click", "1")):
    click_icon(3)
    wait_until("the tray's window", lambda: shown("Parlomo"))
    xdotool(*elsewhere)
    wait_until("it to close", lambda: not main_window("--onlyvisible"))

# Whoever gets there with the keyboard finds a plain menu.
xdotool("windowfocus", "--sync", xdotool("search", "--name", "^Parlomo v"), "key", "shift+F10", "sleep", "0.3",
        "key", "Down", "Return")
wait_until("the window", lambda: main_window("--onlyvisible"))


def keep_icon(wanted):
    """As a repair of the settings does; the program reads them with its next change."""
    file = DATA / "settings_store.json"
    stored = json.loads(file.read_text())
    stored["settings"]["show_tray_icon"] = wanted
    file.write_text(json.dumps(stored))
    choose("Turn music down while recording")
    wait_until("the panel", lambda: (len(set(icon())) > 20) == wanted)


choose("Settings", "Microphone & sound")
keep_icon(False)
keep_icon(True)
xdotool("windowactivate", "--sync", main_window("--onlyvisible"), "key", "alt+F4")
wait_until("the window to hide", lambda: not main_window("--onlyvisible"))

choose_at_icon("Open last text")
wait_until("the text", lambda: "Dictation" in shown("Parlomo"))
choose_at_icon("Open Parlomo")
click_icon(1)
wait_until("the window", lambda: main_window("--onlyvisible"))
xdotool("windowactivate", "--sync", main_window("--onlyvisible"), "key", "alt+F4")
wait_until("the window to hide", lambda: not main_window("--onlyvisible"))
choose_at_icon("Quit")
assert program.process.wait(timeout=30) == 0
