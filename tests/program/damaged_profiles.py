#!/usr/bin/python3
"""Whatever becomes of the profile's database, the next start dictates, and the history has each text whose file is whole.

    desktop.py --sound -- damaged_profiles.py FOLDER-OF-THE-PROGRAM HOW-MANY
"""
import random
import sys

from console import Core
from program import *

PROGRAM = pathlib.Path(sys.argv[1])
PROFILE = DATA / "product-profile.sqlite3"
COPY = DATA / "product-profile.copy"
chance = random.Random(57)


def change_bytes(content):
    for _ in range(chance.choice((1, 10, 100, 1000))):
        content[chance.randrange(len(content))] = chance.randrange(256)


def empty_pages(content):
    for _ in range(chance.choice((1, 2, 5))):
        page = chance.randrange(len(content) // 4096) * 4096
        content[page:page + 4096] = bytes(4096)


def cut(content):
    del content[chance.choice((0, 10, len(content) // 2, chance.randrange(len(content)), len(content) - 1)):]


def overwrite(content):
    content[:] = chance.randbytes(len(content))


def texts(core):
    return sorted(entry["preview"] for entry in core.search("", 100))


def recordings(core):
    return core.call("history_audio_status", ids=[])[1]["count"]


DATA.mkdir(parents=True)
(DATA / "settings_store.json").write_text(json.dumps({"settings": SETTINGS}))
core = Core(PROGRAM)
core.dictate()
wait_until("the copy", COPY.exists)
core.end()
subprocess.run((PROGRAM / "fill-history", "11", "1", "11"), check=True)
COPY.unlink()
core = Core(PROGRAM)
wait_until("a newer copy", COPY.exists)
# What the copy doesn't know: a new text, a corrected one, and that one was deleted.
core.dictate()
first, second = core.search("meeting")[:2]
assert core.call("edit_history_text", id=first["id"], revision=first["revision"], text="Corrected")[0]
assert core.call("delete_history_entry", id=second["id"])[0]
wait_until("the recordings", lambda: recordings(core) == 2)
expected = texts(core)
assert len(expected) == 12
core.begin_dictation()
say(speech("good evening"))
core.kill()  # while somebody speaks
whole = FOLDER / "whole"
shutil.copytree(DATA, whole)

for number in range(int(sys.argv[2])):
    shutil.rmtree(DATA)
    shutil.copytree(whole, DATA)
    damage = chance.choice((change_bytes, change_bytes, empty_pages, cut, overwrite))
    with_copy = chance.random() < 0.8
    if not with_copy:
        COPY.unlink()
    if number % 2:  # a run that ends by itself leaves a note how the file is
        Core(PROGRAM).end()
    content = bytearray(PROFILE.read_bytes())
    damage(content)
    PROFILE.write_bytes(content)
    with open(FOLDER / f"quillvox-{number}.log", "w") as log:  # which is shown after a failure
        core = Core(PROGRAM, log)
    now = texts(core)
    print(number, damage.__name__, "after an end," if number % 2 else "after a kill,", "with" if with_copy else "without", "a copy:", len(now), "texts,", recordings(core), "recordings",
          flush=True)
    assert now == expected, (now, expected)
    if with_copy:
        assert len(core.call("list_recoveries")[1]["entries"]) == 1
    core.dictate()
    core.end()
    (FOLDER / f"quillvox-{number}.log").unlink()
