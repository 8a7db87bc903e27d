#!/usr/bin/python3
"""Somebody speaks for long: the text comes soon after they let go, and has the same words as from a file. With "killed",
the recogniser is killed while they speak and once more when they let go; nothing is missing then, and nothing is there
twice.

    desktop.py --sound -- long_dictation.py FOLDER-OF-THE-PROGRAM SECONDS [killed]
"""
import difflib
import sys
import time

from program import *
from recordings import speech as long_speech

SECONDS = int(sys.argv[2])
LONGEST_WAIT = 4 * SLOWNESS  # seconds
LONGEST_SLIP = 10  # words in a row: the model may leave out a short sentence. What is recognised at once has more
is_killed = "killed" in sys.argv


def kill_recogniser():
    if is_killed:
        subprocess.run(("pkill", "-KILL", "-P", str(program.process.pid), "-f", "transcribe-worker"), check=True)


def slips(heard):
    """How the text differs from what was said: the number of words, and of those in a row."""
    said = words.split()
    parts = difflib.SequenceMatcher(None, said, heard.split(), False).get_opcodes()
    lengths = [max(to - start, end - begin) for what, start, to, begin, end in parts if what != "equal"]
    return sum(lengths), max(lengths, default=0)


sound, words = long_speech(FOLDER, SECONDS)
program = Program(sys.argv[1])
window = entry()
hold()
wait_for_indicator("Speak now")
voice = start(("paplay", "--device=vmic", sound))
time.sleep(SECONDS / 2)
kill_recogniser()
voice.wait()
let_go()
released = time.monotonic()
kill_recogniser()
wait_until("the text", window.text)
took = time.monotonic() - released
file = subprocess.run((program.binary.with_name("quillvox-tool"), "--transcribe-file", sound), check=True,
                      capture_output=True, text=True).stdout.partition("text: ")[2]
dictated, transcribed = slips(window.words()), slips(words_of(file))
print(f"after {took:.2f} s; wrong words, and the most in a row: {dictated}, from the file {transcribed}", window.text(),
      sep="\n", flush=True)
assert took < LONGEST_WAIT
assert dictated[1] <= max(LONGEST_SLIP, transcribed[1])
assert dictated[0] <= transcribed[0] + LONGEST_SLIP + len(words.split()) / 50
assert program.end() == 0
