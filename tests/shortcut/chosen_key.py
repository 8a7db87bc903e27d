#!/usr/bin/python3
"""Choosing another dictation key, and a mouse button, by pressing it; and the keys of the last text. With the setting
"framework", where the applications don't get the key, the page hears it by itself.

    desktop.py --sound --layout us,ru -- chosen_key.py FOLDER-OF-THE-PROGRAM
"""
import json
import pathlib
import sys

from program import *


def click(button):
    wait_until(button, lambda: press("Parlomo", button))


def stored(setting):
    return json.loads((DATA / "settings_store.json").read_text())["settings"].get(setting)


def key():
    return stored("bindings")["transcribe"]["current_binding"]


def assign(keys, binding):
    """In the key dialog."""
    time.sleep(0.5)  # until the core listens
    xdotool("key", keys)
    click("Assign")
    wait_until(lambda: f"{binding}; now it is {key()}", lambda: key() == binding)
    wait_until("the end of the dialog", lambda: "Press a key or key combination" not in shown("Parlomo"))


def window_manager_holds(*keys):
    """For as long as it isn't told otherwise."""
    bindings = "".join(f'<keybind key="{key}"><action name="Focus"/></keybind>' for key in keys)
    usual = pathlib.Path("/etc/xdg/openbox/rc.xml").read_text()
    configuration = pathlib.Path.home() / ".config/openbox/rc.xml"
    configuration.parent.mkdir(parents=True, exist_ok=True)
    configuration.write_text(usual.replace("</keyboard>", bindings + "</keyboard>"))
    subprocess.run(("openbox", "--reconfigure"), check=True)
    time.sleep(1)


program = Program(sys.argv[1])
window = entry()

# The dialog opens in the middle of a dictation, whose text arrives all the same.
tap(2)
wait_for_indicator("Speak now")
say(speech())
xdotool("search", "--name", "^Parlomo$", "windowactivate", "--sync")
click("Left Ctrl")  # as the first page names it
click("Custom key")
wait_until("the text of the dictation", lambda: "A text waits for copying" in program.log())
xdotool("key", "super+F1")  # the window manager's own
click("Assign")
click("Use Right Ctrl")
assert key() == "ctrl_left"
click("Try again")
assign("F8", "f8")

window.to_front()
for restarted in (False, True):
    if restarted:
        assert program.end() == 0
        program = Program(sys.argv[1])
        window.to_front()
    before = window.words().count(SENTENCE)
    hold("F8")
    wait_for_indicator("Speak now")
    say(speech())
    let_go("F8")
    wait_until("the text", lambda: window.words().count(SENTENCE) == before + 1)
jobs = len(rows("SELECT 1 FROM job_ledger"))
tap(2)  # the old key
time.sleep(1)
assert len(rows("SELECT 1 FROM job_ledger")) == jobs

# A button of the mouse does the same.
xdotool("search", "--name", "^Parlomo$", "windowactivate", "--sync")
click("Settings")
click("Custom button")
time.sleep(1)  # until the core waits for it
xdotool("click", "8")
click("Assign")
wait_until("the button", lambda: stored("dictation_mouse") == 1)
window.to_front()
xdotool("click", "8")
wait_until("the recording", lambda: "Speak now" in indicator())
say(speech())
xdotool("click", "8")
wait_until("the text", lambda: window.words().count(SENTENCE) == 3)

# The last text comes back.
xdotool("key", "alt+shift+v")
wait_until("the text once more", lambda: window.words().count(SENTENCE) == 4)
xdotool("key", "alt+shift+c")
wait_until("the copy", lambda: words_of(clipboard()) == SENTENCE)
assert program.end() == 0

# Another program holds their keys, and has let them go before the next start.
IN_USE = "This shortcut is already in use"
window_manager_holds("A-S-c", "A-S-v")
program = Program(sys.argv[1])
click("Help")
wait_until("the keys that are in use", lambda: shown("Parlomo").count(IN_USE) == 2)
if len(sys.argv) > 2:
    screenshot(sys.argv[2])
assert program.end() == 0
window_manager_holds()

settings = DATA / "settings_store.json"
settings.write_text(settings.read_text().replace('"keyboard_implementation":"tamsel_keys"',
                                                 '"keyboard_implementation":"framework"'))
program = Program(sys.argv[1])
assert stored("keyboard_implementation") == "framework"
click("Help")
wait_until("the keys", lambda: {"Alt + Shift + C", "Alt + Shift + V"} <= set(shown("Parlomo")))
assert IN_USE not in shown("Parlomo")
click("Settings")
click("F8")
assign("ctrl+F8", "ctrl_left+f8")
hold("ctrl+F8")
wait_for_indicator("Speak now")
let_go("ctrl+F8")
assert program.end() == 0
