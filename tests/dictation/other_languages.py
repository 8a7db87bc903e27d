#!/usr/bin/python3
"""A user dictates in languages that the rules of the clean-up don't know: each text goes in as it was recognised.

    desktop.py --sound -- other_languages.py FOLDER-OF-THE-PROGRAM
"""
import hashlib
import subprocess
import sys

from program import *

SENTENCES_IN = {"de": "Es geht um einen Hund, um acht Uhr gehen wir nach Hause.",
                "es": "Vamos a comprar pan y queso para la fiesta.",
                "pt": "Eu tenho um carro e uma casa no centro da cidade."}

SETTINGS["spoken_languages"] = [*SENTENCES_IN]
program = Program(sys.argv[1])
for language, sentence in SENTENCES_IN.items():
    window = entry()
    sound = FOLDER / f"{language}.wav"
    subprocess.run(("espeak-ng", "-v", language, "-w", sound, sentence), check=True)
    dictate(sound)
    text = wait_until("the text", window.text)
    print(f"{language}: {text}")
    digest = hashlib.sha256(text.encode()).digest()
    assert rows("SELECT part FROM result_artifact WHERE sha256 = ?", digest) == [("original",)], text
    window.end()
assert program.end() == 0
