#!/usr/bin/python3
"""Dictates into every known program that is installed, each the first one after a start of the real program, while a
picture is on the clipboard and something else is marked. Two texts must arrive with a space between them, in a
spreadsheet one; the picture and what was marked must be the user's again.

    desktop.py --sound -- programs.py FOLDER-OF-THE-PROGRAM [name of a program ...]

setup/packages/other_programs.txt names the packages.
"""
import os
import re
import shutil
import sys
import time

from other_programs import PROGRAMS, SPREADSHEETS, OtherProgram
from program import KEY, SENTENCE, Copy, Program, hold, let_go, say, speech, wait_until
from words import sentence_in

PICTURE = b"\x89PNG\r\n\x1a\n" + os.urandom(300_000)


def speak(program):
    """Without a look at any window: some programs change once somebody reads them."""
    def wait_for(message, seen):
        wait_until(message, lambda: program.log().count(message) > seen)

    begun, ended = "The microphone is being recorded", "dictation outcome="
    seen = [program.log().count(message) for message in (begun, ended)]
    hold(KEY)
    wait_for(begun, seen[0])
    say(speech())
    let_go(KEY)
    wait_for(ended, seen[1])
    time.sleep(3)  # until the clipboard is back


def dictate_into(program, name):
    other = OtherProgram(name)
    copy, marked = Copy(PICTURE, "image/png"), Copy("marked", selection="primary")
    try:
        texts = 1 if name in SPREADSHEETS else 2
        for _ in range(texts):
            speak(program)
        restored = copy.is_there() and marked.is_there()
        received = other.text()
    finally:
        other.end()
    parts = [sentence_in(part) for part in re.split(" (?=The )", received)]
    assert parts == [SENTENCE] * texts, f"{received!r}"
    assert restored, "a copy is lost"


def main():
    failed = []
    for name in sys.argv[2:] or filter(shutil.which, PROGRAMS):
        program = Program(sys.argv[1], watched=False)
        try:
            dictate_into(program, name)
            print(f"{name:20}right", flush=True)
        except Exception as error:
            failed.append(name)
            codes = re.findall(r"\(paste_\w+\)", program.log())
            print(f"{name:20}WRONG {error!r}", *codes, flush=True)
        assert program.end() == 0
    sys.exit(" ".join(failed) or 0)


main()
