#!/usr/bin/python3
"""People make the program dictate with speech models of their own.

    desktop.py --sound -- own_models.py FOLDER-OF-THE-PROGRAM
"""
import json
import pathlib
import subprocess
import sys

TESTS = pathlib.Path(__file__).parents[1]
sys.path += [str(TESTS / "support"), str(TESTS / "engine")]
import tiny_models
from program import *

KINDS = {  # what each model hears in whatever is said
    "gigaam": "добрый день",
    "moonshine": "good morning",
    "parakeet": "good afternoon",
    "sensevoice": "добрый вечер",
    "whisper": "спокойной ночи",
    "zipformer": "good evening",
}

place = copy_of(sys.argv[1])
recording = FOLDER / "recording.wav"
subprocess.run(("ffmpeg", "-v", "error", "-i", speech("good day"), "-ar", "16000", recording), check=True)


def run(program, *arguments):
    return subprocess.run((place / program, *arguments), capture_output=True, text=True)


def pack(kind, languages=("en", "ru")):
    model = FOLDER / "models" / kind
    tiny_models.write(kind, model, KINDS[kind], languages)
    made = run("quillvox-pack", model)
    assert made.returncode == 0, made.stderr


def start_program():
    program = Program(place)
    wait_until("its window", lambda: xdotool("getactivewindow", "getwindowname") == "Parlomo")
    window.to_front()
    return program


def dictate():
    hold()
    wait_for_indicator("Speak now")
    say(speech("good day"))
    let_go()


def expect_text(kind):
    expected = window.words() + KINDS[kind]
    dictate()
    wait_until(f"the text of {kind}", lambda: window.words().replace(" ", "") == expected.replace(" ", ""))


def notice_change():
    """A program that runs finds the new model at the next press of the key."""
    ready = program.log().count("is ready")
    hold()
    wait_until("the new model", lambda: program.log().count("is ready") > ready)
    let_go()


window = entry()
program = None
for kind, text in KINDS.items():
    pack(kind)
    listed = run("quillvox-tool", "--list-models").stdout
    assert f"✓  {kind} " in listed, listed
    heard = run("quillvox-tool", "--transcribe-file", recording)
    assert f"text: {text}\n" in heard.stdout, heard
    if program:
        notice_change()
    else:
        program = start_program()
    expect_text(kind)
program.kill()

stored = DATA / "settings_store.json"
content = json.loads(stored.read_text())
content["settings"]["selected_language"] = "ru"
stored.write_text(json.dumps(content))
pack("parakeet", ["en"])  # which keeps nobody from dictating
assert run("quillvox-tool", "--transcribe-file", recording).returncode == 0
program = start_program()
expect_text("parakeet")
