#!/usr/bin/python3
"""A new user walks through the setup and practises: the text stands in the window's own field, or they hear that it was
lost.

    desktop.py --sound -- practice.py FOLDER-OF-THE-PROGRAM
"""
import os
import sys

from program import *


def look(name):
    if folder := os.environ.get("QUILLVOX_SCREENSHOTS"):
        time.sleep(0.5)
        screenshot(f"{folder}/{name}.png")


def choose(name):
    wait_until(name, lambda: press("Parlomo", name))


def sees(text):
    wait_until(lambda: f"“{text}” in {shown('Parlomo')}", lambda: any(text in now for now in shown("Parlomo")))


def field():
    return "".join(shown("Parlomo", "text"))


def go_to(name, key):
    xdotool("key", key)
    wait_until(f"the focus on “{name}”", lambda: focus_is_on("Parlomo", name), 10)


def practise():
    choose("Start dictation")
    sees("Speak now")
    say(speech())
    choose("Stop")


def delivery():
    return rows("SELECT delivery FROM completed_trial_marker JOIN result_entry USING (operation_id)")


program = Program(sys.argv[1], watched=False, new_user=True)
for heading in ("Dictation key", "Microphone test", "Dictation storage", "Dictate in any program", "Try it out"):
    choose("Continue")
    sees(heading)
sees("Your text will appear here")
look("practice-begins")

# The field lies in the order of Tab where it is seen.
go_to("Show an example", "Tab")
go_to("Field to practise in", "shift+Tab")
go_to("Close the setup", "shift+Tab")
go_to("Field to practise in", "Tab")
go_to("Show an example", "Tab")
xdotool("key", "Return")
sees("This is how a dictated text looks")
xdotool("key", "BackSpace")
wait_until("an empty field", lambda: field() == "")

practise()
sees("It works: your text is here")
look("practice-works")
assert words_of(field()) == SENTENCE, field()
assert delivery() == [("verified",)]
assert rows("SELECT count(*) FROM history_entry") == [(0,)]


# What the user types while the text is being recognised is left alone. That takes a moment only, so it is made longer.
recogniser = program.recogniser()
os.kill(recogniser, signal.SIGSTOP)
practise()
sees("A little magic")
choose("Field to practise in")
xdotool("key", "ctrl+a", "type", "mine")
wait_until("what was typed", lambda: field() == "mine")
subprocess.run(("kill", "-CONT", str(recogniser)))  # on a slow machine, another has taken its place by now
sees("The text didn’t get here")
wait_until("the end of the dictation", lambda: delivery() == [("manual",)])
look("practice-lost")
assert field() == "mine", field()

# Whoever has practised is through with the setup, also when they couldn't say so any more.
program.kill()
program = Program(sys.argv[1], watched=False)
sees("Your dictations will appear here")
assert program.end() == 0
