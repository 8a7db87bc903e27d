#!/usr/bin/python3
"""learn_layer.py LIBRARY FETCHED

Learns the language library's last layer anew, and keeps it in last_layer.npz: a few minutes for whoever wants other
languages. One voice speaks each of them, in Debian's packages asterisk-core-sounds-{en,ru,es,fr,it}-g722. What the
layer will be given comes out of the library itself, from an image whose last layer changes nothing.
"""
import ctypes
import subprocess
import sys
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import numpy as np

from make_image import LAYER, make_image

SOUNDS = Path("/usr/share/asterisk/sounds")
VOICES = {"en": "en_US_f_Allison", "ru": "ru_RU_f_IvrvoiceRU", "es": "es_MX_f_Allison", "fr": "fr_CA_f_June",
          "it": "it_IT_m_Carlo"}
NO_SPEECH = {"beep", "beeperr", "ascending-2tone", "descending-2tone", "tt-monkeys"}
PIECES = 6  # of each recording
WIDTH = 512


class Library:
    """Loaded with an image that answers what the last layer hears."""

    def __init__(self, path, fetched):
        self.functions = ctypes.CDLL(path)
        self.functions.zembrin_load.restype = ctypes.c_void_p
        image = bytes(make_image(fetched, {str(i): row for i, row in enumerate(np.eye(WIDTH, WIDTH + 1))}))
        self.model = ctypes.c_void_p(self.functions.zembrin_load(image, ctypes.c_size_t(len(image))))

    def hear(self, samples, rate):
        shares = np.empty(WIDTH, np.float32)
        failed = self.functions.zembrin_predict(self.model, samples.ctypes.data_as(ctypes.c_void_p),
                                                ctypes.c_size_t(len(samples)), rate, 0,
                                                shares.ctypes.data_as(ctypes.c_void_p))
        assert not failed
        heard = np.log(shares.astype(np.float64))
        return heard - heard.mean()


def pieces(file):
    """Of any length above a second, half of them as a telephone has them."""
    random = np.random.default_rng(len(file.name))
    for rate in [8000, 16000]:
        sound = subprocess.run(["ffmpeg", "-v", "error", "-i", file, "-ar", str(rate), "-f", "f32le", "-"],
                               stdout=subprocess.PIPE, check=True).stdout
        samples = np.frombuffer(sound, np.float32)
        if len(samples) < rate:
            return
        for _ in range(PIECES // 2):
            length = random.integers(rate, min(len(samples), 8 * rate), endpoint=True)
            start = random.integers(0, len(samples) - length, endpoint=True)
            yield samples[start:start + length], rate


def learn(heard, spoken, steps=1000, decay=0.01):
    """Logistic regression, with Adam. A strong decay: voices shall matter less than what they have in common."""
    heard = np.hstack([heard, np.ones((len(heard), 1))])
    layer, mean, square = np.zeros((3, len(VOICES), WIDTH + 1))
    wanted = np.eye(len(VOICES))[spoken]
    for step in range(1, steps + 1):
        scores = heard @ layer.T
        shares = np.exp(scores - scores.max(1, keepdims=True))
        shares /= shares.sum(1, keepdims=True)
        slope = (shares - wanted).T @ heard / len(heard) + decay * layer
        mean += 0.1 * (slope - mean)
        square += 0.001 * (slope ** 2 - square)
        layer -= 0.003 * mean / (1 - 0.9 ** step) / (np.sqrt(square / (1 - 0.999 ** step)) + 1e-8)
    return layer.astype(np.float32)


def main(library, fetched):
    library = Library(library, Path(fetched))
    files = [(language, file) for language, voice in enumerate(VOICES.values())
             for file in sorted((SOUNDS / voice).rglob("*.g722"))
             if file.stem not in NO_SPEECH and file.parent.name != "silence"]
    print(f"Hearing {len(files)} recordings, which takes a few minutes", flush=True)

    def hear(known):
        language, file = known
        return [(library.hear(*piece), language) for piece in pieces(file)]
    with ThreadPoolExecutor() as pool:
        heard, spoken = zip(*sum(pool.map(hear, files), []))
    np.savez(LAYER, **dict(zip(VOICES, learn(np.array(heard), np.array(spoken)))))


if __name__ == "__main__":
    main(*sys.argv[1:])
