"""How the user of "whole_day.py" dictates: into many programs, without waiting for the last text, and in two languages."""
import itertools
import re
import time

from keyboard import key_down, key_up
from main_window import choose, correct, look_at
from other_programs import OtherProgram
from program import *

PROGRAMS = "zenity", "l3afpad", "featherpad", "chromium", "xterm"
TAUGHT = "contract", "ACME contract"
RUSSIAN = "/usr/share/asterisk/sounds/ru_RU_f_IvrvoiceRU/check-number-dial-again.g722"
sentences = itertools.cycle(SENTENCES)


def inserted():
    """How many texts have arrived."""
    return rows("SELECT count(*) FROM result_entry WHERE delivery <> 'manual'")[0][0]


def hold_until_heard(key=KEY):
    key_down(key)
    wait_until("the microphone", lambda: "Speak now" in indicator() or "Говорите" in indicator())


def speak(sentence, key=KEY, microphone="vmic"):
    """Answers when the text is there."""
    before = inserted()
    hold_until_heard(key)
    say(speech(sentence), microphone)
    key_up(key)
    wait_until("the text", lambda: inserted() > before)
    time.sleep(1)


def write_everywhere():
    """Into one program after the other. Answers the last text."""
    for name in PROGRAMS:
        sentence = next(sentences)
        editor = OtherProgram(name)
        speak(sentence)
        text = editor.text()
        editor.end()
        print(f"{name:11} {text}", flush=True)
        assert sentence_in(text) == sentence and (TAUGHT[1] in text or TAUGHT[0] not in sentence), sentence
    return text


def listed_as(text):
    """How the main window's list has it."""
    return wait_until("the text", lambda: [name for name in listed() if words_of(name) == words_of(text)])[0]


def find_and_correct(text):
    look_at()
    choose("Search dictations")
    xdotool("type", "--delay", "30", text)
    correct(listed_as(text), f"By the way {text}")
    choose("Copy all")
    wait_until("the copy", lambda: clipboard() == f"By the way {text}")
    xdotool("key", "Escape")
    choose("Clear search", "Dictations")  # in a field, the caret would blink


def write_in_a_row():
    """The next sentence begins while the text of the last one is on its way."""
    said = [next(sentences) for _ in range(3)]
    window = entry()
    for sentence in said:
        hold_until_heard()
        say(speech(sentence))
        key_up(KEY)
        time.sleep(0.1)
    row = " ".join(said)
    wait_until(lambda: f"{said} in “{window.text()}”", lambda: sentence_in(window.text(), [row]) == row)
    window.end()


def beside_the_disc():
    """A picture of where the indicator shows the words."""
    place = dict(line.split("=") for line in
                 xdotool("search", "--name", "^Recording$", "getwindowgeometry", "--shell").splitlines())
    area = f"{place['WIDTH']}x50+{place['X']}+{place['Y']}"
    return subprocess.run(("import", "-window", "root", "-crop", area, "rgb:-"), capture_output=True, check=True).stdout


def write_in_two_languages():
    """And read the words before letting the key go."""
    window = entry()
    hold_until_heard()
    without_words = beside_the_disc()
    voice = start(("paplay", "--device=vmic", joined(speech(), RUSSIAN)))
    wait_until("the words beside the disc", lambda: beside_the_disc() != without_words)
    voice.wait()
    key_up(KEY)
    wait_until(lambda: f"both languages in “{window.text()}”",
               lambda: re.search("meeting has been moved.*проверьте номер", window.text()))
    window.end()
