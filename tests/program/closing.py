#!/usr/bin/python3
"""What the main window's page has begun ends when the window is closed, and when the page's process dies.

    desktop.py --sound -- closing.py FOLDER-OF-THE-PROGRAM
"""
import subprocess
import sys

from program import *


def recorders():
    """How many programs have a microphone open."""
    return len(subprocess.run(("pactl", "list", "short", "source-outputs"), capture_output=True).stdout.splitlines())


def choose(*names):
    for name in names:
        wait_until(name, lambda: press("Parlomo", name))


def test_microphone():
    before = recorders()
    choose("Settings", "Microphone & sound", "Check")
    wait_until("the microphone", lambda: recorders() > before)
    return before


def the_key_works():
    hold()
    wait_for_indicator("Speak now")
    let_go()
    wait_until("the dictation to end", lambda: not indicator())


def kill_pages():
    subprocess.run(("pkill", "-KILL", "-P", str(program.process.pid), "WebKitWebProces"), check=True)


def close():
    subprocess.run(("wmctrl", "-c", "Parlomo"), check=True)


def open_again():
    assert program.again() == 0
    wait_until("the window", lambda: xdotool("getactivewindow", "getwindowname") == "Parlomo")


program = Program(sys.argv[1])
before = test_microphone()
close()
wait_until("the microphone to be free", lambda: recorders() == before, seconds=5)
the_key_works()

open_again()
choose("Settings", "General", "Custom key")
time.sleep(1)
close()
time.sleep(1)
the_key_works()

open_again()
test_microphone()
kill_pages()
wait_until("the microphone to be free", lambda: recorders() == before, seconds=5)
wait_until("the page", lambda: "Input device" in shown("Parlomo"))

# While a key is chosen, the present one does nothing.
choose("General", "Custom key")
time.sleep(1)
hold()
time.sleep(1)
let_go()
assert not indicator()
kill_pages()
wait_until("the page", lambda: "Dictation key" in shown("Parlomo"))
the_key_works()
assert program.end() == 0
