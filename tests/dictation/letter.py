#!/usr/bin/python3
"""A user writes a letter sentence by sentence: each is dictated for itself, and no key is typed. Then they go on with
sentences that they have begun to type.

    desktop.py --sound -- letter.py FOLDER-OF-THE-PROGRAM PROGRAM...

Programs that aren't installed are left out.
"""
import re
import shutil
import sys
import time

from other_programs import OtherProgram
from program import *

LETTER = """
rms Dear Mister Brown,
slt New paragraph. Thank you for your letter.
slt I was happy to hear from you.
slt New paragraph. We are going to visit you in the summer.
slt Are you coming on Sunday?
slt New line. Item one, call the bank. Item two, water the plants.
slt New paragraph. I am looking forward to your answer.
slt New paragraph. Kind regards,
slt New line. Peter
"""
WRITTEN = """Dear Mr Brown,

Thank you for your letter. I was happy to hear from you.

We are going to visit you in the summer. Are you coming on Sunday?
1. Call the bank
2. Water the plants

I am looking forward to your answer.

Kind regards,
Peter"""

# What was typed before and behind the caret, what is said, and what stands there then.
BEGUN = (
    ("", "", "The weather was nice.", "The weather was nice"),
    ("", "", "We went to the lake.", "The weather was nice. We went to the lake"),
    ("I think that ", "", "We should go home now.", "I think that we should go home now"),
    ("We bought bread, ", "", "Butter and some cheese.", "We bought bread, butter and some cheese"),
    ("We meet at the station ", "tomorrow", "Early.", "We meet at the station early tomorrow"),
)


def inserted():
    return rows("SELECT count(*) FROM result_entry WHERE delivery <> 'manual'")[0][0]


def speak(sentence, voice="slt"):
    """Answers when its text has arrived."""
    before = inserted()
    dictate(speech(sentence, voice))
    wait_until("the text", lambda: inserted() > before)
    time.sleep(0.5)


def written():
    """All of the text, as the user gets it who copies it. The caret stands at its end then."""
    xdotool("key", "--delay", "200", "ctrl+a", "ctrl+c", "ctrl+End")
    time.sleep(0.5)
    return clipboard().strip("\0\n")


def check(name, text, wanted):
    print(f"{name}: {'right' if text == wanted else 'WRONG'}\n{text}\n", flush=True)
    return text == wanted


def write_letter(name):
    other = OtherProgram(name)
    for line in LETTER.strip().splitlines():
        voice, _, sentence = line.partition(" ")
        speak(sentence, voice)
    # The recogniser writes the title and the list in several ways.
    text = re.sub(r"(?m)^(\d\. .)(.*?)\.?$", lambda item: item[1] + item[2].lower(), written().replace("Mr.", "Mr"))
    yield check(name, text, WRITTEN)
    other.end()


def go_on(name):
    other = OtherProgram(name)
    for before, after, sentence, wanted in BEGUN:
        if before:
            xdotool("key", "--delay", "200", "ctrl+a", "Delete")
            xdotool("type", "--delay", "30", before + after)
            xdotool("key", *["Left"] * len(after))
            time.sleep(0.5)
        speak(sentence)
        yield check(name, written(), wanted)
    other.end()


program = Program(sys.argv[1])
results = [result for name in filter(shutil.which, sys.argv[2:]) for result in (*write_letter(name), *go_on(name))]
assert program.end() == 0
assert all(results)
