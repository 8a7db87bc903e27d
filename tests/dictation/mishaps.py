#!/usr/bin/python3
"""What goes wrong while somebody dictates: they are told, nothing is typed where it doesn't belong, and the next
dictation works.

    desktop.py --sound -- mishaps.py FOLDER-OF-THE-PROGRAM MISHAP...
"""
import pathlib
import sys
import time

from program import *


def begin_to_speak():
    """Holds the key and speaks. Answers the voice, which goes on."""
    hold()
    wait_for_indicator("Speak now")
    voice = start(("paplay", "--device=vmic", speech()))
    wait_for_indicator("Recording")
    return voice


def another_window():
    """The text waits for copying when its window isn't in front any more."""
    voice = begin_to_speak()
    other = entry("Other")
    voice.wait()
    let_go()
    wait_for_indicator("Text ready")
    assert other.text() == "" and clipboard() == "mine"
    end = time.monotonic() + 4  # then the offer is gone
    while words_of(clipboard()) != SENTENCE and time.monotonic() < end:
        press("Recording", "Copy")
        time.sleep(0.2)
    other.end()
    window.to_front()
    Copy("mine")
    return "Copied Ctrl+V"


def escape_while_speaking():
    voice = begin_to_speak()
    xdotool("key", "Escape")
    let_go()
    voice.wait()
    return "Canceled"


def escape_after_speaking():
    dictate()
    xdotool("key", "Escape")  # at once: the text takes half a second
    return "Canceled"


def second_press():
    """They go on to dictate while a text is still on its way, and don't want the third sentence."""
    global text
    for number in range(3):
        hold()  # perhaps while the program's own keys are on their way
        wait_for_indicator("Speak now")
        say(speech())
        if number == 2:
            xdotool("key", "Escape")
        let_go()
    text += f" {SENTENCE}" * 2
    wait_until("both texts", lambda: window.words() == text)


def muted_microphone():
    pactl("set-source-mute", "testmic", "1")
    dictate()
    wait_for_indicator("Microphone Is Silent")
    pactl("set-source-mute", "testmic", "0")


def no_microphone():
    """It is unplugged while the user speaks, and comes back later."""
    voice = begin_to_speak()
    module = [line.split()[0] for line in pactl("list", "short", "modules") if "source_name=testmic" in line][0]
    pactl("unload-module", module)
    wait_for_indicator("Recording failed")
    let_go()
    voice.kill()
    pactl("load-module", "module-remap-source", "master=vmic.monitor", "source_name=testmic")
    pactl("set-default-source", "testmic")


def microphone_stands_still():
    """As headsets do when they change their profile: the user hears that words are missing."""
    voice = begin_to_speak()
    pactl("suspend-source", "testmic", "1")
    time.sleep(0.7)
    pactl("suspend-source", "testmic", "0")
    voice.wait()
    let_go()
    wait_for_indicator("Text ready")


def recogniser_killed():
    """A new one takes over."""
    global text
    dictate()
    worker = wait_until("the recogniser", program.recogniser)
    os.kill(worker, signal.SIGKILL)
    text += f" {SENTENCE}"
    wait_until("the text", lambda: window.words() == text)
    assert program.recogniser() != worker


def recogniser_hangs():
    """They dictate on, and another one takes over after a while."""
    global text
    dictate()
    os.kill(wait_until("the recogniser", program.recogniser), signal.SIGSTOP)
    dictate()
    text += f" {SENTENCE}" * 2
    wait_until("both texts", lambda: window.words() == text, 30)
    assert "worker_hangs" in program.log()


def full_disk():
    """It fills up while the user speaks, and there is room again later."""
    filler = pathlib.Path(f"/proc/{program.process.pid}/root{DATA}/filler")
    voice = begin_to_speak()
    time.sleep(2)  # there is something to keep
    subprocess.run(("dd", "if=/dev/zero", f"of={filler}", "bs=4k"), capture_output=True)
    # The second takes the first one's place when what was recorded can't become text, either.
    notices = "Recording failed", "Transcription Failed"
    wait_until("a notice", lambda: any(notice in " ".join(said()) for notice in notices))
    let_go()
    voice.kill()
    # As a text, if the recogniser was done with it in time.
    kept = {"Dictation interrupted", "Text available"}
    wait_until("the saved part", lambda: kept & set(shown("Parlomo")))
    filler.unlink()


def pactl(*arguments):
    return subprocess.run(("pactl", *arguments), check=True, capture_output=True, text=True).stdout.splitlines()


mishaps = sys.argv[2:]
if "full_disk" in mishaps and not can_mount():
    print("full_disk is left out: no disk can be mounted here")
    mishaps.remove("full_disk")
program = Program(sys.argv[1], disk="50m" if "full_disk" in mishaps else None)
window = entry()
copy = Copy("mine")
dictate()
text = SENTENCE
wait_until("the first text", lambda: window.words() == text)
for mishap in mishaps:
    print(mishap, flush=True)
    for _ in range(5):  # on a busy machine, what shows for half a second only can be missed
        brief = globals()[mishap]()
        time.sleep(1)
        print(f"  {said()}", flush=True)
        if not brief or brief in said():
            break
    assert not brief or brief in said()
    assert window.words() == text
    dictate()
    text += f" {SENTENCE}"
    wait_until("the next dictation", lambda: window.words() == text)
    wait_until("the user's copy", lambda: clipboard() == "mine")
assert program.end() == 0
