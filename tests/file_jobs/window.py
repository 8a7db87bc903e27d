#!/usr/bin/python3
"""Somebody drops a film on the window and dictates while its text is made. The text can be read and copied, and is
still there after a new start.

    desktop.py --sound -- window.py FOLDER-OF-THE-PROGRAM SECONDS DICTATIONS
"""
import sys

import recordings
from main_window import drop
from program import *

seconds, dictations = map(int, sys.argv[2:])
NAME = "An interview.mp4"
LARGEST = 10_000  # kB that the program may grow by for an hour's file


def memory():
    status = pathlib.Path(f"/proc/{program.process.pid}/status").read_text()
    return int(status.split("VmRSS:")[1].split()[0])


def names():
    try:
        return [node.get_name() for node in nodes("Parlomo")]
    except GLib.Error:  # it changed meanwhile
        return []


sound, said = recordings.speech(FOLDER, min(seconds, 600))
film = FOLDER / NAME
subprocess.run(("ffmpeg", "-nostdin", "-v", "error", "-f", "lavfi", "-i", "testsrc=size=320x240:rate=2", "-stream_loop",
                "-1", "-i", sound, "-t", str(seconds), film), check=True)
(FOLDER / "notes.mp3").write_text("Not a sound.")

program = Program(sys.argv[1])
drop(film, FOLDER / "notes.mp3")
wait_until("what is wrong with the other file", lambda: "Not transcribed" in " ".join(shown("Parlomo")))

field = entry()
largest = before = memory()
for number in range(dictations):
    sentence = SENTENCES[number]
    dictate(speech(sentence))
    wait_until(f"“{sentence}”", lambda: sentence_in(field.text()).endswith(sentence) or sentence in field.words())
    largest = max(largest, memory())
field.end()
running = rows("SELECT position FROM file_job", database="history.db")
print(f"{dictations} dictations landed; the file is at", running and f"{running[0][0] / 16000:.0f} s", flush=True)
while rows("SELECT 1 FROM file_job", database="history.db"):
    largest = max(largest, memory())
    time.sleep(0.5)
print(f"{seconds} s of film took {largest - before} kB of memory", flush=True)


def read():
    wait_until("the text of the film", lambda: press("Parlomo", NAME))
    wait_until("it to be open", lambda: "Copy" in names() and "Transcribe again" in names())
    copied = Copy("something else")
    wait_until("the copy", lambda: press("Parlomo", "Copy") and clipboard() != copied.content.decode())
    return clipboard()


text, = rows("SELECT transcription_text FROM transcription_history", database="history.db")[0]
assert read() == text and "\n\n" in text, text
screenshot(FOLDER / "text.png")
program.end()
program = Program(sys.argv[1])
assert read() == text
program.end()

# A file that would fill the disk is refused, and dictations have what they need.
if can_mount():
    program = Program(sys.argv[1], disk="300m")
    drop(film)
    wait_until("the reason", lambda: "Not enough disk space" in " ".join(shown("Parlomo")))
    field = entry()
    dictate()
    wait_until("the text", lambda: field.words() == SENTENCE)
    program.end()
