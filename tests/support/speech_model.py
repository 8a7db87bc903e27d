"""The speech model that the program comes with, and somebody who shares it."""
import json
import pathlib
import shutil
import subprocess


def shipped(program):
    """Its file, as the recogniser loads it. `program` is the folder with the program."""
    model, = pathlib.Path(program).glob("speech-pack/files/models/*.gguf")
    return model


class Publisher:
    """Shares the speech model that this copy of the program was built with."""

    def __init__(self, program, folder):
        self.program, self.home, self.key = program, folder / "publisher", folder / "publisher.key"
        self.model = folder / "model"
        shutil.copytree(pathlib.Path(__file__).parents[2] / "setup/speech/fetched/whisper-base", self.model)
        self.publish()

    def publish(self):
        self.home.mkdir(exist_ok=True)
        made = subprocess.run((self.program / "quillvox-pack", self.model, "--pack", self.home / "speech-pack",
                               "--deployment", self.home / "deployment.json", "--key", self.key),
                              capture_output=True, text=True)
        assert made.returncode == 0, made

    def bring(self, address, with_files=False):
        """The program comes with the index alone, and finds the publisher's folder at this address."""
        deployment = json.loads((self.home / "deployment.json").read_text())
        deployment["product-pack"]["distributionOrigins"] = [f"{address}/speech-pack"]
        (self.program / "deployment.json").write_text(json.dumps(deployment))
        shutil.rmtree(self.program / "speech-pack")
        shutil.copytree(self.home / "speech-pack", self.program / "speech-pack",
                        ignore=None if with_files else shutil.ignore_patterns("files"))
