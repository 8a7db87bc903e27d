#!/usr/bin/python3
"""However often the program dies while it fetches its speech model, it goes on by itself where it was. Then one byte of a
fetched file changes, and only that file comes again.

    desktop.py --sound -- interrupted_model.py FOLDER-OF-THE-PROGRAM HOW-OFTEN
"""
import random
import sys

import file_server
from console import Core
from program import *
from speech_model import Publisher

HOW_OFTEN = int(sys.argv[2])
RATE = 10_000_000  # bytes a second
MEGABYTE = 1 << 20
place = copy_of(sys.argv[1])
shutil.copy(pathlib.Path(sys.argv[1]) / "core-console", place)
publisher = Publisher(place, FOLDER)
sent = 0


class Counting(file_server.FileServer):
    def __init__(self, folder):
        super().__init__(folder)
        send_piece = self.RequestHandlerClass.send_piece

        def count(handler, piece, end, fault):
            global sent
            sent += len(piece)
            send_piece(handler, piece, end, fault)
        self.RequestHandlerClass = type("Counting", (self.RequestHandlerClass,), {"send_piece": count})


def preparation():
    return core.state()["preparation"]


def is_ready():
    return preparation()["phase"] == "ready"


with Counting(FOLDER) as server:
    publisher.bring(f"{server.address}/rate={RATE}/publisher")
    core = Core(place)
    wait_until("the offer", lambda: preparation()["phase"] == "unprepared")
    assert core.call("start_preparation_v7")[0]
    size = int(preparation()["totalBytes"])
    deaths = 0
    while deaths < HOW_OFTEN:
        wait_until("the download", lambda: preparation()["phase"] == "downloading")
        time.sleep(random.uniform(0, 1.6 * size / RATE / HOW_OFTEN))
        assert not is_ready(), f"it was there after {deaths} deaths"
        core.kill()
        deaths += 1
        core = Core(place)
    wait_until("the model", is_ready)
    again = (sent - size) / MEGABYTE
    print(f"{deaths} deaths; {again:.1f} of {size / MEGABYTE:.0f} MiB came twice", flush=True)
    assert again < deaths

    core.dictate()
    file, = DATA.glob("speech-packs/versions/*/files/models/tokens.txt")
    content = file.read_bytes()
    file.write_bytes(bytes([content[0] ^ 1]) + content[1:])
    server.requests.clear()
    _, token = core.call("begin_dictation", style="HandsFree")  # which looks at the model again
    wait_until("the file", lambda: len(server.requests) == 2)
    wait_until("the model", is_ready)
    core.call("cancel_capture", token=token)
    assert [request.split("speech-pack/")[-1] for request in server.requests] == ["index.json", "files/models/tokens.txt"]
    core.dictate()
    core.end()
