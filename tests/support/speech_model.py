"""The speech model that the program comes with."""
import pathlib


def shipped(program):
    """Its file, as the recogniser loads it. `program` is the folder with the program."""
    model, = pathlib.Path(program).glob("speech-pack/files/models/*.gguf")
    return model
