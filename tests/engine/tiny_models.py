#!/usr/bin/python3
"""tiny_models.py FAMILY FOLDER TEXT LANGUAGE...: writes a speech model of a few kilobytes, with its
description and licence, that hears TEXT in whatever is said.

Each network answers from a table which word comes next, in the form that its family has, so that the
real library runs it as it runs a real model. Tests import `write`.
"""
import base64
import json
import os
import sys

import numpy as np
import onnx
from onnx import TensorProto, helper, numpy_helper

FLOAT, INT32, INT64 = TensorProto.FLOAT, TensorProto.INT32, TensorProto.INT64


class Network:
    """Builds a network, one operation after another."""

    def __init__(self):
        self.nodes, self.constants, self.metadata = [], [], {}

    def constant(self, value, kind=np.int64):
        name = f"c{len(self.constants)}"
        self.constants.append(numpy_helper.from_array(np.asarray(value, kind), name))
        return name

    def add(self, operation, *inputs, output=None, **attributes):
        output = output or f"n{len(self.nodes)}"
        self.nodes.append(helper.make_node(operation, list(inputs), [output], **attributes))
        return output

    def part_of_shape(self, tensor, axis):
        return self.add("Gather", self.add("Shape", tensor), self.constant([axis]))

    def rows(self, table, count, output=None):
        """The first `count` rows of a table, as a batch of one."""
        cut = self.add("Slice", self.constant(table, np.float32), self.constant([0]), count)
        return self.add("Unsqueeze", cut, self.constant([0]), output=output)

    def save(self, path, inputs, outputs):
        def values(entries):
            return [helper.make_tensor_value_info(*entry) for entry in entries]
        graph = helper.make_graph(self.nodes, "tiny", values(inputs), values(outputs), self.constants)
        model = helper.make_model(graph, opset_imports=[helper.make_opsetid("", 13)])
        model.ir_version = 8
        helper.set_model_props(model, {key: str(value) for key, value in self.metadata.items()})
        onnx.checker.check_model(model)
        onnx.save(model, path)


def one_hot(tokens, size):
    table = np.zeros((len(tokens), size), np.float32)
    table[np.arange(len(tokens)), tokens] = 10
    return table


def spread(words, blank, length=2000):
    """A word at every fourth frame, then nothing."""
    tokens = np.full(length, blank)
    tokens[1:1 + 4 * len(words):4] = range(len(words))
    return tokens


def write_tokens(folder, tokens):
    with open(f"{folder}/tokens.txt", "w") as file:
        file.writelines(f"{token} {number}\n" for number, token in enumerate(tokens))


def in_base64(tokens):
    return [base64.b64encode(token.encode()).decode() for token in tokens]


def ctc(folder, words, names, metadata):
    """A word or nothing for each stretch of 40 ms."""
    audio, length, result, result_length = names
    size = len(words) + 1
    time_axis = 2 if audio == "audio_signal" else 1
    network = Network()
    network.metadata = metadata
    frames = network.add("Div", network.part_of_shape(audio, time_axis), network.constant([4]))
    network.rows(one_hot(spread(words, size - 1), size), frames, output=result)
    network.add("Div", length, network.constant([4]), output=result_length)
    shape = ["n", 80, "t"] if time_axis == 2 else ["n", "t", 80]
    network.save(f"{folder}/model.onnx", [(audio, FLOAT, shape), (length, INT64, ["n"])],
                 [(result, FLOAT, ["n", "u", size]), (result_length, INT64, ["n"])])
    write_tokens(folder, ["▁" + word for word in words] + ["<blk>"])
    return {"model": "model.onnx", "tokens": "tokens.txt"}


def nemo_ctc(folder, words):
    metadata = {"vocab_size": len(words), "subsampling_factor": 4, "normalize_type": ""}
    return ctc(folder, words, ["audio_signal", "length", "logprobs", "logprobs_length"], metadata)


def zipformer_ctc(folder, words):
    return ctc(folder, words, ["x", "x_lens", "log_probs", "log_probs_len"], {})


