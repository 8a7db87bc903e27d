"""A language model of the user's own, and a speech model that always hears the same. What runs the language model does
as it is told by files beside MODEL: see tests/editor/scripted_server.cpp."""
import pathlib
import struct
import subprocess
import sys

sys.path.append(str(pathlib.Path(__file__).parents[1] / "engine"))
import tiny_models
from program import FOLDER

MODEL = FOLDER / "model"
STRING, UINT32 = 8, 4


def _text(value):
    return struct.pack("<Q", len(value)) + value.encode()


def bring(place, runtime, heard):
    """Into the program in this place, as its user does."""
    file = MODEL.with_suffix(".gguf")
    file.write_bytes(b"GGUF" + struct.pack("<IQQ", 3, 0, 4)
                     + _text("tokenizer.chat_template") + struct.pack("<I", STRING) + _text("{{ messages }}")
                     + _text("script.path") + struct.pack("<I", STRING) + _text(str(MODEL))
                     + _text("general.architecture") + struct.pack("<I", STRING) + _text("tiny")
                     + _text("tiny.context_length") + struct.pack("<II", UINT32, 4096))
    tiny_models.write("whisper", FOLDER / "speech-model", heard, ["en"])
    return subprocess.run((place / "quillvox-pack", FOLDER / "speech-model", "--editor-model", file,
                           "--editor-runtime", runtime), capture_output=True, text=True)
