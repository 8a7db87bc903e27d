"""The installed copies of the program, for scripts that also use program.py."""
import os
import pathlib
import re
import signal
import subprocess
import tempfile
import time

ROOT = pathlib.Path.home() / ".local/lib/quillvox"
SOURCES = pathlib.Path(__file__).parents[2]


def installed():
    """The version that the menu starts."""
    return os.readlink(ROOT / "app")


def renumber(place, version):
    """Makes a newer version of the build, or an older one."""
    listed = place / "installed.ini"
    listed.write_text(re.sub("(?m)^version=.*", f"version={version}", listed.read_text()))


def release(place, version, *arguments):
    """Publishes this copy of the program under another number. See setup/release for the rest."""
    renumber(place, version)
    subprocess.run((SOURCES / "setup/release", "--program", place, *arguments), check=True)


def install(published, version):
    """As people do who have fetched the archive. The program runs then."""
    with tempfile.TemporaryDirectory() as unpacked:
        archive = published / f"updates/{version}/Quillvox-Setup.tar.gz"
        subprocess.run(("tar", "-C", unpacked, "-xf", archive), check=True)
        subprocess.run((f"{unpacked}/quillvox/install",), check=True, timeout=60)


def processes(loads=""):
    """The versions by the numbers of their processes; of those that have loaded a library, if one is named."""
    found = {}
    for process in pathlib.Path("/proc").glob("[0-9]*"):
        try:
            program = (process / "exe").readlink()
            if ROOT in program.parents and "Z" not in (process / "stat").read_text().rpartition(")")[2][:3]:
                if loads in (process / "maps").read_text():
                    found[int(process.name)] = program.parent.name
        except OSError:
            pass
    return found


def running():
    """The application's own process, without its helpers."""
    return list(processes("quillvox-desktop.so"))


def log_out():
    process, = running()
    os.kill(process, signal.SIGTERM)
    while running():
        time.sleep(0.1)


def end(how=signal.SIGTERM):
    while left := processes():
        for process in left:
            try:
                os.kill(process, how)
            except ProcessLookupError:
                pass
        time.sleep(0.01 if how == signal.SIGKILL else 0.2)
