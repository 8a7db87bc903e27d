#!/usr/bin/python3
"""Sound and video files of all kinds become texts, and what can't become one has its sentence.

    desktop.py --sound -- files.py FOLDER-OF-THE-PROGRAM SECONDS

SECONDS is the length of the recording that each kind of file gets.
"""
import difflib
import random
import sys

import recordings
from console import Core
from program import *

WAYS = {"wav": "", "aiff": "", "flac": "", "mp3": "", "m4a": "", "ogg": "", "opus": "", "mp4": "film", "mkv": "film",
        "webm": "film"}
FILM = ("-f", "lavfi", "-i", "testsrc=size=320x240:rate=5")
core = None


def start_core():
    global core
    core = Core(sys.argv[1])


def ffmpeg(*arguments):
    subprocess.run(("ffmpeg", "-nostdin", "-v", "error", *map(str, arguments)), check=True)


def entries():
    done, page = core.call("get_history_entries", cursor=None, limit=100)
    assert done, page
    return {entry["id"]: entry for entry in page["entries"]}


def transcribe(path):
    return core.call("transcribe_file", path=str(path))


def is_over(entry):
    return not rows("SELECT 1 FROM file_job WHERE entry_id = ?", entry, database="history.db")


def text_of(path):
    done, entry = transcribe(path)
    assert done, (path, entry)
    assert entry["source_name"] == path.name and entry["transcription_text"] == "", entry
    wait_until(f"the text of {path.name}", lambda: is_over(entry["id"]), 600)
    return entries()[entry["id"]]["transcription_text"]


def different_words(one, other):
    matcher = difflib.SequenceMatcher(None, one.split(), other.split(), autojunk=False)
    return sum(max(b - a, d - c) for kind, a, b, c, d in matcher.get_opcodes() if kind != "equal")


def sounds():
    return sorted(path.name for path in (DATA / "recordings").iterdir())


start_core()
sound, said = recordings.speech(FOLDER, int(sys.argv[2]))

# Nothing is kept against the user's will.
core.call("set_history_policy", enabled=False, retention=None)
assert transcribe(sound) == (False, "Enable history before importing a recording")
assert core.call("set_history_policy", enabled=True, retention=None)[0]

# Every kind of file.
first = None
for kind, film in WAYS.items():
    path = FOLDER / f"a talk: part 1.{kind}"
    ffmpeg(*(FILM if film else ()), "-i", sound, *(("-shortest",) if film else ()), f"file:{path}")
    words = words_of(text_of(path))
    first = first or words
    wrong, other = different_words(said, words), different_words(first, words)
    print(f"{kind}: {wrong} of {len(said.split())} words wrong, {other} others than as WAV", flush=True)
    assert other <= len(first.split()) / 50 + 1, (kind, first, words)
assert different_words(said, first) < len(said.split()) / 10, (said, first)

# What is wrong with a file. Whatever can be heard of it becomes a text.
before = len(entries()), sounds()
ffmpeg(*FILM, "-t", 2, FOLDER / "silent.mp4")
(FOLDER / "empty.mp3").touch()
(FOLDER / "notes.txt").write_text("Not a sound.\n" * 100)
(FOLDER / "list.mp3").write_text(f"ffconcat version 1.0\nfile '{sound}'\n")
unsupported = "Not a supported audio or video file: "
for name, sentence in {"gone.mp3": f"Failed to open {FOLDER}/gone.mp3: No such file or directory",
                       "silent.mp4": "The file has no audio track",
                       "empty.mp3": unsupported, "notes.txt": unsupported, "list.mp3": unsupported}.items():
    done, answer = transcribe(FOLDER / name)
    assert not done and answer.startswith(sentence), (name, answer)
assert (len(entries()), sounds()) == before

whole = (FOLDER / "a talk: part 1.mp3").read_bytes()
cut = FOLDER / "cut.mp3"
cut.write_bytes(whole[:len(whole) // 2])
words = words_of(text_of(cut))
assert different_words(" ".join(first.split()[:len(words.split())]), words) <= 3, words
damaged, chance = FOLDER / "damaged.mp3", random.Random(1)
broken = bytearray(whole)
for _ in range(3):
    place = chance.randrange(len(broken) // 10, len(broken) - 100)
    broken[place:place + 50] = chance.randbytes(50)
damaged.write_bytes(broken)
words = words_of(text_of(damaged))
assert different_words(first, words) <= 9, words

# Killed while it is being read, nothing is left of it.
before = len(entries()), sounds()
ffmpeg("-f", "lavfi", "-i", "anullsrc=r=48000", "-t", 4 * 3600, FOLDER / "silence.flac")
core.begin("transcribe_file", path=str(FOLDER / "silence.flac"))
wait_until("a part of the copy", lambda: sounds() != before[1])
core.kill()
start_core()
assert (len(entries()), sounds()) == before

# Killed in the middle, it goes on by itself.
long, said = recordings.speech(FOLDER, 150, 1)
whole = text_of(long)
done, entry = transcribe(long)
wait_until("half of it", lambda: rows("SELECT 1 FROM file_job WHERE position > 30 * 16000", database="history.db"))
core.kill()
position, stood = rows("SELECT position, text FROM file_job", database="history.db")[0]
assert whole.startswith(stood), stood
start_core()
wait_until("the rest", lambda: is_over(entry["id"]), 600)
assert entries()[entry["id"]]["transcription_text"] == whole
assert "\n\n" in whole and "\n\n\n" not in whole, whole
print(f"killed after {position / 16000:.0f} of 150 s, and the text is the same", flush=True)

# Cancelled, it gives the processor back at once, and keeps the text that it had.
def begin_again():
    core.call("retry_history_entry_transcription", id=entry["id"])
    return not is_over(entry["id"])


def processor_time():
    """In seconds, of the program and its recogniser."""
    children = subprocess.run(("pgrep", "-P", str(core.process.pid)), capture_output=True, text=True).stdout.split()
    stats = [pathlib.Path(f"/proc/{pid}/stat").read_text().split() for pid in (core.process.pid, *children)]
    return sum(int(stat[13]) + int(stat[14]) for stat in stats) / os.sysconf("SC_CLK_TCK")


wait_until("a new beginning", begin_again)
wait_until("the first chunk", lambda: rows("SELECT 1 FROM file_job WHERE position > 0", database="history.db"))
core.call("cancel_history_entry_transcription", id=entry["id"])
time.sleep(0.5 * SLOWNESS)
used = processor_time()
time.sleep(1)
assert processor_time() - used < 0.1, "it works on"
assert is_over(entry["id"]) and entries()[entry["id"]]["transcription_text"] == whole

# Deleted, nothing is left of it.
for id in entries():
    assert core.call("delete_history_entry", id=id) == (True, None)
assert entries() == {} and sounds() == []
assert core.call("delete_history_entry", id=0) == (False, "invalid_history_id")
database = (DATA / "history.db").read_bytes()
assert not any(line.encode() in database for line in whole.split(". ")), "its words are still in the file"
core.end()
