"""The program's makers, on the loopback address. For scripts that also use program.py."""
import json

from file_server import FileServer
from installed import install, release
from program import FOLDER, copy_of
from sharing_peer import SharingService
from speech_model import Publisher


class Makers:
    """They publish the program and its speech model, and have a service for accounts."""

    def __init__(self, built):
        for name in "web", "tls", "service":
            (FOLDER / name).mkdir()
        self.program = copy_of(built, "made")
        self.models = Publisher(self.program, FOLDER)
        self.service = SharingService(FOLDER / "service").__enter__()
        self.releases = FileServer(FOLDER / "web", certificates=FOLDER / "tls").__enter__()
        self.files = FileServer(self.models.home).__enter__()

    def release(self, version, *news):
        self.models.bring(self.files.address, with_files=True)
        deployment = self.program / "deployment.json"
        deployment.write_text(json.dumps(json.loads(deployment.read_text()) | {"access-service": self.service.block()}))
        release(self.program, version, FOLDER / "web", "--origin", self.releases.address,
                "--authority", FOLDER / "tls/ca.pem", "--speech-pack", f"{self.files.address}/speech-pack", *news)

    def install(self, version):
        install(FOLDER / "web", version)

    def release_model(self):
        """A better one."""
        (self.models.model / "LICENSE").write_text("free")
        self.models.publish()
