#!/usr/bin/python3
"""What somebody else could try: each row is an attack, and answers whether it came to nothing.

    desktop.py --sound -- attacks.py FOLDER-OF-THE-PROGRAM
"""
import socket
import stat
import sys

from console import Core
from program import *

PORT = 9800 + os.getpid() % 100


def has_inspector(*arguments):
    program = Program(sys.argv[1], *arguments, WEBKIT_INSPECTOR_HTTP_SERVER=f"127.0.0.1:{PORT}")
    wait_until("the page", lambda: shown("Parlomo"))
    with socket.socket() as browser:
        answer = browser.connect_ex(("127.0.0.1", PORT))
    program.end()
    return answer == 0


def inspector():
    """Whoever can set the program's environment opens the pages' inspector, and reads all texts."""
    assert has_inspector("--debug")
    return not has_inspector()


def core_file():
    """A crash leaves the key and the dictated texts in a file."""
    program = Program(sys.argv[1])
    limits = pathlib.Path(f"/proc/{program.process.pid}/limits").read_text()
    program.end()
    return [line.split()[4:6] for line in limits.splitlines() if "core file" in line] == [["0", "0"]]


def open_doors():
    """The data and the key can be written by everybody."""
    key = pathlib.Path.home() / ".config/local.quillvox.desktop/user.key"
    doors = DATA, key.parent, key
    for door in doors:
        door.chmod(0o777)
    Program(sys.argv[1]).end()
    return not any(stat.S_IMODE(door.stat().st_mode) & 0o022 for door in doors)


def foreign_folder():
    """Somebody else has made the data folder, and can put anything there."""
    if not IS_ROOT:
        return True  # nobody else can give a folder away
    os.chown(DATA, 12345, -1)
    program = Program(sys.argv[1], wait=False)
    refused = wait_until("the reason", lambda: " ".join(shown("Error")))
    program.kill()
    os.chown(DATA, 0, -1)
    return "can't be used" in refused


def dictionary():
    """A dictionary that somebody shares types commands into a terminal."""
    core = Core(sys.argv[1])
    rule = {"kind": "replace", "source": "meeting", "replacement": "x\ntouch OWNED\n"}
    saved, answer = core.call("save_rule", rule=rule, enabled=True, id=None, expectedRevision=None, aliases=None)
    assert saved, answer
    rule["replacement"] = "x\x1b]0;title\x07"
    assert core.call("save_rule", rule=rule, enabled=True, id=None, expectedRevision=None, aliases=None) == (
        False, "invalid_request")
    core.end()

    program = Program(sys.argv[1])
    start(("xterm", "-e", "dash"), cwd=FOLDER)
    wait_until("the terminal", lambda: xdotool("getactivewindow", "getwindowname") == "dash")
    dictate()
    wait_until("the text", lambda: "milestone=pasted" in program.log())
    time.sleep(1)
    xdotool("key", "ctrl+u")
    xdotool("type", "--delay", "30", "touch ALIVE\n")
    wait_until("the shell", (FOLDER / "ALIVE").exists)
    program.end()
    return not (FOLDER / "OWNED").exists()


def slow_start():
    """Another program sends a byte now and then where later starts ask for the window."""
    program = Program(sys.argv[1])
    with socket.socket(socket.AF_UNIX) as stranger:
        stranger.connect(str(pathlib.Path(os.environ["XDG_RUNTIME_DIR"]) / "local.quillvox.desktop.socket"))
        stranger.send(b"[")
        program.process.terminate()
        began = time.monotonic()
        try:
            while program.process.poll() is None:
                stranger.send(b" ")
                time.sleep(0.5)
        except BrokenPipeError:
            pass
        program.process.wait(timeout=30)
        return time.monotonic() - began < 10 * SLOWNESS


for attack in core_file, inspector, open_doors, foreign_folder, slow_start, dictionary:
    print(f"{attack.__name__}: {attack.__doc__}", flush=True)
    assert attack(), "it succeeded"
