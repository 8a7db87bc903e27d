"""Sentences that computers speak, and what the speech model makes of them."""
import os
import pathlib
import subprocess
import tempfile
from concurrent.futures import ThreadPoolExecutor

import speech_model

RECORDINGS = pathlib.Path("/usr/share/asterisk/sounds")


def speak(voice, said, sound):
    """As samples, into a file of its own. A voice with a slash is a recording."""
    spoken = f"{sound}.wav"
    if "/" in voice:
        spoken = RECORDINGS / f"{voice}.g722"
    elif voice == "nsh":
        subprocess.run(("text2wave", "-eval", "(voice_msu_ru_nsh_clunits)", "-o", spoken), input=said, text=True,
                       check=True)
    elif "-" in voice:
        subprocess.run(("espeak-ng", "-v", voice, "-w", spoken, said), check=True)
    else:
        subprocess.run(("flite", "-voice", voice, "-t", said, "-o", spoken), check=True)
    subprocess.run(("ffmpeg", "-nostdin", "-loglevel", "error", "-y", "-i", spoken, "-ar", "16000", "-ac", "1",
                    "-f", "f32le", sound), check=True)
    return sound


def hear(program, sentences, words=()):
    """What the shipped model makes of them, each with its voice, on four processors. It was taught the words."""
    taught = [part for word in words for part in ("--word", word)]
    processors = sorted(os.sched_getaffinity(0))[:4]
    with tempfile.TemporaryDirectory() as folder, ThreadPoolExecutor(len(processors)) as pool:
        def part(number):
            sounds = [speak(voice, said, f"{folder}/{number}-{i}.samples")
                      for i, (voice, said) in enumerate(sentences[number::len(processors)])]
            lines = subprocess.run(("taskset", "-c", str(processors[number]), program / "transcribe-files",
                                    *taught, speech_model.shipped(program), *sounds), stdout=subprocess.PIPE, check=True,
                                   text=True).stdout.splitlines()
            return [line.partition("\t")[2] for line in lines]
        parts = list(pool.map(part, range(len(processors))))
    return [parts[i % len(parts)][i // len(parts)] for i in range(len(sentences))]
