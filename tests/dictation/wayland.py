"""What people do in a Wayland session, where the desktop keeps the keys and lets programs type.

    desktop.py --sound --wayland -- wayland.py BUILD/bin
"""
import os
import subprocess
import sys
import time

from portal import User
from program import (DATA, SENTENCE, Copy, Program, begin_listening, clipboard, focus_is_on, is_in_state, place_of, rows,
                     say, shown, speech, start, wait_for_indicator, wait_until, words_of, xdotool)

ENTER = 28  # as the kernel numbers it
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


def says(text):
    return any(text in now for now in shown("Parlomo"))


def page_says(text):
    wait_until(f"the page to say “{text}”", lambda: says(text))


def click(button, then):
    """Once more if the page doesn't say it `then`: the button may still have moved."""
    def clicked():
        place = place_of("Parlomo", button)
        if place:
            user.click(place)
        end = time.monotonic() + 5
        while time.monotonic() < end and not says(then):
            time.sleep(0.05)
        return says(then)

    wait_until(f"“{then}” after a click on “{button}”", clicked)


def press_key():
    user.press("dictate")


def let_go_of_key():
    user.let_go("dictate")


def speak(begin=press_key):
    begin_listening()
    begin()
    wait_for_indicator("Speak now")
    say(speech())


def start_program(**options):
    program = Program(sys.argv[1], wait=False, **options)
    wait_until("its window", lambda: shown("Parlomo"))
    return program


def new_user_refuses_and_then_allows():
    program = start_program(new_user=True)
    click("Continue", "Your desktop keeps the keys")
    assert user.questions() == [], "a question that nobody had clicked for"
    user.refuse()
    click("Allow a key", "Your desktop didn’t allow it")
    user.agree()
    click("Allow a key", "F9")
    click("Allow typing", "Your desktop lets Parlomo type your words")
    asked = user.questions()
    assert [question.split()[0] for question in asked] == ["keys", "keys", "typing"], asked
    assert all(int(question.split(":")[1], 16) for question in asked), f"no window of ours: {asked}"
    return program


def new_user_practises():
    for heading in ("Microphone test", "Dictation storage", "Dictate in any program", "Try it out"):
        click("Continue", heading)
    page_says("Your text will appear here")
    field = "Field to practise in"
    user.click(wait_until(field, lambda: place_of("Parlomo", field)))
    wait_until("its focus", lambda: focus_is_on("Parlomo", field))
    speak()
    let_go_of_key()
    page_says("It works: your text is here")


def text_arrives(program, begin=press_key, end=let_go_of_key):
    """And the clipboard is the user's again."""
    window = Window("Letter")
    copy = Copy("mine")
    speak(begin)
    end()
    wait_until("the text", lambda: window.words() == SENTENCE)
    wait_until("the user's own copy", lambda: clipboard() == "mine" and "the user's again" in program.log())
    assert user.questions() == []
    copy.process.kill()
    window.end()


def second_start_asks_nothing(program):
    assert program.end() == 0
    assert b"permission " not in (DATA / "desktop-permissions").read_bytes()
    program = start_program()
    page_says("Hold")
    text_arrives(program)
    return program


def text_arrives_during_the_next_dictation():
    window = Window("Letter")
    speak()
    let_go_of_key()
    press_key()
    wait_until("the first text", lambda: window.words() == SENTENCE)
    time.sleep(1)  # the key repeats no more, and is still held
    say(speech())
    let_go_of_key()
    wait_until("both", lambda: window.words() == f"{SENTENCE} {SENTENCE}")
    window.end()


def text_waits_when_another_window_comes():
    first = Window("Letter")
    speak()
    second = Window("Another letter")
    let_go_of_key()
    wait_for_indicator("Text ready")
    assert first.words() == second.words() == "", "the text went into a window that it wasn't meant for"
    second.end()
    first.end()


def text_waits_beside_an_unknown_window():
    """Nobody could say whether it arrived."""
    window = start(("zenity", "--entry"), env={**os.environ, "GDK_BACKEND": "wayland", "NO_AT_BRIDGE": "1"},
                   stdout=subprocess.PIPE, text=True)
    wait_until("the window", lambda: not xdotool("getactivewindow"))
    speak()
    let_go_of_key()
    wait_for_indicator("Text ready")
    user.down([ENTER])
    user.up([ENTER])
    assert window.communicate()[0] == "\n"


def nothing_is_lost_with_the_portal():
    before = len(rows("SELECT 1 FROM history_entry"))
    speak()
    user.end_portal()
    wait_until("the text", lambda: len(rows("SELECT 1 FROM history_entry")) == before + 1)
    page_says("Allow a key for Parlomo")
    user.begin_portal()
    click("Allow a key", "Hold")
    wait_until("the desktop's question", user.questions)


def older_desktop(program):
    """As GNOME 43: it keeps no keys for programs, and lets them type only until they end."""
    click("Settings", "Your desktop lets Parlomo type your words")
    click("Don’t allow", "Your desktop will ask about remote control")
    assert program.end() == 0
    user.grow_old()
    keeps = {"GSETTINGS_BACKEND": "keyfile"}  # the desktop's settings, which run the command
    program = start_program(**keeps)
    click("Use F9", "Parlomo may not type yet")
    key = "org.gnome.settings-daemon.plugins.media-keys"
    own = f"{key}.custom-keybinding:/{key.replace('.', '/')}/custom-keybindings/quillvox/"
    binding, command = (subprocess.run(("gsettings", "get", own, name), env={**os.environ, **keeps}, text=True,
                                       capture_output=True).stdout.strip().strip("'") for name in ("binding", "command"))
    assert binding == "F9"
    assert user.questions() == []
    click("Allow typing", "Text appears at the cursor")
    wait_until("the desktop's question", user.questions)
    for _ in range(2):
        text_arrives(program, *(lambda: subprocess.run(command.split(), check=True),) * 2)
    return program


program = new_user_refuses_and_then_allows()
new_user_practises()
click("Close the setup", "Text appears at the cursor")
text_arrives(program)
program = second_start_asks_nothing(program)
user.use_plasma()
program = second_start_asks_nothing(program)
text_arrives_during_the_next_dictation()
text_waits_when_another_window_comes()
text_waits_beside_an_unknown_window()
nothing_is_lost_with_the_portal()
text_arrives(program)
program = older_desktop(program)
assert program.end() == 0