def encoder(network, folder, words, names, duration):
    """What a transducer's joiner needs of each stretch of 40 ms: the word that begins there."""
    audio, length, result, result_length = names
    size = len(words) + 1
    table = one_hot(spread(words, size - 1), size)
    if duration:  # each step goes one stretch further, out of 0 to 4
        table = np.concatenate([table, np.full((len(table), 5), [0, 10, 0, 0, 0], np.float32)], axis=1)
    is_nemo = audio == "audio_signal"
    frames = network.add("Div", network.part_of_shape(audio, 2 if is_nemo else 1), network.constant([4]))
    rows = network.rows(table, frames, output=None if is_nemo else result)
    if is_nemo:
        network.add("Transpose", rows, output=result, perm=[0, 2, 1])
    network.add("Div", length, network.constant([4]), output=result_length)
    width = table.shape[1]
    network.save(f"{folder}/encoder.onnx",
                 [(audio, FLOAT, ["n", 80, "t"] if is_nemo else ["n", "t", 80]), (length, INT64, ["n"])],
                 [(result, FLOAT, ["n", width, "u"] if is_nemo else ["n", "u", width]),
                  (result_length, INT64, ["n"])])
    return width


def parakeet(folder, words):
    network = Network()
    network.metadata = {"vocab_size": len(words), "subsampling_factor": 4, "normalize_type": "",
                        "pred_rnn_layers": 1, "pred_hidden": 1, "url": "tdt"}
    width = encoder(network, folder, words, ["audio_signal", "length", "outputs", "encoded_lengths"], True)

    network = Network()
    network.add("Reshape", network.add("Cast", "targets", to=FLOAT), network.constant([-1, 1, 1]),
                output="outputs")
    for source, output in [("target_length", "prednet_lengths"), ("states.1", "states"),
                           ("onnx::Slice_3", "162")]:
        network.add("Identity", source, output=output)
    state = [1, "n", 1]
    network.save(f"{folder}/decoder.onnx",
                 [("targets", INT32, ["n", 1]), ("target_length", INT32, ["n"]),
                  ("states.1", FLOAT, state), ("onnx::Slice_3", FLOAT, state)],
                 [("outputs", FLOAT, ["n", 1, 1]), ("prednet_lengths", INT32, ["n"]),
                  ("states", FLOAT, state), ("162", FLOAT, state)])

    network = Network()
    heard = network.add("Reshape", "encoder_outputs", network.constant([-1, 1, 1, width]))
    ignored = network.add("Mul", "decoder_outputs", network.constant(0, np.float32))
    network.add("Add", heard, network.add("Reshape", ignored, network.constant([-1, 1, 1, 1])),
                output="outputs")
    network.save(f"{folder}/joiner.onnx",
                 [("encoder_outputs", FLOAT, ["n", width, 1]), ("decoder_outputs", FLOAT, ["n", 1, 1])],
                 [("outputs", FLOAT, ["n", 1, 1, width])])
    write_tokens(folder, ["▁" + word for word in words] + ["<blk>"])
    return {"encoder": "encoder.onnx", "decoder": "decoder.onnx", "joiner": "joiner.onnx",
            "tokens": "tokens.txt"}


def zipformer(folder, words):
    words = ["<blk>"] + words  # these models have it first
    width = encoder(Network(), folder, words, ["x", "x_lens", "encoder_out", "encoder_out_lens"], False)
    network = Network()
    network.metadata = {"vocab_size": width, "context_size": 2}
    network.add("Mul", network.add("Cast", "y", to=FLOAT), network.constant(0, np.float32),
                output="decoder_out")
    network.save(f"{folder}/decoder.onnx", [("y", INT64, ["n", 2])], [("decoder_out", FLOAT, ["n", 2])])
    network = Network()
    network.metadata = {"joiner_dim": width}
    ignored = network.add("ReduceSum", "decoder_out", network.constant([1]))
    network.add("Add", "encoder_out", ignored, output="logit")
    network.save(f"{folder}/joiner.onnx",
                 [("encoder_out", FLOAT, ["n", width]), ("decoder_out", FLOAT, ["n", 2])],
                 [("logit", FLOAT, ["n", width])])
    write_tokens(folder, [words[0]] + ["▁" + word for word in words[1:]] + ["<unk>"])
    return {"encoder": "encoder.onnx", "decoder": "decoder.onnx", "joiner": "joiner.onnx",
            "tokens": "tokens.txt"}


