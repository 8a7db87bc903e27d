#!/usr/bin/python3
"""With texts twice as large, somebody who uses the keyboard alone gets through the setup and all sections, and the
tray's window still has all of its buttons.

    desktop.py --sound -- large_texts.py FOLDER-OF-THE-PROGRAM
"""
import os
import sys

from main_window import PAGE, sees
from panel import click_icon, start_panel
from program import *


def look(name):
    if folder := os.environ.get("QUILLVOX_SCREENSHOTS"):
        time.sleep(0.5)
        screenshot(f"{folder}/{name}.png")


def focused():
    """What has the focus in the page; its names also tell what lies around it."""
    try:
        return [node.get_name() for node in nodes(PAGE) if node.get_state_set().contains(Atspi.StateType.FOCUSED)]
    except GLib.Error:  # it changed meanwhile
        return []


def press_on(name, key="Return"):
    """Goes there with Tab, which never leads into the void."""
    for _ in range(60):
        if name in focused():
            return xdotool("key", key)
        before = focused()
        xdotool("key", "Tab")
        wait_until("the next control", lambda: focused() not in ([], before), 10)
    raise AssertionError(f"Tab doesn't lead to “{name}”")


subprocess.run(("xrdb", "-merge"), input="Xft.dpi: 192\n", text=True, check=True)
start_panel()
program = Program(sys.argv[1], watched=False, new_user=True)
for heading in ("Speech recognition", "Dictation key", "Microphone test", "Dictation storage",
                "Dictate in any program"):
    sees(heading)
    xdotool("key", "Return")
sees("Your text will appear here")
press_on("Finish")
sees("Your dictations will appear here")
look("large-texts")

# The window is narrow now, and has its sections in a menu.
for section, content in (("Words", "Nothing here yet"), ("Help", "Frequently asked questions"),
                         ("Settings", "Speech recognition")):
    press_on("Show the side bar")
    press_on(section)
    sees(content)
    look(f"large-{section}")
press_on("Start at login", "space")
wait_until("the setting", lambda: is_in_state(PAGE, "Start at login", "checked"))
wait_until("the focus", lambda: focus_is_on(PAGE, "Start at login"))

click_icon(3)
wait_until("the tray's window", lambda: "Quit" in listed())
look("large-tray")
xdotool("mousemove", "1000", "400", "click", "--repeat", "20", "5")
look("large-tray-end")
wait_until("the button", lambda: press(PAGE, "Quit"))
assert program.process.wait(timeout=30) == 0
