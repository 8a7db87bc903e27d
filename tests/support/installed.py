"""The installed copies of the program, for scripts that also use program.py."""
import os
import pathlib
import re
import signal
import time

ROOT = pathlib.Path.home() / ".local/lib/quillvox"


def installed():
    """The version that the menu starts."""
    return os.readlink(ROOT / "app")


def renumber(place, version):
    """Makes a newer version of the build, or an older one."""
    listed = place / "installed.ini"
    listed.write_text(re.sub("(?m)^version=.*", f"version={version}", listed.read_text()))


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


def end(how=signal.SIGTERM):
    while left := processes():
        for process in left:
            try:
                os.kill(process, how)
            except ProcessLookupError:
                pass
        time.sleep(0.01 if how == signal.SIGKILL else 0.2)
