#!/usr/bin/python3
"""The program from its start to its end: its window, what later starts do, and a logout while the user speaks.

    desktop.py --sound -- running.py FOLDER-OF-THE-PROGRAM
"""
import sys
import time

from program import *
from usage import wakings


def main_window():
    return xdotool("search", "--onlyvisible", "--name", "^Parlomo$")


def unfinished():
    return rows("SELECT count(*) FROM job_ledger WHERE state = 'held'")[0][0]


# Without a tray nothing could bring a hidden window back.
program = Program(sys.argv[1], "--start-hidden", "--no-tray", wait=False)
wait_until("the window", main_window)

xdotool("windowactivate", "--sync", main_window(), "key", "alt+F4")
wait_until("the window to close", lambda: not main_window())
assert program.again() == 0
wait_until("the window to come back", main_window)

assert program.again("--toggle-transcription") == 0
wait_for_indicator("Speak now")
say(speech())
assert program.again("--toggle-transcription") == 0
wait_until("the text", lambda: rows("SELECT count(*) FROM history_entry") == [(1,)])

assert program.again("--toggle-transcription") == 0
wait_for_indicator("Speak now")
assert program.again("--cancel") == 0
wait_until("the dictation to go", lambda: not unfinished())
assert rows("SELECT count(*) FROM history_entry") == [(1,)]
# Its watcher tells of changes only, and could miss a short pause before the next "Speak now".
wait_until("the indicator to go", lambda: sayings.read_text().endswith("\n\n"))

hold()
wait_for_indicator("Speak now")
say(speech())
assert program.end() == 0
let_go()
assert unfinished() == 1

# The next start offers what was said.
program = Program(sys.argv[1])
wait_until("the interrupted dictation", lambda: "Dictation interrupted" in shown("Parlomo"))

# The display may go first when the user logs out.
hold()
wait_for_indicator("Speak now")
say(speech())
xdotool("windowkill", main_window())
assert program.process.wait(timeout=30) == 1
let_go()
assert unfinished() == 2
program = Program(sys.argv[1])
wait_until("both", lambda: shown("Parlomo").count("Dictation interrupted") == 2)
# For the battery's sake. The thread sanitizer's own thread wakes up ten times a second.
wait_until("the program to rest", lambda: wakings(program.process.pid) < 5 * SLOWNESS)
assert program.end() == 0
