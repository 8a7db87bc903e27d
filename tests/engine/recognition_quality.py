#!/usr/bin/env python3
"""recognition_quality.py PROGRAM: compares our recognition with Debian's own recogniser on the same
recordings: it may not make more mistakes, nor take more than 1.1 times as long."""
import re
import subprocess
import sys
import tempfile
import time
import wave
from array import array

import speech_model

DATA = "/usr/share/pocketsphinx/test/data/"
ROUNDS = 3


def recordings():
    for folder, transcripts in (("librivox", "transcription"), ("cards", "cards.transcription")):
        with open(DATA + folder + "/" + transcripts) as file:
            for line in file:
                words, name = re.fullmatch(r"<s> (.*) </s> \((.*)\)\s*", line).groups()
                yield f"{DATA}{folder}/{name}.wav", words.split()


def errors(said, heard):
    """Words to change, insert or leave out."""
    row = list(range(len(heard) + 1))
    for i, word in enumerate(said, 1):
        last, row[0] = row[0], i
        for j, other in enumerate(heard, 1):
            last, row[j] = row[j], min(row[j] + 1, row[j - 1] + 1, last + (word != other))
    return row[-1]


folder = tempfile.TemporaryDirectory()
model = folder.name + "/en-us.gguf"
speech_model.write(model)
wavs, transcripts, files = [], [], []
for wav, words in recordings():
    with wave.open(wav) as file:
        assert (file.getframerate(), file.getnchannels(), file.getsampwidth()) == (16000, 1, 2)
        pcm = array("h", file.readframes(file.getnframes()))
    path = f"{folder.name}/{len(files)}"
    with open(path, "wb") as file:
        array("f", (sample / 32768 for sample in pcm)).tofile(file)
    wavs.append(wav)
    transcripts.append(words)
    files.append(path)
silence = folder.name + "/silence.wav"
with wave.open(silence, "wb") as file:
    file.setparams((1, 2, 16000, 0, "NONE", ""))
    file.writeframes(bytes(320))


def theirs(wav):
    start = time.monotonic()
    heard = subprocess.run(["pocketsphinx_continuous", "-infile", wav, "-logfn", "/dev/null"],
                           stdout=subprocess.PIPE, check=True, text=True).stdout
    return time.monotonic() - start, heard.split()


# The best of several rounds, taken in turns, since the machine has other work as well. Their program
# loads its model for each file; what it takes for silence is that.
their_times, our_times = [[] for _ in wavs], [[] for _ in wavs]
loads, their_words, our_words = [], [None] * len(wavs), [None] * len(wavs)
for _ in range(ROUNDS):
    loads.append(theirs(silence)[0])
    for i, wav in enumerate(wavs):
        seconds, their_words[i] = theirs(wav)
        their_times[i].append(seconds)
    lines = subprocess.run([sys.argv[1], model, *files], stdout=subprocess.PIPE, check=True,
                           text=True).stdout.splitlines()
    for i, line in enumerate(lines):
        seconds, heard = line.split("\t")
        our_times[i].append(float(seconds))
        our_words[i] = heard.split()

spoken = sum(map(len, transcripts))
their_errors = sum(map(errors, transcripts, their_words))
our_errors = sum(map(errors, transcripts, our_words))
their_time = sum(min(times) - min(loads) for times in their_times)
our_time = sum(min(times) for times in our_times)
print(f"{len(wavs)} recordings, {spoken} words")
print(f"pocketsphinx_continuous  {100 * their_errors / spoken:5.1f} % wrong  {their_time:6.2f} s")
print(f"worker                   {100 * our_errors / spoken:5.1f} % wrong  {our_time:6.2f} s")
good = our_errors <= their_errors and our_time <= 1.1 * their_time
print(f"{int(good)} passed, {int(not good)} failed")
sys.exit(not good)