def sensevoice(folder, words):
    """Begins with what it says of the sound: language, mood, event, and whether it wrote numbers."""
    marks = ["<|ru|>", "<|NEUTRAL|>", "<|Speech|>", "<|woitn|>"]
    size = 1 + len(marks) + len(words)
    tokens = np.zeros(2000, int)
    tokens[:4] = range(1, 5)
    tokens[6:6 + 2 * len(words):2] = range(5, size)
    network = Network()
    network.metadata = {"vocab_size": size, "lfr_window_size": 7, "lfr_window_shift": 6,
                        "normalize_samples": 0, "with_itn": 14, "without_itn": 15, "lang_auto": 0,
                        "lang_zh": 3, "lang_en": 4, "lang_yue": 7, "lang_ja": 11, "lang_ko": 12,
                        "neg_mean": ",".join(["0"] * 560), "inv_stddev": ",".join(["1"] * 560)}
    frames = network.add("Add", network.part_of_shape("x", 1), network.constant([4]))
    network.rows(one_hot(tokens, size), frames, output="logits")
    network.save(f"{folder}/model.onnx",
                 [("x", FLOAT, ["n", "t", 560]), ("x_length", INT32, ["n"]), ("language", INT32, ["n"]),
                  ("text_norm", INT32, ["n"])], [("logits", FLOAT, ["n", "u", size])])
    write_tokens(folder, ["<unk>"] + marks + ["▁" + word for word in words])
    return {"model": "model.onnx", "tokens": "tokens.txt"}


def whisper(folder, words):
    """Each word follows from its place alone. A text begins with: start, language, task, no times."""
    letters = [chr(letter) for letter in range(32, 127)]
    end = len(letters) + len(words)
    start, english, russian, translate, transcribe, previous, no_speech, no_times = range(end + 1, end + 9)
    size = end + 9
    following = [russian, transcribe, no_times] + list(range(len(letters), end)) + [end] * 500
    network = Network()
    network.metadata = {
        "model_type": "whisper-tiny", "n_mels": 80, "n_audio_ctx": 1500, "n_text_layer": 1,
        "n_text_ctx": 448, "n_text_state": 1, "n_vocab": size, "sot": start, "eot": end,
        "blank_id": 0, "sot_sequence": f"{start},{english},{transcribe}", "translate": translate,
        "transcribe": transcribe, "is_multilingual": 1, "no_timestamps": no_times, "sot_index": 0,
        "sot_prev": previous, "sot_lm": previous, "no_speech": no_speech, "non_speech_tokens": 0,
        "all_language_tokens": f"{english},{russian}", "all_language_codes": "en,ru"}
    for output in ["n_layer_cross_k", "n_layer_cross_v"]:
        network.add("Constant", value=numpy_helper.from_array(np.zeros((1, 1, 1500, 1), np.float32)),
                    output=output)
    cross = [1, "n", 1500, 1]
    network.save(f"{folder}/encoder.onnx", [("mel", FLOAT, ["n", 80, "t"])],
                 [("n_layer_cross_k", FLOAT, cross), ("n_layer_cross_v", FLOAT, cross)])

    network = Network()
    count = network.part_of_shape("tokens", 1)
    from_, to = "offset", network.add("Add", "offset", count)
    cut = network.add("Slice", network.constant(one_hot(following, size), np.float32), from_, to)
    # As published, these models fail over several tokens at once behind others.
    masked, mask = (network.add("ConstantOfShape", network.add("Concat", count, length, axis=0))
                    for length in [to, count])
    ignored = network.add("ReduceSum", network.add("Add", masked, mask))
    network.add("Add", network.add("Unsqueeze", cut, network.constant([0])), ignored, output="logits")
    own = [1, "n", 448, 1]
    for which in "kv":
        network.add("Identity", f"in_n_layer_self_{which}_cache", output=f"out_n_layer_self_{which}_cache")
    network.save(f"{folder}/decoder.onnx",
                 [("tokens", INT64, ["n", "m"]), ("in_n_layer_self_k_cache", FLOAT, own),
                  ("in_n_layer_self_v_cache", FLOAT, own), ("n_layer_cross_k", FLOAT, cross),
                  ("n_layer_cross_v", FLOAT, cross), ("offset", INT64, [1])],
                 [("logits", FLOAT, ["n", "m", size]), ("out_n_layer_self_k_cache", FLOAT, own),
                  ("out_n_layer_self_v_cache", FLOAT, own)])
    write_tokens(folder, in_base64(letters + [" " + word for word in words]))
    return {"encoder": "encoder.onnx", "decoder": "decoder.onnx", "tokens": "tokens.txt"}


