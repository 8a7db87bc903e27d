#!/usr/bin/python3
"""A day with the program, from the setup to the next start: the user dictates into five programs, finds, corrects and
copies a text, teaches a word, and in the evening wants another key, microphone, language and theme. All is as they left
it, and the program takes no more than in the morning.

    desktop.py --sound -- whole_day.py FOLDER-OF-THE-PROGRAM MINUTES
"""
import itertools
import json
import sys
import time
from typing import NamedTuple

from logind import Logind
from main_window import PAGE, choose, correct, look_at, sees, teach
from other_programs import OtherProgram
from panel import choose_at_icon, start_panel
from program import *
from usage import Usage, children, usage, wakings

MINUTES = float(sys.argv[2])
PROGRAMS = "zenity", "l3afpad", "featherpad", "chromium", "xterm"
TAUGHT = "contract", "ACME contract"
GROWTH = 1.15  # in the evening they open pages that they haven't seen before
GARBAGE = 150  # megabytes that the pages may not have thrown away yet
SETTLED = 10  # seconds, after which nothing goes on that was begun


def inserted():
    """How many texts have arrived."""
    return rows("SELECT count(*) FROM result_entry WHERE delivery <> 'manual'")[0][0]


def hold_until_heard(key):
    hold(key)
    wait_until("the microphone", lambda: "Speak now" in indicator() or "Говорите" in indicator())


def speak(sentence, key=KEY, microphone="vmic"):
    """Answers when the text is there."""
    before = inserted()
    hold_until_heard(key)
    say(speech(sentence), microphone)
    let_go(key)
    wait_until("the text", lambda: inserted() > before)
    time.sleep(1)


def go_to(name):
    while not focus_is_on(PAGE, name):
        xdotool("key", "Tab", "sleep", "0.1")


def set_up():
    """With the keyboard alone."""
    for heading in "Dictation key", "Microphone test", "Dictation storage", "Dictate in any program", "Try it out":
        go_to("Continue")
        xdotool("key", "Return")
        sees(heading)
    go_to("Field to practise in")
    speak(SENTENCE)
    sees("It works: your text is here")
    go_to("Finish")
    xdotool("key", "Return")
    sees("Dictations")


def brightness():
    """Of the screen, up to 255."""
    time.sleep(1)
    picture = ("import", "-window", "root", "-resize", "1x1!", "-depth", "8", "gray:-")
    return subprocess.run(picture, capture_output=True, check=True).stdout[0]


def want_it_otherwise():
    """Another key, microphone, theme and language."""
    light = brightness()
    choose("Settings", "F9", "Microphone & sound", "Input device", "Desk", "General", "Dark", "App language", "Русский")
    sees("Настройки", "Парломо")
    assert brightness() < light / 2
    choose("Диктовки", window="Парломо")


def leave_in_mid_sentence():
    """The text waits until the user is back."""
    editor = OtherProgram("l3afpad")
    before = len(left()[1])
    hold_until_heard("F9")
    voice = start(("paplay", "--device=Desk", speech(SENTENCES[0])))
    time.sleep(2)
    logind.lock()
    voice.wait()
    let_go("F9")
    logind.lock(False)
    wait_until("the text", lambda: len(left()[1]) > before)
    assert editor.text() == ""
    editor.end()


def work():
    """Into one program after the other, and back to one of the texts."""
    for name in PROGRAMS:
        sentence = next(sentences)
        editor = OtherProgram(name)
        speak(sentence)
        text = editor.text()
        editor.end()
        print(f"{name:11} {text}", flush=True)
        assert sentence_in(text) == sentence and (TAUGHT[1] in text or TAUGHT[0] not in sentence), sentence

    look_at()
    choose("Search dictations")
    xdotool("type", "--delay", "30", text)
    found = wait_until("the text", lambda: [name for name in listed() if words_of(name) == words_of(text)])
    correct(found[0], f"By the way {text}")
    choose("Copy all")
    sees("Copied")
    assert clipboard() == f"By the way {text}"
    xdotool("key", "Escape")
    choose("Clear search", "Dictations")  # in a field, the caret would blink


class Taken(NamedTuple):
    """By the program when nothing goes on."""
    own: Usage
    helpers: Usage  # its pages and the recogniser
    wakings: float
    disk: int  # kilobytes without the recordings, which the user wants to keep
    texts: int

    @classmethod
    def now(cls):
        time.sleep(SETTLED)
        process = program.process.pid
        disk = sum(path.stat().st_blocks for path in DATA.rglob("*") if path.suffix != ".qva") // 2
        return cls(usage(process), usage(*children(process, ".")), wakings(process), disk, len(left()[1]))

    def is_like(self, before):
        return (self.own.is_like(before.own, GROWTH) and self.helpers.megabytes < before.helpers.megabytes + GARBAGE
                and self.wakings < 5 and self.disk - before.disk < 20 * (self.texts - before.texts))


def left():
    """What the user wants to find again."""
    settings = json.loads((DATA / "settings_store.json").read_text())["settings"]
    return settings, rows("SELECT * FROM history_entry"), rows("SELECT * FROM dictionary_rule")


sentences = itertools.cycle(SENTENCES)
logind = Logind()
start_panel()
plug_in("Desk")
began = time.monotonic()
program = Program(sys.argv[1], watched=False, new_user=True)
set_up()
teach("Replacements 30", "Add a replacement", "Replace", *TAUGHT)
choose("Dictations")
work()
morning = Taken.now()
print("in the morning:", morning, flush=True)
while time.monotonic() < began + 60 * MINUTES:
    work()
want_it_otherwise()
leave_in_mid_sentence()
evening = Taken.now()
print("in the evening:", evening, flush=True)
assert evening.is_like(morning)

there, dark = left(), brightness()
choose_at_icon("Выход", "Парломо")
assert program.process.wait(timeout=30) == 0
program = Program(sys.argv[1], watched=False)
sees("Диктовки", "Парломо")
assert left() == there and abs(brightness() - dark) < 5
editor = OtherProgram("l3afpad")
speak(SENTENCES[0], "F9", "Desk")
assert TAUGHT[1] in editor.text()
editor.end()
assert program.end() == 0
