#!/usr/bin/python3
"""Measures a speech model against recordings whose words are known: the one that the program comes with, unless
another is named. More wrong words than allowed are a failure.

    recognition_quality.py FOLDER-OF-THE-PROGRAM [--model FILE.gguf] [--language en ru]
                           [--dictated | --vocabulary WORD ...]

"--dictated" recognises them as if they were being spoken.
"""
import argparse
import os
import pathlib
import subprocess
import sys
import tempfile
import wave
from array import array
from concurrent.futures import ThreadPoolExecutor

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
import speech_model
from recordings import recordings
from words import distance, words_of

# Of a hundred words. The Russian prompts are harder, and their texts say less exactly what is spoken.
ALLOWED = {"en": 4, "ru": 16}
SHOWN = 10  # sentences


def samples(sound):
    """Into a file of its own, as the recogniser takes them."""
    with wave.open(str(sound)) as file:
        assert (file.getframerate(), file.getnchannels(), file.getsampwidth()) == (16000, 1, 2)
        pcm = array("h", file.readframes(file.getnframes()))
    path = pathlib.Path(folder.name) / f"{sound.stem}.samples"
    path.write_bytes(array("f", (sample / 32768 for sample in pcm)))
    return path


parser = argparse.ArgumentParser()
parser.add_argument("program", type=pathlib.Path)
parser.add_argument("--model")
parser.add_argument("--language", nargs="+", choices=ALLOWED, default=list(ALLOWED))
either = parser.add_mutually_exclusive_group()
either.add_argument("--vocabulary", nargs="+", default=[])
either.add_argument("--dictated", action="store_true")
options = parser.parse_args()
model = options.model or speech_model.shipped(options.program)
tool = options.program / ("dictate-files" if options.dictated else "transcribe-files")
taught = [part for word in options.vocabulary for part in ("--word", word)]
folder = tempfile.TemporaryDirectory()


def hear(processor, known):
    """On one processor: recognisers with one thread each are done sooner than one with many."""
    lines = subprocess.run(("taskset", "-c", str(processor), tool, *taught, model,
                            *(samples(sound) for sound, _ in known)),
                           stdout=subprocess.PIPE, check=True, text=True).stdout.splitlines()
    for (_, said), line in zip(known, lines, strict=True):
        text = line.split("\t")[1]
        yield distance(said.split(), words_of(text).split()), said, text


def is_good(language):
    known = recordings(folder.name, language)
    processors = sorted(os.sched_getaffinity(0))[:4]
    with ThreadPoolExecutor() as pool:
        parts = pool.map(lambda part: list(hear(processors[part], known[part::len(processors)])),
                         range(len(processors)))
        results = [result for part in parts for result in part]
    words = sum(len(said.split()) for _, said, _ in results)
    wrong = 100 * sum(count for count, _, _ in results) / words
    for count, said, text in sorted(results, reverse=True)[:SHOWN]:
        print(f"{count:3} wrong  said:  {said}\n           heard: {text}")
    print(f"{language}: {wrong:.1f} % of {words} words are wrong, in {len(results)} recordings\n", flush=True)
    return wrong <= ALLOWED[language]


sys.exit(not all([is_good(language) for language in options.language]))
