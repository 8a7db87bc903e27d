"""Recordings of people, from Debian's packages, with the words that they say."""
import gzip
import pathlib
import re
import subprocess

from words import words_of

PROMPTS = {"en": "en_US_f_Allison", "ru": "ru_RU_f_IvrvoiceRU"}  # of a telephone exchange
READERS = pathlib.Path("/usr/share/pocketsphinx/test/data/librivox")
FEWEST_WORDS = 4  # fewer are often a piece of a sentence, which a computer puts together
LONGEST = 28 * 8000  # bytes of a prompt; 8000 are a second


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
