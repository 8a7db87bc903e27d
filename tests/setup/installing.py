#!/usr/bin/python3
"""A published archive becomes an installed program, which needs nothing else: it is in the menu, starts with the
desktop without a window, and goes without a trace.

    desktop.py --sound -- installing.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import signal
import subprocess
import sys
import time

from gi.repository import Gio

from installed import ROOT, running
from program import *

HOME = pathlib.Path.home()
SOURCES = pathlib.Path(__file__).parents[2]


def entry_of(place):
    return Gio.DesktopAppInfo.new_from_filename(str(HOME / place))


def starts():
    return LOG.read_text().count("Shortcuts initialized successfully")


def main_window():
    return xdotool("search", "--onlyvisible", "--name", "^Parlomo$")


def dictates():
    window = entry()
    dictate()
    wait_until("the text", lambda: SENTENCE in window.words())
    window.end()


built, published, unpacked = copy_of(sys.argv[1]), FOLDER / "web", FOLDER / "unpacked"
subprocess.run((SOURCES / "setup/release", published, "--origin", "https://127.0.0.1:9", "--program", built, "It types"),
               check=True)
archive, = published.glob("updates/*/Quillvox-Setup.tar.gz")
unpacked.mkdir()
subprocess.run(("tar", "-C", unpacked, "-xf", archive), check=True)
(unpacked / "quillvox/notes.txt").write_text("of whoever unpacked it")

# Somebody has tried the program before, which still runs.
tried = Program(built)
assert starts() == 1
installing = subprocess.run((unpacked / "quillvox/install",), capture_output=True, text=True, timeout=60)
assert installing.returncode == 0 and "is installed. From now on you find it in your menu" in installing.stdout, installing
assert tried.process.wait(timeout=10) == 0
installer = shutil.copy(unpacked / "quillvox/install", FOLDER)
shutil.rmtree(unpacked)
shutil.rmtree(built)
wait_until("the installed program", lambda: starts() == 2 and main_window())
assert not (ROOT / "app/notes.txt").exists()
dictates()

# Logout and login.
login = entry_of(".config/autostart/quillvox.desktop")
process, = running()
os.kill(process, signal.SIGTERM)
wait_until("its end", lambda: not running())
login.launch()
began = time.monotonic()
wait_until("the dictation key", lambda: starts() == 3)
dictates()
time.sleep(max(0, began + 12 - time.monotonic()))  # there is no panel, and it waits ten seconds for one
assert not main_window()

menu = entry_of(".local/share/applications/local.quillvox.desktop")
assert menu.get_name() == "Parlomo" and pathlib.Path(menu.get_icon().to_string()).exists()
menu.launch()
wait_until("the window", main_window)

menu.launch_action("remove")
wait_until("the question", lambda: press("Question", "Keep them"))
wait_until("its end", lambda: not ROOT.exists() and not running())
assert rows("SELECT count(*) FROM history_entry") == [(2,)] and not list(HOME.rglob("quillvox.desktop"))
signing = HOME / ".config/local.quillvox.desktop/release-signing.pem"
assert signing.exists()
subprocess.run((installer, "--remove"), input="y\n", text=True, check=True)
signing.unlink()
signing.parent.rmdir()
left = [path for path in HOME.rglob("*") if "quillvox" in path.name.lower()]
assert not left, left
