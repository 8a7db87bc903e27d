#!/usr/bin/python3
"""Settings are found by their names, hold at once and after a new start. When their file was damaged, the user hears
of it once.

    desktop.py -- settings.py FOLDER-OF-THE-PROGRAM
"""
import json
import pathlib
import sys

from program import *

FILE = DATA / "settings_store.json"


def choose(*names, window="Parlomo"):
    for name in names:
        wait_until(name, lambda: press(window, name))


def stored(key):
    return json.loads(FILE.read_text())["settings"].get(key)


def message():
    return any("couldn't read your settings" in text for text in shown("Warning"))


program = Program(sys.argv[1], watched=False)
choose("Settings")
wait_until("the page", lambda: "Theme" in " ".join(shown("Parlomo")))
xdotool("key", "End", "sleep", "0.5")  # it stands below the others
choose("Dark")
wait_until("the theme", lambda: stored("theme") == "dark")
login = pathlib.Path.home() / ".config/autostart/quillvox.desktop"
choose("Start at login")
wait_until("the start with the desktop", login.exists)
wait_until("the switch", lambda: all(is_in_state("Parlomo", "Start at login", state)
                                     for state in ("checked", "sensitive")))
choose("Start at login")
wait_until("its end", lambda: not login.exists())
xdotool("key", "Home", "sleep", "0.5")
choose("Appearance", "Top left")
wait_until("the place", lambda: "top-left" in stored("product_settings").values())
choose("Data & privacy", "Without saving")
wait_until("the promise", lambda: stored("without_saving"))
choose("General")
xdotool("key", "End", "sleep", "0.5")
choose("App language", "Русский")
wait_until("the title", lambda: xdotool("search", "--onlyvisible", "--name", "^Парломо$"))
assert program.end() == 0

program = Program(sys.argv[1], watched=False)
choose("Настройки", "Внешний вид", window="Парломо")
wait_until("the place", lambda: "Вверху слева" in " ".join(shown("Парломо")))
assert program.end() == 0

FILE.write_text(FILE.read_text()[:40])
program = Program(sys.argv[1], wait=False, watched=False)
wait_until("the message", message)
assert program.end() == 0
program = Program(sys.argv[1], watched=False)
choose("Skip setup")  # as at the very first start
wait_until("the page", lambda: "Dictations" in shown("Parlomo"))
assert not message()
assert program.end() == 0
program = Program(sys.argv[1], watched=False)
wait_until("the page", lambda: "Dictations" in shown("Parlomo"))
assert program.end() == 0
