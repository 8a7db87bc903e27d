#!/usr/bin/python3
"""make_image.py FETCHED IMAGE

Writes the image of the language library: the first blocks of the speech model's encoder, as fetch.py brought it, and
the last layer that learn_layer.py has learnt.
"""
import struct
import sys
from pathlib import Path

import numpy as np
import onnx
from onnx import numpy_helper

LAYER = Path(__file__).with_name("last_layer.npz")
BLOCKS = 4  # of 6: as good, and a third quicker
HEAD = 64   # columns of each head, in every Whisper model
GROUP = 32  # numbers that share a scale


def constants(path):
    """A network's tensors, in the order in which it uses them."""
    tensors = map(numpy_helper.to_array, onnx.load(path).graph.initializer)
    return [tensor.astype(np.float32) for tensor in tensors if tensor.ndim and tensor.dtype != np.int64]


class Image(bytearray):
    def numbers(self, *values):
        self += struct.pack(f"<{len(values)}I", *values)

    def tensor(self, values):
        values = values.reshape(len(values), -1).astype(np.float32)
        small = values.size >= 100_000  # four bits a number: a seventh of the size, and nothing is heard worse
        self.append(small)
        self.numbers(*values.shape)
        if not small:
            self += values.tobytes()
            return
        groups = values.reshape(-1, GROUP)
        farthest = np.take_along_axis(groups, np.abs(groups).argmax(1)[:, None], 1)
        scales = (farthest / -8).astype(np.float16)
        codes = np.round(groups / np.where(scales == 0, 1, scales).astype(np.float32)) + 8
        codes = codes.clip(0, 15).astype(np.uint8).reshape(-1, 2)
        self.numbers(GROUP)
        self += scales.tobytes() + (codes[:, 0] | codes[:, 1] << 4).tobytes()


def blocks(tensors):
    """The image has no bias of the keys, which is zero, and rows for outputs where the network has columns."""
    for _ in range(BLOCKS):
        tensor = [next(tensors).T for _ in range(16)]
        if tensor[5].any():
            raise ValueError("the encoder isn't laid out as whisper_to_onnx.py does it")
        for query in tensor[2:4]:
            query *= HEAD ** 0.5  # the library divides by it
        yield tensor[:5] + tensor[6:]


def make_image(fetched, languages):
    """`languages` gives each code its weights in the last layer and, behind them, its bias."""
    filters, = (tensor for tensor in constants(fetched / "whisper-base/features.onnx") if tensor.shape[1:] == (201,))
    tensors = iter(constants(fetched / "whisper-base/encoder.onnx"))
    stem = [next(tensors) for _ in range(4)]
    next(tensors)  # the positions, which the library computes
    encoder = list(blocks(tensors))
    width = len(stem[0])
    norm = [np.ones(width), np.zeros(width)]
    last = np.array(list(languages.values()))

    image = Image(b"ZMBR")
    image.numbers(1, len(filters), width, width // HEAD, BLOCKS, len(languages))
    image.numbers(*(len(block[-4]) for block in encoder))
    for code in languages:
        image += bytes([len(code)]) + code.encode()
    image += filters.tobytes()
    # Every position tells as much of the language as any other.
    attention = [np.zeros((1, width)), np.zeros(1)]
    for tensor in [*stem, *sum(encoder, []), *norm, *attention, *norm, last[:, :-1], last[:, -1]]:
        image.tensor(tensor)
    return image


if __name__ == "__main__":
    Path(sys.argv[2]).write_bytes(make_image(Path(sys.argv[1]), np.load(LAYER)))
