"""learn_layer.py FETCHED

Learns the language library's last layer anew and keeps it in last_layer.npz, for whoever wants other languages. That
takes some minutes, `pip install onnxruntime`, and a voice for each of them, as in Debian's packages
asterisk-core-sounds-{en,ru,es,fr,it}-g722.
"""
import subprocess
import sys
from concurrent.futures import ThreadPoolExecutor
from itertools import chain
from pathlib import Path

import numpy as np
import onnx
import onnxruntime

from make_image import BLOCKS, LAYER

SOUNDS = Path("/usr/share/asterisk/sounds")
VOICES = {"en": "en_US_f_Allison", "ru": "ru_RU_f_IvrvoiceRU", "es": "es_MX_f_Allison", "fr": "fr_CA_f_June",
          "it": "it_IT_m_Carlo"}
SECOND = 8000  # bytes of their files
NO_SPEECH = {"beep", "beeperr", "ascending-2tone", "descending-2tone", "tt-monkeys"}
RATE = 16000
LONGEST = 6  # seconds
STRETCHES = 4  # of each recording
SHORTEST = 25  # positions, half a second


class Encoder:
    """As much of the speech model as the library has."""

    def __init__(self, model):
        network = onnx.load(model / "encoder.onnx")
        norms = [node for node in network.graph.node if node.op_type == "LayerNormalization"]
        output = norms[2 * BLOCKS].input[0]  # each block has two; this one begins the next
        del network.graph.output[:]
        network.graph.output.append(onnx.helper.make_tensor_value_info(output, onnx.TensorProto.FLOAT, None))
        options = onnxruntime.SessionOptions()
        options.intra_op_num_threads = 1  # each recording has a thread of its own
        self.encoder = onnxruntime.InferenceSession(network.SerializeToString(), options)
        self.features = onnxruntime.InferenceSession(model / "features.onnx", options)

    def hear(self, file):
        """The positions of a recording as it is, and as a telephone would have it."""
        heard = []
        for rate in [RATE, RATE // 2]:
            sound = subprocess.run(
                ["ffmpeg", "-nostdin", "-v", "error", "-i", file, "-t", str(LONGEST), "-af", f"aresample={rate}",
                 "-ar", str(RATE), "-f", "f32le", "-"], stdout=subprocess.PIPE, check=True).stdout
            samples = np.frombuffer(sound, np.float32)
            mel, = self.features.run(None, {"samples": np.pad(samples, (0, -len(samples) % 320))[None]})
            heard.append(normal(self.encoder.run(None, {"mel": mel})[0][0]))
        return heard


def normal(x):
    return (x - x.mean(-1, keepdims=True)) / np.sqrt(x.var(-1, keepdims=True) + 1e-5)


def recordings(voice):
    return [file for file in sorted((SOUNDS / voice).rglob("*.g722"))
            if file.stem not in NO_SPEECH and file.parent.name != "silence" and file.stat().st_size > SECOND]


def examples(encoder):
    """What the last layer hears of stretches of each recording, and the number of the language."""
    random = np.random.default_rng(1)
    with ThreadPoolExecutor() as pool:
        for language, voice in enumerate(VOICES.values()):
            print(f"Listening to {voice}", flush=True)
            for positions in chain.from_iterable(pool.map(encoder.hear, recordings(voice))):
                for _ in range(STRETCHES):
                    length = random.integers(SHORTEST, len(positions), endpoint=True)
                    start = random.integers(0, len(positions) - length, endpoint=True)
                    yield normal(positions[start:start + length].mean(0)), language


def learn(heard, spoken, steps=1000, decay=0.01):
    """Logistic regression, with Adam. The decay is strong, so that what is special to a voice matters less."""
    heard = np.hstack([heard, np.ones((len(heard), 1))])
    layer, mean, square = np.zeros((3, len(VOICES), heard.shape[1]))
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


if __name__ == "__main__":
    heard, spoken = zip(*examples(Encoder(Path(sys.argv[1], "whisper-base"))))
    np.savez(LAYER, **dict(zip(VOICES, learn(np.array(heard), np.array(spoken)))))
