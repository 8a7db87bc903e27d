#!/usr/bin/python3
"""What the program takes from the machine while nobody uses it: after its start, and after many dictations.

    tests/support/desktop.py --sound -- benchmarks/at_rest.py build/release/bin [DICTATIONS]
"""
import itertools
import pathlib
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests/support"))
from program import FOLDER, Program, entry, hold, let_go, say, wait_until
from recordings import recordings
from usage import children, usage, wakings

SETTLED = 40  # seconds, after which nobody watches for corrections any more
DICTATIONS = int(sys.argv[2]) if len(sys.argv) > 2 else 100


def tell(when):
    time.sleep(SETTLED)
    main = program.process.pid
    own = usage(main)
    pages = usage(*children(main, "WebKit"))
    recogniser = usage(*children(main, "exe"))
    print(f"{when:24} program {own.megabytes:.0f} MB, {own.threads} threads, {own.descriptors} descriptors; "
          f"pages {pages.megabytes:.0f} MB; recogniser {recogniser.megabytes:.0f} MB; "
          f"{wakings(main, 20):.1f} wake-ups a second", flush=True)


program = Program(sys.argv[1], watched=False)  # a screen reader's questions cost it memory, too
window = entry()
tell("after the start")
sounds = [sound for sound, _ in recordings(FOLDER)]
short = sorted(sounds, key=lambda sound: pathlib.Path(sound).stat().st_size)[:100]  # or it takes hours
for number, sound in zip(range(1, DICTATIONS + 1), itertools.chain(sounds[:100], itertools.cycle(short))):
    before = window.text()
    hold()
    wait_until("the microphone", lambda: program.log().count("The microphone is being recorded") == number)
    say(sound)
    let_go()
    wait_until("the text", lambda: window.text() != before)
    if number in (10, 100, DICTATIONS):
        tell(f"after {number} dictations")
program.end()
