#!/usr/bin/python3
"""Somebody who speaks several languages dictates, and lets the program find out which one it is. Each sentence must be
written in its own: also after one in another language, and where it is short.

    spoken_languages.py FOLDER-OF-THE-PROGRAM [pairs|sentences|short ...]
"""
import os
import pathlib
import re
import subprocess
import sys
import tempfile
import wave
from array import array
from concurrent.futures import ThreadPoolExecutor
from itertools import zip_longest

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
import speech_model
from recordings import RATE, recordings
from words import distance, words_of

PROGRAM = pathlib.Path(sys.argv[1])
MODEL = speech_model.shipped(PROGRAM)
SOUNDS = pathlib.Path("/usr/share/asterisk/sounds")
PROMPTS = {"es": "es/**/*.gsm", "fr": "fr/**/*.gsm", "it": "it_IT_f_Menardi/**/*.gsm"}
PAUSES = 0.6, 1, 2, 3  # seconds between two languages
EACH = 20
TELLING = 2 * RATE  # samples, in which one hears what language it is


def samples_of(sound):
    with wave.open(str(sound)) as file:
        return array("f", (sample / 32768 for sample in array("h", file.readframes(file.getnframes()))))


def voice_in(samples):
    """Without the silence around it."""
    step = RATE // 100
    loud = [at for at in range(0, len(samples), step) if max(samples[at:at + step]) > 0.01]
    return samples[loud[0]:loud[-1] + step] if loud else array("f")


def dictate(dictations, spoken):
    """Answers the text and the language of each. Those in one list are dictated one after the other."""
    def run(processor, number, part):
        files = []
        for at, samples in enumerate(part):
            files.append(pathlib.Path(folder, f"{number}-{at}"))
            files[-1].write_bytes(array("f", bytes(RATE)) + samples + array("f", bytes(RATE)))
        languages = [word for language in spoken for word in ("--spoken", language)]
        lines = subprocess.run(("taskset", "-c", str(processor), PROGRAM / "dictate-files", *languages, MODEL, *files),
                               stdout=subprocess.PIPE, check=True, text=True).stdout.splitlines()
        return [line.split("\t")[1:] for line in lines]

    processors = sorted(os.sched_getaffinity(0))[:4]
    with ThreadPoolExecutor(len(processors)) as pool:
        jobs = [pool.submit(run, processors[number % len(processors)], number, part)
                for number, part in enumerate(dictations)]
        return [job.result() for job in jobs]


def in_turn(items):
    """In as many lists as there are processors."""
    return [items[start::4] for start in range(4)]


def back(lists):
    return [item for row in zip_longest(*lists) for item in row if item]


def pairs():
    """A sentence in English and one in Russian, or the other way round: both are there, in order."""
    known = {}
    for language in "en", "ru":
        found = recordings(tempfile.mkdtemp(dir=folder), language)
        voices = [(voice_in(samples_of(sound)), words.split()) for sound, words in found]
        known[language] = [one for one in voices if TELLING < len(one[0]) < 6 * RATE][::5][:EACH]
    dictations, said = [], []
    for number, (english, russian) in enumerate(zip(known["en"], known["ru"], strict=True)):
        first, second = (english, russian) if number % 2 else (russian, english)
        pause = array("f", bytes(4 * int(PAUSES[number // 2 % len(PAUSES)] * RATE)))
        dictations.append(first[0] + pause + second[0])
        said.append((english[1], russian[1], number % 2 == 0))
    right = 0
    for (english, russian, russian_first), (text, _) in zip(said, back(dictate(in_turn(dictations), ("en", "ru")))):
        before, heard, after = re.fullmatch(r"([^а-яё]*)(.*[а-яё])?(.*)", text, re.I | re.S).groups(default="")
        rest = after if russian_first else before
        missed = [distance(one, words_of(other).split()) / len(one)
                  for one, other in ((english, rest), (russian, heard))]
        if max(missed) <= 0.5:
            right += 1
        else:
            print("  said: ", *(russian + english if russian_first else english + russian), "\n  heard:", text)
    print(f"{right} of {len(said)} pairs are whole", flush=True)
    return right == len(said)


def sentences():
    """Of each language, among four."""
    spoken = "en", *PROMPTS
    good = True
    for language, places in PROMPTS.items():
        found = []
        for number, file in enumerate(sorted(SOUNDS.glob(places))):
            if file.stat().st_size < 2 * 1650 * 1.2:
                continue
            sound = pathlib.Path(folder, f"{language}-{number}.wav")
            subprocess.run(("ffmpeg", "-nostdin", "-v", "error", "-i", file, "-ar", str(RATE), sound), check=True)
            if len(voice := voice_in(samples_of(sound))) > TELLING:
                found.append(voice)
        found = found[::len(found) // EACH][:EACH]
        heard = back(dictate(in_turn(found), spoken))
        for text, other in heard:
            if other != language:
                print(f"  {other}: {text}")
        right = sum(other == language for _, other in heard)
        print(f"{language}: {right} of {len(found)} are in their language", flush=True)
        good &= right >= 0.95 * len(found)
    return good


def short():
    """A word or two, after a longer sentence in the same language."""
    right = total = 0
    for language in "en", "ru":
        found = recordings(tempfile.mkdtemp(dir=folder), language)
        voices = [voice_in(samples_of(sound)) for sound, _ in found]
        longer = next(voice for voice in voices if 3 * RATE < len(voice) < 6 * RATE)
        shorts = [voice for voice in voices if len(voice) < TELLING]
        for (_, *heard) in dictate([[longer, *part] for part in in_turn(shorts)], ("en", "ru")):
            for text, _ in heard:
                good = bool(re.search("[а-яё]", text.lower())) == (language == "ru") and text != ""
                if not good:
                    print(f"  {language}: {text!r}")
                right += good
                total += 1
    print(f"{right} of {total} short ones are in their language", flush=True)
    return right >= 0.94 * total


with tempfile.TemporaryDirectory() as folder:
    wanted = sys.argv[2:] or ("pairs", "sentences", "short")
    sys.exit(not all([globals()[name]() for name in wanted]))
