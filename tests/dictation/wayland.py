"""What people do in a Wayland session, where the desktop keeps the keys and lets programs type.

    desktop.py --sound --wayland -- wayland.py BUILD/bin
"""
import os
import sys
import time

from portal import User
from program import (SENTENCE, Copy, Program, begin_listening, clipboard, is_in_state, place_of, rows, say, shown, speech,
                     start, wait_for_indicator, wait_until, words_of)

user = User()


class Window:
    """A program that X doesn't know. Its window comes to the front, and its field has the focus."""

    def __init__(self, title):
        self.title = title
        self.process = start(("zenity", "--entry", "--title", title), env={**os.environ, "GDK_BACKEND": "wayland"})
        wait_until(title, lambda: shown(title, "text") and is_in_state(title, title, "active"))

    def words(self):
        return words_of("".join(shown(self.title, "text")))

    def end(self):
        self.process.kill()
        self.process.wait()


def click(button):
    def place():  # once it stands still
        before = place_of("Parlomo", button)
        time.sleep(0.3)
        return before if before == place_of("Parlomo", button) else None

    user.click(wait_until(f"the button “{button}”", place))


def says(text):
    return any(text in now for now in shown("Parlomo"))


def page_says(text):
    wait_until(f"the page to say “{text}”", lambda: says(text))


def speak(begin=lambda: user.press("dictate")):
    begin_listening()
    begin()
    wait_for_indicator("Speak now")
    say(speech())


def dictate():
    speak()
    user.let_go("dictate")


def start_program(**options):
    program = Program(sys.argv[1], wait=False, **options)
    wait_until("its window", lambda: shown("Parlomo"))
    return program


def new_user_refuses_and_then_allows():
    program = start_program(new_user=True)
    click("Continue")
    assert user.questions() == [], "a question that nobody had clicked for"
    user.refuse()
    click("Allow a key")
    page_says("Your desktop didn’t allow it")
    user.agree()
    click("Allow a key")
    page_says("F9")
    click("Allow typing")
    page_says("Your desktop lets Parlomo type your words")
    asked = user.questions()
    assert [question.split()[0] for question in asked] == ["keys", "keys", "typing"], asked
    assert all(int(question.split(":")[1], 16) for question in asked), f"no window of ours: {asked}"
    return program


def text_arrives(program):
    """And the clipboard is the user's again."""
    window = Window("Letter")
    copy = Copy("mine")
    dictate()
    wait_until("the text", lambda: window.words() == SENTENCE)
    wait_for_indicator("Text inserted")
    wait_until("the user's own copy", lambda: clipboard() == "mine" and "the user's again" in program.log())
    assert user.questions() == []
    copy.process.kill()
    return window


def second_start_asks_nothing(program):
    assert program.end() == 0
    program = start_program()
    page_says("Hold")
    text_arrives(program).end()
    return program


def text_waits_when_another_window_comes():
    first = Window("Letter")
    speak()
    second = Window("Another letter")
    user.let_go("dictate")
    wait_for_indicator("Text ready")
    assert first.words() == second.words() == "", "the text went into a window that it wasn't meant for"
    second.end()
    first.end()


def nothing_is_lost_with_the_portal():
    before = len(rows("SELECT 1 FROM history_entry"))
    speak()
    user.end_portal()
    wait_until("the text", lambda: len(rows("SELECT 1 FROM history_entry")) == before + 1)
    page_says("Allow a key for Parlomo")
    user.begin_portal()
    click("Allow a key")
    page_says("Hold")


def key_of_ones_own(program):
    """Where the desktop keeps none for programs, as on sway."""
    assert program.end() == 0
    user.keep_no_keys()
    program = start_program(XDG_CURRENT_DESKTOP="sway")
    page_says("Press your key and speak")
    window = Window("Letter")
    speak(lambda: program.again("--toggle-transcription"))
    program.again("--toggle-transcription")
    wait_until("the text", lambda: window.words() == SENTENCE)
    return program


program = new_user_refuses_and_then_allows()
click("Close the setup")
text_arrives(program).end()
program = second_start_asks_nothing(program)
text_waits_when_another_window_comes()
nothing_is_lost_with_the_portal()
text_arrives(program).end()
program = key_of_ones_own(program)
assert program.end() == 0
