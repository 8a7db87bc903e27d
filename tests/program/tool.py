#!/usr/bin/python3
"""tool.py PROGRAM SECONDS: the command-line tool where nobody has ever started the program, without
a display. SECONDS is the length of the long recording."""
import itertools
import json
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import threading
import wave

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
import speech_model
from words import SENTENCES, words_of

program, seconds = os.path.abspath(sys.argv[1]), int(sys.argv[2])
folder = tempfile.TemporaryDirectory()
os.chdir(folder.name)
os.mkdir("home")
environment = {"HOME": folder.name + "/home", "PATH": os.environ["PATH"],
               **{name: value for name, value in os.environ.items() if name.endswith("SAN_OPTIONS")}}
models = "home/.local/share/local.quillvox.desktop/models/"
shipped = speech_model.shipped(os.path.dirname(program))


def run(*arguments, **streams):
    return subprocess.run([program, *arguments], env=environment, text=True, stdin=subprocess.DEVNULL,
                          **{"stdout": subprocess.PIPE, "stderr": subprocess.PIPE, **streams})


def answer(*arguments):
    result = run(*arguments)
    assert result.returncode == 0 and result.stderr == "", (arguments, result)
    return result.stdout


def refusal(*arguments):
    result = run(*arguments)
    assert result.stdout == "", (arguments, result)
    return result.returncode, result.stderr


def write(path, audio, rate=16000, channels=1):
    with wave.open(path, "wb") as file:
        file.setparams((channels, 2, rate, 0, "NONE", ""))
        file.writeframes(audio)


def speak(words):
    subprocess.run(["flite", "-voice", "rms", "-t", words, "-o", "speech.wav"], check=True)
    with wave.open("speech.wav") as file:
        return file.readframes(file.getnframes())


sentence = "let me know if you have any questions about the contract"
length = len(speak(sentence)) / 32000

# Text, with nothing set up.
first, second = answer("--transcribe-file", "speech.wav").splitlines()
assert re.fullmatch(rf"model={shipped.stem} device=settings backend=cpu audio={length:.2f}s load=\d+ms "
                    r"best=\d+ms rtf=[\d.]+x", first), first
assert second.startswith("text: ") and words_of(second[6:]) == sentence, second
line = answer("-f", "speech.wav", "--json", "--repeat", "3", "--device-index", "0")
report = json.loads(line)
assert line.count("\n") == 1 and list(report) == [
    "audio_secs", "best_ms", "bound_backend", "load_ms", "model", "requested_device", "rtf", "text",
    "transcribe_ms"], line
assert words_of(report["text"]) == sentence and report["requested_device"] == "index 0"
assert len(report["transcribe_ms"]) == 3 and report["best_ms"] == min(report["transcribe_ms"])

# Lists.
assert re.fullmatch(r"Quillvox compute devices:\n(  .+\n)+", answer("--list-devices"))
shutil.copy(shipped, models + "my_own.gguf")
listed = {model["id"]: model for model in json.loads(answer("--list-models", "--json"))}
assert list(listed) == [shipped.stem, "my_own"] and all(model["is_downloaded"] for model in listed.values())
assert "  ✓  my_own  " in answer("--list-models")
os.remove(models + "my_own.gguf")
assert "my_own" not in answer("--list-models")

# What can't be used is named.
write("music.wav", bytes(44100 * 4), 44100, 2)
with open("notes.txt", "w") as file:
    file.write("Not a sound.\n" * 100)
for arguments, status, text in [
        (["music.wav"], 2, "expected 16 kHz mono 16-bit PCM WAV, got 44100 Hz / 2 ch / 16-bit Int"),
        (["notes.txt"], 2, "cannot open notes.txt: "),
        (["gone.wav"], 2, "cannot open gone.wav: No such file or directory"),
        (["speech.wav", "--model", "x"], 1, "load_model('x') failed: Model not found: x")]:
    got = refusal("--transcribe-file", *arguments)
    assert got[0] == status and got[1].startswith("error: " + text) and got[1].count("\n") == 1, got

# A long recording loses nothing where it is cut, and a terminal shows how far it is.
spoken = {words: speak(words) + bytes(2 * 16000) for words in SENTENCES}
said = list(itertools.islice(itertools.cycle(SENTENCES), seconds // 4))
write("long.wav", b"".join(spoken[words] for words in said))
terminal, end = os.openpty()
shown = bytearray()


def watch():
    try:
        while data := os.read(terminal, 4096):
            shown.extend(data)
    except OSError:  # the program has closed its end
        pass


watcher = threading.Thread(target=watch)
watcher.start()
result = run("--transcribe-file", "long.wav", "--json", stderr=end)
os.close(end)
watcher.join()
report = json.loads(result.stdout)
print(f"{report['audio_secs']:.0f} s of speech in {report['best_ms'] / 1000:.1f} s")
assert words_of(report["text"]) == " ".join(said), report["text"]
steps = [int(step) for step in re.findall(rb"Transcribing: (\d+) %", shown)]
assert steps[0] == 0 and steps[-1] == 100 and len(steps) > seconds / 40, shown
assert steps == sorted(steps) and shown.endswith(b"\r\033[K"), shown
