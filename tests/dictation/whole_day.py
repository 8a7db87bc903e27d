#!/usr/bin/python3
"""A day with the program, and the mornings after it. A new user installs it, and until noon has done once all that it can
do. Then they write, and in the evening it takes no more than at noon. While they are logged out, a new version takes its
place, and fetches a better speech model. They find all as they left it: that morning, when the clock is wrong, and after
the profile was damaged.

    desktop.py --sound -- whole_day.py FOLDER-OF-THE-PROGRAM MINUTES
"""
import sys
import time
from typing import NamedTuple

import recordings
from dictating import (TAUGHT, find_and_correct, hold_until_heard, listed_as, speak, write_everywhere, write_in_a_row,
                       write_in_two_languages)
from installed import ROOT, installed, log_out, running
from keyboard import key_up
from logind import Logind
from main_window import PAGE, choose, drop, look_at, scroll_down, sees, sign_in, teach
from makers import Makers
from other_programs import OtherProgram
from panel import choose_at_icon, start_panel
from program import *
from usage import Usage, children, usage, wakings

MINUTES = float(sys.argv[2])
GROWTH = 1.15  # in the evening they open pages that they haven't seen before
THREADS = 10  # each command of a page has one, which stays for the next: the busier the machine, the more at once
GARBAGE = 150  # megabytes that the pages may not have thrown away yet
SETTLED = 10  # seconds, after which nothing goes on that was begun
JO = "jo@example.org"


def go_to(name):
    while not focus_is_on(PAGE, name):
        xdotool("key", "Tab", "sleep", "0.1")


def set_up():
    """With the keyboard alone, while the speech model comes."""
    sees("Speech recognition")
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


def write():
    """Whatever one writes in an hour."""
    find_and_correct(write_everywhere())
    write_in_a_row()
    write_in_two_languages()


def transcribe_an_interview():
    """And dictate meanwhile."""
    sound, said = recordings.speech(FOLDER, 60)
    interview = sound.rename(FOLDER / "An interview.wav")
    look_at()
    drop(interview)
    write_in_a_row()
    wait_until("its text", lambda: not rows("SELECT 1 FROM file_job", database="history.db"), 600)
    (text,), = rows("SELECT transcription_text FROM transcription_history", database="history.db")
    assert len(words_of(text).split()) > 0.9 * len(said.split()), text
    look_at()
    choose(interview.name)
    sees(text.split("\n")[0])
    xdotool("key", "Escape")


def shared():
    """What the makers hold under the two consents."""
    return [*makers.service.folder.glob("dictations/*.json"), *makers.service.folder.glob("checks")]


def sign_in_and_share():
    look_at()
    choose("Settings", "Data & privacy")
    sign_in(JO, makers.service.mails)
    sees("Signed in as j…@e…")
    xdotool("key", "Escape")
    scroll_down()
    choose("Share all new dictations", "I agree to share")
    choose("App diagnostics", "Allow reporting")
    wait_until("both consents", lambda: len(makers.service.consents) == 2)
    editor = entry()
    speak(SENTENCE)
    editor.end()
    wait_until("what they share", lambda: len(shared()) == 2)


def report_a_mistake():
    look_at()
    choose("Dictations")
    choose(listed_as(SENTENCE), "More", "Recognition error", "Send recording and text")
    sees("Report sent")
    assert len(makers.service.reports) == 1
    choose("Done", "Close")


def withdraw_and_sign_out():
    choose("Settings", "Data & privacy")
    scroll_down()
    choose("Share all new dictations", "Withdraw and delete")
    scroll_down()
    choose("App diagnostics", "Withdraw and delete")
    wait_until("the end of both", lambda: not makers.service.consents and not shared())
    choose("Dictations", "Settings", "Data & privacy", "Sign out")
    wait_until("the dialog", lambda: "Local storage" not in shown(PAGE))
    choose("Sign out")
    sees("For reports and sharing")
    choose("Dictations")


def fetch_the_next_version():
    """It waits for the next start."""
    makers.release("0.12.17", "It hears better")
    look_at()
    choose("Help", "Check for updates", "Update · 0.12.17")
    sees("All files are ready")
    xdotool("key", "Escape")
    choose("Dictations")


