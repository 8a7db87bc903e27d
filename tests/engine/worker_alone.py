#!/usr/bin/python3
"""worker_alone.py FOLDER-OF-THE-PROGRAM: speaks to a recognition worker as any other program could, and checks
that workers never outlive what they work for."""
import difflib
import json
import os
import pathlib
import signal
import struct
import subprocess
import sys
import tempfile
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
import speech_model
from words import SENTENCES, words_of

program = sys.argv[1] + "/transcribe-files"
model = str(speech_model.shipped(sys.argv[1]))
folder = tempfile.TemporaryDirectory()


def speak(words, path, voice="rms"):
    """Float samples at 16 kHz, as flite speaks them."""
    wav = path + ".wav"
    subprocess.run(["flite", "-voice", voice, "-t", words, "-o", wav], check=True)
    with open(wav, "rb") as file:
        pcm = file.read()[44:]
    numbers = struct.unpack(f"<{len(pcm) // 2}h", pcm)
    samples = struct.pack(f"<{len(numbers)}f", *(n / 32768 for n in numbers))
    with open(path, "wb") as file:
        file.write(samples)
    return samples


def frame(message, audio=b""):
    text = json.dumps(message).encode()
    return struct.pack("<I", len(text)) + text + struct.pack("<I", len(audio)) + audio


def start():
    return subprocess.Popen([program, "--transcribe-worker"], stdin=subprocess.PIPE,
                            stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, start_new_session=True)


def ask(worker, message, audio=b""):
    worker.stdin.write(frame(message, audio))
    worker.stdin.flush()
    text = worker.stdout.read(struct.unpack("<I", worker.stdout.read(4))[0])
    assert worker.stdout.read(4) == b"\0\0\0\0", "responses carry no audio"
    return json.loads(text)


sentence = "let me know if you have any questions about the contract"
audio = speak(sentence, folder.name + "/speech")
options = {"options": {"task": "Transcribe"}}

worker = start()
hello = ask(worker, {"Hello": {"list_devices": True}})
assert hello["Hello"]["devices"][0]["key"] == '["cpu","name","CPU"]', hello
assert ask(worker, {"Run": options}, audio) == {"Error": "no model loaded"}
loaded = ask(worker, {"Load": {"path": model, "backend": "Auto", "device": "Auto"}})
assert loaded["Loaded"]["bound_device"]["kind"] == "cpu", loaded
transcript = ask(worker, {"Run": options}, audio)["Transcript"]
assert words_of(transcript["text"]) == sentence, transcript
assert ask(worker, {"Run": options})["Transcript"]["text"] == "", "no audio is no error"
pause = bytes(4 * 16000 * 5)
again = ask(worker, {"Run": options}, audio + pause + audio)["Transcript"]
assert words_of(again["text"]) == f"{sentence} {sentence}", again
# Names that nobody could guess are written as the user has taught them.
names = ["Grzegorz", "Kowalczyk", "Quillvox"]
call = speak("Please call Grzegorz Kowalczyk about the Quillvox release", folder.name + "/call", "slt")
taught = ask(worker, {"Run": {"options": {"vocabulary": names}}}, call)["Transcript"]["text"]
assert all(name in taught for name in names), taught
assert ask(worker, "Feed") == {"Error": "no active stream"}

# Live, some seconds at a time, it hears the same words as in one go.
begin = {"StreamBegin": {"run": {}, "stream": {"commit_policy": "Auto", "stable_prefix_agreement_n": 0, "family": None}}}
speech = b"".join(speak(SENTENCES[i], f"{folder.name}/{i}", "slt") + pause[:4 * 16000] for i in range(len(SENTENCES)))
whole = words_of(ask(worker, {"Run": {"options": {}}}, speech)["Transcript"]["text"]).split()
assert ask(worker, begin) == "Ok"
assert ask(worker, {"Run": options}, audio) == {"Error": "a stream is active; finalize or reset it first"}
committed = ""
for start_of_piece in range(0, len(speech), len(pause)):
    fed = ask(worker, "Feed", speech[start_of_piece:start_of_piece + len(pause)])["Fed"]
    if fed["text"]:
        assert fed["text"]["committed"].startswith(committed), (fed, committed)
        committed = fed["text"]["committed"]
assert committed, "nothing stood until the end"
end = ask(worker, {"Finalize": {"want_language": True}})["Finalized"]
assert end["language"] == "en" and end["update"]["is_final"] and end["update"]["buffered_ms"] == 0, end
live = words_of(end["text"]["full"]).split()
same = sum(block.size for block in difflib.SequenceMatcher(None, whole, live, False).get_matching_blocks())
assert max(len(whole), len(live)) - same <= len(whole) // 50, (whole, live)
assert ask(worker, "Feed", audio) == {"Error": "no active stream"}
assert ask(worker, begin) == "Ok" and ask(worker, "StreamReset") == "Ok"

# The end of the input ends a worker at once, also one that computes.
worker.stdin.write(frame({"Run": options}, audio * 40))
worker.stdin.flush()
time.sleep(0.5)
began = time.monotonic()
worker.stdin.close()
assert worker.wait(timeout=10) == 0 and worker.stdout.read() == b""
assert time.monotonic() - began < 5, "the worker went on without its input"

# Half a sample is no audio.
worker = start()
worker.stdin.write(frame("Feed", b"123456"))
worker.stdin.flush()
assert worker.wait(timeout=60) == 1

# When the program is killed, its worker doesn't stay.
with open(folder.name + "/long", "wb") as file:
    file.write(audio * 100)
client = subprocess.Popen([program, model, folder.name + "/speech", folder.name + "/long"],
                          stdout=subprocess.PIPE, text=True)
assert words_of(client.stdout.readline().split("\t")[1]) == sentence
time.sleep(0.5)
children = [int(entry) for entry in os.listdir("/proc") if entry.isdigit()
            and os.path.exists(f"/proc/{entry}/stat")
            and open(f"/proc/{entry}/stat").read().rsplit(")", 1)[1].split()[1] == str(client.pid)]
assert len(children) == 1, children
os.kill(client.pid, signal.SIGKILL)
client.wait()
deadline = time.monotonic() + 5


def alive(pid):
    try:
        return open(f"/proc/{pid}/stat").read().rsplit(")", 1)[1].split()[0] != "Z"
    except OSError:
        return False


while alive(children[0]):
    assert time.monotonic() < deadline, "the worker outlived the program"
    time.sleep(0.02)
print("1 passed, 0 failed")
