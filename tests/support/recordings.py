"""Recordings of people, from Debian's packages, with the words that they say."""
import functools
import gzip
import pathlib
import random
import re
import subprocess
import tempfile
import wave
from array import array

from words import words_of

PROMPTS = {"en": "en_US_f_Allison", "ru": "ru_RU_f_IvrvoiceRU"}  # of a telephone exchange
READERS = pathlib.Path("/usr/share/pocketsphinx/test/data/librivox")
FEWEST_WORDS = 4  # fewer are often a piece of a sentence, which a computer puts together
LONGEST = 28 * 8000  # bytes of a prompt; 8000 are a second
RATE = 16000
QUIET = 300  # of 32768


def recordings(folder, language="en"):
    """Sound files (one channel, 16 kHz, 16 bits) and their words, always in the same order. The folder keeps some."""
    found = []
    if language == "en":
        for line in (READERS / "transcription").read_text().splitlines():
            words, name = re.fullmatch(r"<s> (.*) </s> \((.*)\)\s*", line).groups()
            found.append((READERS / f"{name}.wav", words_of(words)))
    read, write = [], []
    prompts = pathlib.Path("/usr/share/asterisk/sounds") / PROMPTS[language]
    texts = f"/usr/share/doc/asterisk-core-sounds-{language}/core-sounds-{language}.txt.gz"
    with gzip.open(texts, "rt") as file:
        for line in file:
            name, _, text = line.partition(": ")
            prompt = prompts / f"{name}.g722"
            # Brackets hold remarks about the sound. The signs are keys of a telephone, and have names.
            text = re.sub(r"\(.*\)|\[.*\]", "", text).replace("*", "star").replace("#", "pound")
            if len(text.split()) < FEWEST_WORDS or not prompt.exists() or prompt.stat().st_size >= LONGEST:
                continue
            sound = pathlib.Path(folder) / f"{language}-{name.replace('/', '-')}.wav"
            read += ("-f", "g722", "-i", prompt)
            write += ("-map", str(len(write) // 3), sound)
            found.append((sound, words_of(text)))
    subprocess.run(("ffmpeg", "-nostdin", "-loglevel", "error", *read, *write), check=True)
    return found


def speech(folder, seconds, number=0, pauses=(0.3, 1), longest=12):
    """A sound file of about so many seconds, in which somebody says one sentence after the other, and their words. It
    begins and ends with the voice. No three words come twice, as a model takes a repetition for its own mistake."""
    chance = random.Random(f"{seconds} {number}")
    samples, said, seen = array("h"), [], set()
    for sound, words in chance.sample(voices(), len(voices())):
        threes = set(zip(words, words[1:], words[2:]))
        pause = int(chance.uniform(*pauses) * RATE) if said else 0
        left = int(seconds * RATE) - len(samples) - pause
        if left < RATE:
            break
        if len(sound) < min(left + RATE, longest * RATE) and seen.isdisjoint(threes):
            samples += array("h", bytes(2 * pause)) + sound
            said += words
            seen |= threes
    path = pathlib.Path(folder) / f"speech-{seconds}-{number}.wav"
    with wave.open(str(path), "wb") as file:
        file.setparams((1, 2, RATE, 0, "NONE", None))
        file.writeframes(samples)
    return path, " ".join(said)


@functools.cache
def voices():
    """The samples of all English recordings, without the silence around the voice, and their words."""
    found = []
    with tempfile.TemporaryDirectory() as folder:
        for sound, words in recordings(folder):
            with wave.open(str(sound)) as file:
                samples = array("h", file.readframes(file.getnframes()))
            step = RATE // 100
            loud = [at for at in range(0, len(samples), step) if max(samples[at:at + step]) > QUIET]
            found.append((samples[loud[0]:loud[-1] + step], words.split()))
    return found
