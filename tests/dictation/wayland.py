"""What people do in a Wayland session, where the desktop keeps the keys and lets programs type.

    desktop.py --sound --wayland -- wayland.py BUILD/bin
"""
import os
import sys

from portal import User
from program import (SENTENCE, Copy, Program, clipboard, listed, said, say, shown, speech, start, wait_for_indicator,
                     wait_until, place_of, words_of)

user = User()


class Window:
    """A program that X doesn't know. Its window comes to the front, and its field has the focus."""

    def __init__(self, title):
        self.title = title
        self.process = start(("zenity", "--entry", "--title", title), env={**os.environ, "GDK_BACKEND": "wayland"})
        wait_until(title, lambda: shown(title, "text"))

    def words(self):
        return words_of("".join(shown(self.title, "text")))

    def end(self):
        self.process.kill()
        self.process.wait()


def click(button):
    user.click(wait_until(f"the button “{button}”", lambda: place_of("Parlomo", button)))


def says(text):
    return any(text in now for now in shown("Parlomo"))


def page_says(text):
    wait_until(f"the page to say “{text}”", lambda: says(text))


def speak(key="dictate"):
    user.press(key)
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


if __name__ == "__main__":
    program = new_user_refuses_and_then_allows()
