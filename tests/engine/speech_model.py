"""Debian's US English model, as the file that the program loads."""
import struct

FOLDER = "/usr/share/pocketsphinx/model/en-us/"


def _text(value):
    data = value.encode()
    return struct.pack("<Q", len(data)) + data


def write(path):
    entries = {
        "general.architecture": "pocketsphinx",
        "stt.variant": "en-us",
        "sphinx.hmm": FOLDER + "en-us",
        "sphinx.dict": FOLDER + "cmudict-en-us.dict",
        "sphinx.lm": FOLDER + "en-us.lm.bin",
    }
    with open(path, "wb") as file:
        file.write(b"GGUF" + struct.pack("<IQQ", 3, 0, len(entries)))
        for key, value in entries.items():
            file.write(_text(key) + struct.pack("<I", 8) + _text(value))
