#!/usr/bin/python3
"""Pastes two texts, one after the other, into every known program that is installed, while a picture is on the
clipboard and something else is marked. Both texts must arrive with a space between them, and both the picture and
what was marked must be the user's again.

    desktop.py -- programs.py PASTE-PROBE [name of a program ...]
"""
import os
import shutil
import sys
import time

from targets import PROBE, Probe
from other_programs import PROGRAMS, OtherProgram
from program import Copy, start

FIRST, SECOND = "Привет there", "my friend"
PICTURE = b"\x89PNG\r\n\x1a\n" + os.urandom(300_000)


def paste_into(name):
    start((PROBE, "--await-field"))  # programs want to know from their start that somebody listens
    program = OtherProgram(name)
    copy = Copy(PICTURE, "image/png")
    marked = Copy("marked", selection="primary")
    answers = []
    probe = Probe("--on-demand", FIRST, SECOND)
    for _ in range(2):
        probe.expect("watching")
        probe.paste()
        answers.append(probe.line())
        if answers[-1].startswith("sent"):
            answers.append(probe.line())
        time.sleep(0.7)  # browsers tell of a change a moment after it
    time.sleep(1)
    restored = copy.is_there() and marked.is_there()
    probe.end()
    received = program.text()
    program.end()
    landed = received.replace(" ", "") == (FIRST + SECOND).replace(" ", "")
    spaced = received == FIRST + " " + SECOND
    return landed, spaced, restored, "" if landed and spaced and restored else f"{answers} {received!r}"


def main():
    failed = False
    print(f"{'program':20}landed    spaced    restored")
    for program in sys.argv[2:] or filter(shutil.which, PROGRAMS):
        try:
            *results, why = paste_into(program)
        except Exception as error:
            results, why = [False] * 3, repr(error)
        print(f"{program:20}" + "".join(f"{'yes' if result else 'NO':10}" for result in results) + why, flush=True)
        failed |= not all(results)
    sys.exit(failed)


main()
