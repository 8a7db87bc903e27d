#!/usr/bin/python3
"""The program is killed again and again, whatever its user is about: dictations, of which the next one begins while the
text of the one before is on its way, a new word, a corrected text, a setting, what was left of an interrupted dictation,
or the next start. All that they had done is there afterwards, and once.

    desktop.py --sound -- killed_day.py FOLDER-OF-THE-PROGRAM HOW-OFTEN
"""
import collections
import json
import random
import signal
import string
import sys
import time

from main_window import PAGE, choose, correct, look_at, teach
from program import *

HOW_OFTEN = int(sys.argv[2])
LONGEST = 20  # seconds from a start to the next death
WORTH_KEEPING = 2  # seconds of speech
STARTERS = 30  # replacements that everybody has
RECORDED = "The microphone is being recorded"
UNFINISHED = "Dictation interrupted", "Text available", "Text received", "Recording can be recovered"


class Died(Exception):
    pass


def die(_, frame):
    while frame := frame.f_back:
        if frame.f_code is start.__code__:  # nobody knows the new process yet
            signal.setitimer(signal.ITIMER_REAL, 0.01)
            return
    for process in started:
        if process.args[0].endswith("/quillvox") and process.poll() is None:
            process.kill()
            process.wait()
    raise Died


def all_listed():
    """The list draws only what is near to the part on the screen."""
    try:
        search = next(node for node in nodes(PAGE) if node.get_name() == "Search dictations")
        place = Atspi.Component.get_extents(search, Atspi.CoordType.SCREEN)
    except (GLib.Error, StopIteration):  # the page changes just now
        return set()
    xdotool("mousemove", str(place.x), str(place.y + 200))
    texts, more = set(), set(listed())
    while more - texts:
        texts |= more
        xdotool("click", "--repeat", "10", "5")
        time.sleep(0.5)
        more = set(listed())
    xdotool("click", "--repeat", "200", "--delay", "2", "4")
    return texts


def unfinished():
    return [text for text in shown(PAGE) if text in UNFINISHED]


# What the user finds again, and how they look it up.
FOUND = {
    "written": lambda: sentence_in(window.text(), [*SENTENCES, *pairs]),
    "dictations": lambda: rows("SELECT count(*) FROM history_entry")[0][0] + len(unfinished()),
    "words": lambda: [word for word, in rows("SELECT source FROM dictionary_rule WHERE source LIKE 'word%' ORDER BY 1")],
    "minutes": lambda: [text for text in all_listed() if text.startswith("Minutes")],
    "theme": lambda: json.loads((DATA / "settings_store.json").read_text())["settings"].get("theme"),
}
known = {}  # as it was when they looked last, with all that they have seen to be done since
begun = {}  # what they are about: all that may be found instead
spoken = []  # the sentences that must be heard again
pairs = {}  # two sentences that were dictated in a row, as one text
sent = collections.Counter()  # the sentences that had arrived


def done():
    known.update((what, values[-1]) for what, values in begun.items())
    begun.clear()


def start_again():
    """What they were about when the program died is done, or not begun."""
    global program
    program = Program(sys.argv[1], watched=False)
    wait_until("the page", lambda: is_in_state(PAGE, "Search dictations", "showing"))
    time.sleep(1)
    for what, find in FOUND.items():
        allowed = known[what], *begun.get(what, ())
        found = []
        wait_until(lambda: f"the {what}: {found[-1]}, not one of {allowed}",
                   lambda: found.append(find()) or found[-1] in allowed, 20)
        known[what] = found[-1]
    begun.clear()


def empty_the_field():
    window.to_front()
    xdotool("key", "ctrl+a", "Delete")
    wait_until("an empty field", lambda: window.text() == "")
    known["written"] = ""


