#!/usr/bin/python3
"""Somebody whose desktop is English dictates in Spanish: first only, then in both, as they come.

    desktop.py --sound -- languages.py FOLDER-OF-THE-PROGRAM
"""
import os
import sys

from main_window import PAGE, choose, look_at, sees
from panel import choose_at_icon, start_panel
from program import *

SPANISH = "/usr/share/asterisk/sounds/es/vm-nonumber.gsm"  # "El remitente de este mensaje es desconocido."


def settings():
    return json.loads((DATA / "settings_store.json").read_text())["settings"]


def look(name):
    if folder := os.environ.get("QUILLVOX_SCREENSHOTS"):
        time.sleep(0.5)
        screenshot(f"{folder}/{name}.png")


def search(language, found):
    """In the list of languages that is open."""
    wait_until("the list", lambda: any(node.get_role_name() == "list item" and
                                       node.get_state_set().contains(Atspi.StateType.FOCUSED) for node in nodes(PAGE)))
    xdotool("type", "--delay", "30", language)
    wait_until(found, lambda: any(node.get_name().startswith(found) for node in nodes(PAGE)
                                  if node.get_role_name() == "list item"), 10)
    look(f"search-{language}")
    xdotool("key", "Return")


def dictated(sound, last):
    """What stands in the window then, whose last word this is."""
    window.to_front()
    before = window.text()
    dictate(sound)
    text = wait_until(last, lambda: last in window.words() and window.text()[len(before):].strip())
    print(text, flush=True)
    xdotool("key", "ctrl+a", "BackSpace")
    return words_of(text)


start_panel()
spanish = joined(SPANISH)
program = Program(sys.argv[1], new_user=True)
for heading in "Dictation key", "Microphone test", "Dictation storage", "Dictate in any program":
    choose("Continue")
    sees(heading)
choose("Dictation language")
search("español", "Spanish")
wait_until("the choice", lambda: settings()["selected_language"] == "es", 10)
look("setup-spanish")
choose("Close the setup")
window = entry()
assert "el remitente" in dictated(spanish, "desconocido")

# "Auto-detect" then chooses among that, what the desktop speaks, and what they add.
look_at()
xdotool("key", "alt+F4")
wait_until("the window to hide", lambda: not shown(PAGE))
choose_at_icon("Dictation language")
look("tray-languages")
choose("Auto-detect")
wait_until("the choice", lambda: settings()["selected_language"] == "auto", 10)
choose("Settings")
sees("Languages you speak")
xdotool("key", "Escape")
wait_until("the panel's window to close", lambda: "Quit" not in listed())
choose("Remove Russian", "Add another")
search("deutsch", "German")
wait_until("the list", lambda: settings()["spoken_languages"] == ["es", "en", "de"], 10)
look("settings-languages")
assert dictated(speech(), "afternoon") == SENTENCE
both = dictated(joined(speech(), spanish), "desconocido")
assert both.startswith(SENTENCE) and "el remitente" in both, both
assert program.end() == 0
