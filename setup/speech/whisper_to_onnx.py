"""Brings a Whisper model from the form in which CTranslate2 keeps it into networks for onnxruntime.

They have the inputs, outputs and names that sherpa-onnx expects. What makes them good:
- The encoder keeps its full precision: with 8-bit weights one word in 200 more is wrong.
- The decoder's weights use 7 of their 8 bits, so that no processor overflows its 16-bit sums.
- The decoder's keys and values lie as it reads them, and its own grow with each word instead of
  being copied whole.
"""
import base64
import json
import struct

import numpy as np
import onnx
from onnx import TensorProto, helper, numpy_helper

FLOAT, INT64 = TensorProto.FLOAT, TensorProto.INT64
# How the heads of an attention lie, for Network.heads().
QUERIES, KEYS, VALUES = [0, 2, 1, 3], [0, 2, 3, 1], [0, 2, 1, 3]


def read_weights(data):
    """CTranslate2's file: for each weight its name, shape, type, size and numbers."""
    place = 0

    def take(form):
        nonlocal place
        value, = struct.unpack_from("<" + form, data, place)
        place += struct.calcsize("<" + form)
        return value

    def text():
        nonlocal place
        length = take("H")
        place += length
        return data[place - length:place - 1].decode()

    version, kind, _ = take("I"), text(), take("I")
    if (version, kind) != (6, "WhisperSpec"):
        raise ValueError(f"this is no Whisper model but {kind} {version}")
    types = [np.float32, np.int8, np.int16, np.int32, np.float16]
    weights = {}
    for _ in range(take("I")):
        name = text()
        shape = [take("I") for _ in range(take("B"))]
        kind, size = types[take("B")], take("I")
        weights[name] = np.frombuffer(data, kind, size // np.dtype(kind).itemsize, place).reshape(shape)
        place += size
    return weights


class Network:
    """Builds a network, one operation after another. Each call answers the name of its result."""

    def __init__(self):
        self.nodes, self.constants = [], []

    def add(self, operation, *inputs, output=None, outputs=1, **attributes):
        names = [output or f"n{len(self.nodes)}.{i}" for i in range(outputs)]
        self.nodes.append(helper.make_node(operation, list(inputs), names, **attributes))
        return names[0] if outputs == 1 else names

    def constant(self, value, kind=np.int64):
        name = f"c{len(self.constants)}"
        value = np.array(value, kind)
        large = kind == np.float32 and value.size > 100_000  # halves the file; widened when loaded
        self.constants.append(numpy_helper.from_array(value.astype(np.float16) if large else value, name))
        return self.add("Cast", name, to=FLOAT) if large else name

    def floats(self, value):
        return self.constant(value, np.float32)

    def save(self, path, inputs, outputs, metadata=None):
        def values(entries):
            return [helper.make_tensor_value_info(*entry) for entry in entries]
        graph = helper.make_graph(self.nodes, path.stem, values(inputs), values(outputs), self.constants)
        model = helper.make_model(graph, opset_imports=[helper.make_opsetid("", 17)])
        model.ir_version = 8
        helper.set_model_props(model, {key: str(value) for key, value in (metadata or {}).items()})
        onnx.save(model, path)


class Transformer(Network):
    """What encoder and decoder have in common."""

    def __init__(self, weights, heads, exact):
        super().__init__()
        self.weights, self.count, self.exact = weights, heads, exact

    def weight(self, name):
        return self.floats(self.weights[name])

    def norm(self, x, name):
        return self.add("LayerNormalization", x, self.weight(name + "/gamma"), self.weight(name + "/beta"),
                        axis=-1, epsilon=1e-5)

    def gelu(self, x):
        erf = self.add("Erf", self.add("Mul", x, self.floats(0.5 ** 0.5)))
        return self.add("Mul", self.add("Mul", x, self.floats(0.5)), self.add("Add", erf, self.floats(1)))

    def eight_bits(self, rows):
        """The rows as columns of small numbers, and what each column is to be multiplied with."""
        scales = np.maximum(np.abs(rows).max(1), 1e-9) / 63
        return self.constant(np.round(rows / scales[:, None]).T, np.int8), self.floats(scales)

    def product(self, x, columns, scales):
        x, scale, zero = self.add("DynamicQuantizeLinear", x, outputs=3)
        sums = self.add("Cast", self.add("MatMulInteger", x, columns, zero), to=FLOAT)
        return self.add("Mul", sums, self.add("Mul", scale, scales))

    def linear(self, x, name, part=slice(None), factor=1.0):
        rows, bias = (self.weights[f"{name}/{which}"].astype(np.float32)[part] * factor
                      for which in ["weight", "bias"])
        y = (self.add("MatMul", x, self.floats(rows.T)) if self.exact
             else self.product(x, *self.eight_bits(rows)))
        return self.add("Add", y, self.floats(bias))

    def queries_keys_values(self, x, name):
        """One after another, so that whoever takes them can do something in between."""
        width = self.weights[name + "/weight"].shape[1]
        for i, factor in enumerate([(width // self.count) ** -0.5, 1, 1]):
            yield self.linear(x, name, slice(i * width, (i + 1) * width), factor)

    def heads(self, x, order):
        return self.add("Transpose", self.add("Reshape", x, self.constant([0, 0, self.count, -1])), perm=order)

    def attend(self, queries, keys, values, mask=None):
        scores = self.add("MatMul", queries, keys)
        scores = self.add("Add", scores, mask) if mask else scores
        heard = self.add("MatMul", self.add("Softmax", scores, axis=-1), values)
        return self.add("Reshape", self.add("Transpose", heard, perm=[0, 2, 1, 3]), self.constant([0, 0, -1]))

    def feed_forward(self, x, name):
        y = self.gelu(self.linear(self.norm(x, name + "/layer_norm"), name + "/linear_0"))
        return self.add("Add", x, self.linear(y, name + "/linear_1"))


class Whisper:
    def __init__(self, weights, tokenizer):
        self.weights = weights
        self.layers = {side: sum(name.startswith(f"{side}/layer_") and name.endswith("/ffn/linear_0/weight")
                                 for name in weights) for side in ["encoder", "decoder"]}
        self.bands = weights["encoder/conv1/weight"].shape[1]
        self.words, self.width = weights["decoder/embeddings/weight"].shape
        self.context = len(weights["decoder/position_encodings/encodings"])
        self.heads = int(weights["decoder/num_heads"])
        self.vocabulary = tokenizer["model"]["vocab"]
        self.marks = {entry["content"][2:-2]: entry["id"] for entry in tokenizer["added_tokens"]}
        self.languages = {mark: token for mark, token in self.marks.items()
                          if self.marks["startoftranscript"] < token < self.marks["translate"]}

    def heard(self):
        """What the encoder gives the decoder: keys and values for each layer."""
        layers, size = self.layers["decoder"], self.width // self.heads
        return [("n_layer_cross_k", FLOAT, [layers, "n", self.heads, size, "u"]),
                ("n_layer_cross_v", FLOAT, [layers, "n", self.heads, "u", size])]

    def said(self, prefix, length):
        """What the decoder remembers of the words before."""
        return [(f"{prefix}_n_layer_self_{which}_cache", FLOAT, [self.layers["decoder"], "n", length, self.width])
                for which in "kv"]

    def metadata(self):
        """What whoever runs the networks wants to know of the model."""
        marks, blank = self.marks, self.vocabulary["Ġ"]
        start = [marks[mark] for mark in ["startoftranscript", "en", "transcribe"]]
        return {
            "model_type": "whisper", "n_mels": self.bands, "n_vocab": self.words,
            "n_audio_ctx": len(self.weights["encoder/position_encodings/encodings"]),
            "n_text_layer": self.layers["decoder"], "n_text_ctx": self.context, "n_text_state": self.width,
            "sot": start[0], "sot_index": 0, "sot_sequence": ",".join(map(str, start)),
            "eot": marks["endoftext"], "blank_id": blank, "non_speech_tokens": blank, "is_multilingual": 1,
            "translate": marks["translate"], "transcribe": marks["transcribe"],
            "no_timestamps": marks["notimestamps"], "no_speech": marks["nocaptions"],
            "sot_prev": marks["startofprev"], "sot_lm": marks["startoflm"],
            "all_language_codes": ",".join(self.languages),
            "all_language_tokens": ",".join(map(str, self.languages.values()))}

    def write_encoder(self, path):
        net = Transformer(self.weights, int(self.weights["encoder/num_heads"]), exact=True)
        x = "mel"
        for name, stride in [("encoder/conv1", 1), ("encoder/conv2", 2)]:
            x = net.gelu(net.add("Conv", x, net.weight(name + "/weight"), net.weight(name + "/bias"),
                                 pads=[1, 1], strides=[stride]))
        x = net.add("Transpose", x, perm=[0, 2, 1])
        length = net.add("Gather", net.add("Shape", x), net.constant([1]))
        x = net.add("Add", x, net.add("Slice", net.weight("encoder/position_encodings/encodings"),
                                      net.constant([0]), length))
        for layer in range(self.layers["encoder"]):
            name = f"encoder/layer_{layer}"
            y = net.norm(x, name + "/self_attention/layer_norm")
            q, k, v = net.queries_keys_values(y, name + "/self_attention/linear_0")
            y = net.attend(net.heads(q, QUERIES), net.heads(k, KEYS), net.heads(v, VALUES))
            x = net.add("Add", x, net.linear(y, name + "/self_attention/linear_1"))
            x = net.feed_forward(x, name + "/ffn")
        x = net.norm(x, "encoder/layer_norm")

        # What every layer of the decoder will look at, computed once.
        net.count = self.heads
        for i, ((output, _, _), order) in enumerate(zip(self.heard(), [KEYS, VALUES])):
            part = slice(i * self.width, (i + 1) * self.width)
            layers = [net.heads(net.linear(x, f"decoder/layer_{layer}/attention/linear_1", part), order)
                      for layer in range(self.layers["decoder"])]
            net.add("Concat", *[net.add("Unsqueeze", layer, net.constant([0])) for layer in layers],
                    output=output, axis=0)
        net.save(path, [("mel", FLOAT, ["n", self.bands, "t"])], self.heard(), self.metadata())

    def write_decoder(self, path):
        net = Transformer(self.weights, self.heads, exact=False)
        words, scales = net.eight_bits(self.weights["decoder/embeddings/weight"].astype(np.float32))
        x = net.add("Transpose", net.add("Gather", words, "tokens", axis=1), perm=[1, 2, 0])
        x = net.add("Mul", net.add("Cast", x, to=FLOAT),
                    net.add("Unsqueeze", net.add("Gather", scales, "tokens"), net.constant([2])))
        end = net.add("Add", "offset", net.add("Gather", net.add("Shape", "tokens"), net.constant([1])))
        x = net.add("Add", x, net.add("Slice", net.weight("decoder/position_encodings/encodings"), "offset", end))

        # No word sees a later one.
        places = net.constant(np.arange(self.context))
        here = net.add("Unsqueeze", net.add("Slice", places, "offset", end), net.constant([1]))
        there = net.add("Slice", places, net.constant([0]), end)
        mask = net.add("Where", net.add("Greater", there, here), net.floats(-1e9), net.floats(0))

        before, after = [], [[], []]
        for name, _, _ in self.said("in", "before"):
            said = net.add("Slice", name, net.constant([0]), "offset", net.constant([2]))
            before.append(net.add("Split", said, outputs=self.layers["decoder"], axis=0))
        for layer in range(self.layers["decoder"]):
            name = f"decoder/layer_{layer}"
            y = net.norm(x, name + "/self_attention/layer_norm")
            q, *new = net.queries_keys_values(y, name + "/self_attention/linear_0")
            k, v = (net.add("Concat", net.add("Squeeze", old[layer], net.constant([0])), one, axis=1)
                    for old, one in zip(before, new))
            for kept, one in zip(after, [k, v]):
                kept.append(net.add("Unsqueeze", one, net.constant([0])))
            y = net.attend(net.heads(q, QUERIES), net.heads(k, KEYS), net.heads(v, VALUES), mask)
            x = net.add("Add", x, net.linear(y, name + "/self_attention/linear_1"))

            y = net.norm(x, name + "/attention/layer_norm")
            q = net.linear(y, name + "/attention/linear_0", factor=(self.width // self.heads) ** -0.5)
            k, v = (net.add("Gather", heard, net.constant(layer)) for heard, _, _ in self.heard())
            x = net.add("Add", x, net.linear(net.attend(net.heads(q, QUERIES), k, v), name + "/attention/linear_2"))
            x = net.feed_forward(x, name + "/ffn")
        net.add("Identity", net.product(net.norm(x, "decoder/layer_norm"), words, scales), output="logits")
        for (output, _, _), layers in zip(self.said("out", "after"), after):
            net.add("Concat", *layers, output=output, axis=0)
        net.save(path,
                 [("tokens", INT64, ["n", "m"]), *self.said("in", "before"), *self.heard(), ("offset", INT64, [1])],
                 [("logits", FLOAT, ["n", "m", self.words]), *self.said("out", "after")])

    def write_tokens(self, path):
        """The vocabulary writes each byte as a letter that can be seen."""
        seen = [*range(33, 127), *range(161, 173), *range(174, 256)]
        unseen = [byte for byte in range(256) if byte not in seen]
        letters = {chr(byte): byte for byte in seen} | {chr(256 + i): byte for i, byte in enumerate(unseen)}
        with open(path, "w", encoding="ascii") as file:
            for word, token in self.vocabulary.items():
                if word and token < self.marks["endoftext"]:
                    data = bytes(letters[letter] for letter in word)
                    file.write(f"{base64.b64encode(data).decode()} {token}\n")


def mel_filters(count, window, rate):
    """Triangles of equal area, evenly spaced as one hears: in steps up to 1 kHz, in ratios above."""
    bins = np.linspace(0, rate / 2, window // 2 + 1)
    ratio = np.log(6.4) / 27
    marks = np.linspace(0, 15 + np.log(8) / ratio, count + 2)
    marks = np.where(marks < 15, marks * 200 / 3, 1000 * np.exp(ratio * (marks - 15)))
    left, middle, right = marks[:-2, None], marks[1:-1, None], marks[2:, None]
    rise, fall = (bins - left) / (middle - left), (right - bins) / (right - middle)
    return np.maximum(0, np.minimum(rise, fall)) * 2 / (right - left)


def write_features(path, bands, window=400, step=160, rate=16000):
    """A network that turns samples into what the encoder takes, exactly as it was trained with."""
    net = Network()
    # A Fourier transform of few samples is a product with cosines and sines.
    angles = 2 * np.pi * np.outer(np.arange(window // 2 + 1), np.arange(window)) / window
    bell = 0.5 - 0.5 * np.cos(2 * np.pi * np.arange(window) / window)
    around = net.add("Pad", "samples", net.constant([0, window // 2, 0, window // 2]), mode="reflect")
    sound = net.add("Unsqueeze", around, net.constant([1]))
    parts = [net.add("Conv", sound, net.floats((wave * bell)[:, None, :]), strides=[step])
             for wave in [np.cos(angles), np.sin(angles)]]
    power = net.add("Add", *[net.add("Mul", part, part) for part in parts])
    power = net.add("Slice", power, net.constant([0]), net.constant([-1]), net.constant([2]))
    power = net.add("MatMul", net.floats(mel_filters(bands, window, rate)), power)
    loudness = net.add("Log", net.add("Max", power, net.floats(1e-10)))
    loudness = net.add("Mul", loudness, net.floats(1 / np.log(10)))
    floor = net.add("Sub", net.add("ReduceMax", loudness, axes=[1, 2], keepdims=1), net.floats(8))
    net.add("Mul", net.add("Add", net.add("Max", loudness, floor), net.floats(4)), net.floats(0.25), output="mel")
    net.save(path, [("samples", FLOAT, ["n", "length"])], [("mel", FLOAT, ["n", bands, "t"])])


def convert(model, tokenizer, folder, name):
    """Writes the networks, the tokens, and the description that Quillvox finds them by."""
    whisper = Whisper(read_weights(model), json.loads(tokenizer))
    whisper.write_encoder(folder / "encoder.onnx")
    whisper.write_decoder(folder / "decoder.onnx")
    whisper.write_tokens(folder / "tokens.txt")
    write_features(folder / "features.onnx", whisper.bands)
    (folder / f"{folder.name}.model.json").write_text(json.dumps({
        "general.architecture": "whisper",
        "general.name": name,
        "general.languages": list(whisper.languages),
        "stt.variant": folder.name,
        "onnx.encoder": "encoder.onnx",
        "onnx.decoder": "decoder.onnx",
        "onnx.features": "features.onnx",
        "onnx.tokens": "tokens.txt",
    }, indent=2) + "\n", encoding="utf-8")