def brightness():
    """Of the screen, up to 255."""
    time.sleep(1)
    picture = ("import", "-window", "root", "-resize", "1x1!", "-depth", "8", "gray:-")
    return subprocess.run(picture, capture_output=True, check=True).stdout[0]


def want_it_otherwise():
    """Another key, microphone, theme and language."""
    light = brightness()
    choose("Settings", "F9", "Microphone & sound", "Input device", "Desk", "General")
    scroll_down()
    choose("Dark", "App language", "Русский")
    sees("Настройки", "Парломо")
    assert brightness() < light / 2
    choose("Диктовки", window="Парломо")


def leave_in_mid_sentence():
    """The text waits until the user is back."""
    editor = OtherProgram("l3afpad")
    before = len(left().texts)
    hold_until_heard("F9")
    voice = start(("paplay", "--device=Desk", speech(SENTENCES[0])))
    time.sleep(2)
    logind.lock()
    voice.wait()
    key_up("F9")
    logind.lock(False)
    wait_until("the text", lambda: len(left().texts) > before)
    assert editor.text() == ""
    editor.end()


class Left(NamedTuple):
    """What the user wants to find again."""
    settings: dict
    texts: list
    words: list


def left():
    settings = json.loads((DATA / "settings_store.json").read_text())["settings"]
    return Left(settings, rows("SELECT operation_id FROM history_entry ORDER BY 1"),
                rows("SELECT source, replacement FROM dictionary_rule ORDER BY 1"))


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
        process, = running()
        disk = sum(path.stat().st_blocks for path in DATA.rglob("*") if path.suffix != ".qva") // 2
        return cls(usage(process), usage(*children(process, ".")), wakings(process), disk, len(left().texts))

    def is_like(self, before):
        return (self.own.is_like(before.own, GROWTH, THREADS)
                and self.helpers.megabytes < before.helpers.megabytes + GARBAGE
                and self.wakings < 5 and self.disk - before.disk < 20 * (self.texts - before.texts))


def next_morning(before, notice=None, **options):
    """All is as it was in the evening, and they dictate. Answers what they leave. The program may begin with a notice."""
    program = Program(ROOT / "app", watched=False, **options)
    if notice:
        sees(notice, "Warning")
        choose("OK", window="Warning")
    sees("Диктовки", "Парломо")
    assert abs(brightness() - dark) < 5
    wait_until(lambda: f"{before}; there is {left()}", lambda: left() == before, 20)
    editor = OtherProgram("l3afpad")
    speak(SENTENCES[0], "F9", "Desk")
    assert TAUGHT[1] in editor.text()
    editor.end()
    wait_until("the better speech model", lambda: "revision 2 is ready" in LOG.read_text())
    there = left()
    choose_at_icon("Выход", "Парломо")
    assert program.process.wait(timeout=30) == 0
    wait_until("the end of a newer version, which it has started", lambda: not running())
    return there


began = time.monotonic()
logind = Logind()
start_panel()
plug_in("Desk")
makers = Makers(sys.argv[1])
makers.release("0.12.16", "The first one")
makers.install("0.12.16")
set_up()
teach("Replacements 30", "Add a replacement", "Replace", *TAUGHT)
choose("Dictations")
for adventure in (transcribe_an_interview, sign_in_and_share, report_a_mistake, withdraw_and_sign_out,
                  fetch_the_next_version, write):
    adventure()
    print(f"{time.monotonic() - began:.0f} s: {adventure.__name__}", flush=True)

noon = Taken.now()
print("at noon:", noon, flush=True)
write()
while time.monotonic() < began + 60 * MINUTES:
    write()
want_it_otherwise()
leave_in_mid_sentence()
evening = Taken.now()
print("in the evening:", evening, flush=True)
assert evening.is_like(noon)

there, dark = left(), brightness()
makers.release_model()
log_out()
there = next_morning(there)
assert installed() == "0.12.17"
there = next_morning(there, clock="+60d")
there = next_morning(there)
profile = DATA / "product-profile.sqlite3"
os.truncate(profile, profile.stat().st_size // 2)  # the disk has lost the rest
next_morning(there, notice="её место заняла копия")
