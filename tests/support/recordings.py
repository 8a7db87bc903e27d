"""Recordings of people, from Debian's packages, with the words that they say."""
import gzip
import pathlib
import re
import subprocess

PROMPTS = pathlib.Path("/usr/share/asterisk/sounds/en")
PROMPT_WORDS = "/usr/share/doc/asterisk-core-sounds-en/core-sounds-en.txt.gz"
READERS = pathlib.Path("/usr/share/pocketsphinx/test/data/librivox")


def recordings(folder):
    """Sound files of a few seconds, always in the same order, and their words. The folder keeps what paplay needs."""
    for line in (READERS / "transcription").read_text().splitlines():
        words, name = re.fullmatch(r"<s> (.*) </s> \((.*)\)\s*", line).groups()
        yield READERS / f"{name}.wav", words
    told = set()
    with gzip.open(PROMPT_WORDS, "rt") as file:
        for line in file:
            name, _, text = line.strip().partition(": ")
            words = re.sub("[^a-z' ]", "", text.lower())
            sound = PROMPTS / f"{name}.g722"
            # How digits and signs are spoken isn't written there.
            if words in told or not re.fullmatch(r"[A-Z][a-z' ,]{26,70}[.!?]?", text) or not sound.exists():
                continue
            told.add(words)
            wav = pathlib.Path(folder) / f"{name}.wav"
            subprocess.run(("ffmpeg", "-nostdin", "-loglevel", "error", "-f", "g722", "-i", sound, wav), check=True)
            yield wav, words