def dictate(*sentences):
    window.to_front()
    if known["written"]:
        sent.update(pairs.get(known["written"], [known["written"]]))
        empty_the_field()
    pairs[" ".join(sentences)] = sentences
    begun["written"] = [" ".join(sentences[:end]) for end in range(1, len(sentences) + 1)]
    for number, sentence in enumerate(sentences, 1):
        spoken.clear()  # of what has just begun, anything may be heard
        begun["dictations"] = [known["dictations"] + 1]
        recorded = program.log().count(RECORDED)
        hold()
        wait_until("the microphone", lambda: program.log().count(RECORDED) > recorded)
        voice = start(("paplay", "--device=vmic", speech(sentence)))
        wait_until("the voice", lambda: "Recording" in indicator())
        time.sleep(WORTH_KEEPING)
        known["dictations"], = begun.pop("dictations")
        spoken.extend(sentences[:number])
        voice.wait()
        let_go()
        time.sleep(0.1)
    wait_until("the text", lambda: FOUND["written"]() == " ".join(sentences))


def dictate_a_sentence():
    dictate(random.choice(SENTENCES))


def dictate_in_a_row():
    dictate(*random.sample(SENTENCES, 2))


def teach_a_word():
    word = f"word{random.randrange(10**6)}"
    begun["words"] = [sorted([*known["words"], word])]
    teach(f"Replacements {STARTERS + len(known['words'])}", "Add a replacement", "Replace", word, f"{word}s")
    choose("Dictations")


def correct_a_text():
    look_at()
    text = f"Minutes {random.randrange(10**6)}"
    begun["minutes"] = [[text]]
    correct(known["minutes"][0], text)
    xdotool("key", "Escape")


def change_theme():
    look_at()
    theme = random.choice([theme for theme in ("light", "dark") if theme != known["theme"]])
    choose("Settings")
    begun["theme"] = [theme]
    choose(theme.capitalize())
    wait_until("the theme", lambda: is_in_state(PAGE, theme.capitalize(), "pressed"))
    choose("Dictations")


def read_unfinished():
    """A dictation that a death has interrupted, and delete it."""
    look_at()
    if spoken:
        wait_until("the button", lambda: press(PAGE, "Transcribe saved audio") or press(PAGE, "Get text"))
        first_words = tuple(" ".join(sentence.split()[:2]) for sentence in spoken)
        wait_until(lambda: f"one of {first_words} in {shown(PAGE)}",
                   lambda: any(words_of(text).startswith(first_words) for text in shown(PAGE)))
        spoken.clear()
        xdotool("key", "Escape")
    choose("Delete")
    begun["dictations"] = [known["dictations"] - 1]
    xdotool("key", "Tab", "Return")
    wait_until("its end", lambda: FOUND["dictations"]() == known["dictations"] - 1)


ACTIVITIES = dictate_a_sentence, dictate_in_a_row, dictate_in_a_row, teach_a_word, correct_a_text, change_theme
signal.signal(signal.SIGALRM, die)
program = Program(sys.argv[1], watched=False)
window = entry()
known.update(written="", dictations=0, words=[], theme=FOUND["theme"]())
dictate_a_sentence()
done()
look_at()
first, = wait_until("the text", lambda: [text for text in listed() if words_of(text) == known["written"]])
known["minutes"] = [first]
correct_a_text()
done()
empty_the_field()
assert program.end() == 0

deaths = collections.Counter()
while deaths.total() < HOW_OFTEN:
    moment = random.uniform(0, LONGEST)
    signal.setitimer(signal.ITIMER_REAL, moment)
    activity = start_again
    try:
        while True:
            activity()
            done()
            activity = read_unfinished if unfinished() else random.choice(ACTIVITIES)
    except Died:
        let_go()
        xdotool("keyup", "Tab", *string.ascii_lowercase, *string.digits)
        deaths[activity.__name__] += 1
        print(f"{deaths.total()}: {activity.__name__}, {moment:.1f} s after the start", flush=True)

start_again()
print(f"{known['dictations']} dictations, {len(known['words'])} words, {deaths}")
wait_until(lambda: f"{sent} among {all_listed()}", lambda: not set(sent) - set(map(sentence_in, all_listed())), 20)
assert program.end() == 0
