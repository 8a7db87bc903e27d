#!/usr/bin/python3
"""People fetch a second speech model, choose it, dictate with it, and lose its files.

    desktop.py --sound -- chosen_model.py FOLDER-OF-THE-PROGRAM

QUILLVOX_SCREENSHOTS=FOLDER also leaves pictures.
"""
import json
import os
import pathlib
import shutil
import subprocess
import sys

from console import Core
from file_server import FileServer
from main_window import choose, look_at, sees
from program import *

built = pathlib.Path(sys.argv[1])
place = copy_of(built)
shutil.copy(built / "core-console", place)
MODEL = "us/office/office.gguf"
models = DATA / "models"


def look(name):
    if folder := os.environ.get("QUILLVOX_SCREENSHOTS"):
        time.sleep(0.7)
        screenshot(f"{folder}/{name}.png")


def listed():
    return {model["id"]: model for model in core.call("get_available_models")[1]}


def hears(text="good morning"):
    entry = core.dictate(text)
    found, = (one for one in core.search("") if one["id"] == entry)
    assert text in words_of(found["text"] if "text" in found else json.dumps(found)), found


# The model of the program once more, as a hub has it.
served = FOLDER / "served/hub/us/office/resolve/main"
shutil.copytree(place / "speech-pack/files/models", served)
(served / "whisper-base.gguf").rename(served / "office.gguf")
size = (served / "office.gguf").stat().st_size
row = {"id": "office", "name": "Office", "description": "", "repository": "us/office", "revision": "main",
       "languages": ["en", "ru"], "quant": "Q8_0", "role": "asr",
       "capabilities": {"streaming": False, "translate": False, "languageDetection": True},
       "files": {"Q8_0": {"filename": "office.gguf", "size": size, "sha256": ""}}}
(place / "models.json").write_text(json.dumps({"schema": 2, "models": [row]}))

with FileServer(FOLDER / "served") as server:
    deployment = json.loads((place / "deployment.json").read_text())
    deployment["models"] = {"catalog": "models.json", "hub": f"{server.address}/rate=40000000/hub"}
    (place / "deployment.json").write_text(json.dumps(deployment))

    # The machine loses power in the middle.
    DATA.mkdir(parents=True, exist_ok=True)
    (DATA / "settings_store.json").write_text(json.dumps({"settings": SETTINGS}))
    core = Core(place)
    assert not listed()[MODEL]["is_downloaded"]
    core.begin("download_model", "anyone", modelId=MODEL)
    blobs = DATA / "huggingface/hub/models--us--office/blobs"
    wait_until("a third", lambda: sum(file.stat().st_size for file in blobs.glob("*")) > 30_000_000)
    core.kill()
    core = Core(place)
    assert not listed()[MODEL]["is_downloaded"]
    there = sum(file.stat().st_size for file in blobs.glob("*"))
    server.requests.clear()
    assert core.repair("download_model", modelId=MODEL) == (True, None)
    ranges = [request for request in server.requests if "bytes=" in request and "bytes=0-" not in request]
    assert len(ranges) == 1, server.requests
    assert int(ranges[0].split("=")[-1].strip("-")) > 1_000_000, ranges

    assert core.call("set_active_model", modelId=MODEL) == (True, None)
    assert core.repair("get_transcription_model_status") == (True, MODEL)
    hears()
    assert core.repair("get_model_load_status") == (True, {"is_loaded": True, "current_model": MODEL})
    assert core.repair("unload_model_manually") == (True, None)
    assert core.repair("get_model_load_status") == (True, {"is_loaded": False, "current_model": None})
    tool = subprocess.run((place / "quillvox-tool", "--list-models", "--json"), capture_output=True, text=True)
    assert json.loads(tool.stdout) == core.call("get_available_models")[1], tool
    assert core.repair("delete_model", modelId=MODEL) == (True, None)
    assert core.repair("get_current_model") == (True, "")
    assert not listed()[MODEL]["is_downloaded"] and not list(blobs.glob("*"))
    assert core.repair("delete_model", modelId="whisper-base")[0] is False
    core.end()

# Somebody puts one into the folder by hand.
shutil.copytree(served, models, dirs_exist_ok=True)
(models / "my_office.gguf").write_bytes((models / "office.gguf").read_bytes().replace(b"Whisper base", b"Office voice"))
(models / "office.gguf").unlink()
program = Program(place)
window = entry()
look_at()
choose("Settings", "Speech model")
look("models")
choose("Office voice")
stored = lambda: json.loads((DATA / "settings_store.json").read_text())["settings"]["selected_model"]
wait_until("the choice", lambda: stored() == "my_office")
look("chosen")
window.to_front()
dictate()
wait_until("the text", lambda: window.words() == SENTENCE)
shutil.rmtree(models)
dictate()
wait_until("the text", lambda: window.words() == f"{SENTENCE} {SENTENCE}")
wait_until("the pack's model", lambda: stored() == "")
look_at()
sees("Failed to Load Model")
look("lost")
assert program.end() == 0