def moonshine(folder, words):
    """Each word follows from its place alone."""
    end, first = 2, 3
    size = first + len(words)
    following = list(range(first, size)) + [end] * 500
    network = Network()
    network.add("Unsqueeze", "samples", network.constant([2]), output="features")
    network.save(f"{folder}/preprocess.onnx", [("samples", FLOAT, ["n", "t"])],
                 [("features", FLOAT, ["n", "t", 1])])

    features = ("features", FLOAT, ["n", "t", 1])
    network = Network()
    network.add("Identity", "features", output="encoded")
    network.save(f"{folder}/encode.onnx", [features, ("length", INT32, ["n"])],
                 [("encoded", FLOAT, ["n", "t", 1])])

    state = ("state", FLOAT, ["n"])
    for name, inputs in [("uncached_decode", []), ("cached_decode", [state])]:
        network = Network()
        place = network.add("Sub", network.add("Cast", "place", to=INT64), network.constant([1]))
        row = network.add("Gather", network.constant(one_hot(following, size), np.float32), place)
        network.add("Unsqueeze", row, network.constant([0]), output="logits")
        network.add("Cast", "place", output="new_state", to=FLOAT)
        network.save(f"{folder}/{name}.onnx",
                     [("token", INT32, ["n", 1]), features, ("place", INT32, [1])] + inputs,
                     [("logits", FLOAT, ["n", 1, size]), ("new_state", FLOAT, ["n"])])
    write_tokens(folder, ["<unk>", "<s>", "</s>"] + ["▁" + word for word in words])
    return {"preprocessor": "preprocess.onnx", "encoder": "encode.onnx", "tokens": "tokens.txt",
            "uncached_decoder": "uncached_decode.onnx", "cached_decoder": "cached_decode.onnx"}


def moonshine_merged(folder, words):
    """The newer form, whose one decoder also begins. A word's place is how many came before it."""
    end, first = 2, 3
    size = first + len(words)
    following = list(range(first, size)) + [end] * 500
    encoded = ("last_hidden_state", FLOAT, ["n", "t", 1])
    network = Network()
    network.add("Unsqueeze", "input_values", network.constant([2]), output="last_hidden_state")
    network.save(f"{folder}/encoder.onnx", [("input_values", FLOAT, ["n", "t"])], [encoded])

    def states(name):
        return [(f"{name}.0.{of}.{part}", FLOAT, ["n", 1, "m", 1]) for of in ["decoder", "encoder"]
                for part in ["key", "value"]]
    network = Network()
    before = network.part_of_shape("past_key_values.0.decoder.key", 2)
    row = network.add("Gather", network.constant(one_hot(following, size), np.float32), before)
    network.add("Unsqueeze", row, network.constant([0]), output="logits")
    for past, present in zip(states("past_key_values"), states("present")):
        one_more = network.constant(np.zeros((1, 1, 1, 1)), np.float32)
        network.add("Concat", past[0], one_more, output=present[0], axis=2)
    network.save(f"{folder}/decoder.onnx",
                 [("input_ids", INT64, ["n", 1]), ("encoder_hidden_states", FLOAT, ["n", "t", 1]),
                  *states("past_key_values"), ("use_cache_branch", TensorProto.BOOL, [1])],
                 [("logits", FLOAT, ["n", 1, size]), *states("present")])
    write_tokens(folder, in_base64(["<unk>", "<s>", "</s>"] + ["▁" + word for word in words]))
    return {"encoder": "encoder.onnx", "merged_decoder": "decoder.onnx", "tokens": "tokens.txt"}


FAMILIES = {
    "gigaam": nemo_ctc,
    "moonshine": moonshine,
    "moonshine-merged": moonshine_merged,
    "parakeet": parakeet,
    "parakeet-ctc": nemo_ctc,
    "sensevoice": sensevoice,
    "whisper": whisper,
    "zipformer": zipformer,
    "zipformer-ctc": zipformer_ctc,
}


def write(family, folder, text, languages):
    """The folder becomes one that quillvox-pack takes."""
    os.makedirs(folder, exist_ok=True)
    files = FAMILIES[family](folder, text.split())
    description = {"general.architecture": family.split("-")[0], "general.name": f"Tiny {family}",
                   "general.languages": languages, "stt.variant": "tiny"}
    description |= {f"onnx.{part}": name for part, name in files.items()}
    with open(f"{folder}/{family}.model.json", "w") as file:
        json.dump(description, file)
    with open(f"{folder}/LICENSE", "w") as file:
        file.write("Written by the tests.\n")


if __name__ == "__main__":
    write(sys.argv[1], sys.argv[2], sys.argv[3], sys.argv[4:])
