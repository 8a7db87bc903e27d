"""What a user does with the real program: starts it, holds the key, speaks, looks at the screen.

For scripts that run under "desktop.py --sound". They use Debian's own Python (/usr/bin/python3), which has the
accessibility library.
"""
import atexit
import json
import os
import pathlib
import shutil
import signal
import sqlite3
import subprocess
import sys
import tempfile
import time
import warnings

import gi

gi.require_version("Atspi", "2.0")
from gi.repository import Atspi, GLib

from keyboard import key_down, key_up
from words import SENTENCES, sentence_in, words_of

warnings.filterwarnings("ignore", category=DeprecationWarning)

FOLDER = pathlib.Path(tempfile.mkdtemp(dir=os.environ["QUILLVOX_TEST_FOLDER"]))
DATA = pathlib.Path.home() / ".local/share/local.quillvox.desktop"
LOG = DATA / "logs/quillvox.log"
KEY = "Control_L"  # the dictation key of a new user
SENTENCE = "the meeting has been moved to three in the afternoon"
# Only root can mount. Another user plays root for that, and then is themselves again: the session's bus checks it.
IS_ROOT = os.geteuid() == 0
OWN_MOUNTS = ("unshare", "--mount", *(() if IS_ROOT else ("--map-root-user",)))
AS_ONESELF = () if IS_ROOT else ("unshare", f"--map-user={os.geteuid()}", f"--map-group={os.getegid()}")
# As a new user's, but the setup is behind them.
SETTINGS = {"settings_schema_version": 5, "onboarding_completed": True, "history_enabled": True,
            "history_retention_days": 7, "audio_feedback": True, "audio_feedback_end": False,
            "mute_while_recording": True}
# How many times longer than usual the program may take: the sanitizers' presets set it.
SLOWNESS = int(os.environ.get("QUILLVOX_SLOWNESS", "1"))
started = []


def start(command, **options):
    started.append(subprocess.Popen([str(part) for part in command], **options))
    return started[-1]


@atexit.register
def end_all():  # also what a failed check left running
    if hasattr(sys, "last_value"):  # the check's
        for log in sorted(FOLDER.glob("quillvox-*.log")):
            print(f"--- {log.name}", log.read_text(), sep="\n", file=sys.stderr)
    for process in started:
        if process.poll() is None:
            process.kill()


def wait_until(what, works, seconds=60):
    seconds *= SLOWNESS
    end = time.monotonic() + seconds
    while True:
        value = works()
        if value:
            return value
        if time.monotonic() > end:
            raise AssertionError(f"waited {seconds} s for {what() if callable(what) else what}")
        time.sleep(0.02)


def can_mount():
    """Whether a program can be given a disk of its own: not in a chroot, nor wherever the system forbids it."""
    return subprocess.run((*OWN_MOUNTS, "true"), stderr=subprocess.DEVNULL).returncode == 0


def xdotool(*arguments):
    return subprocess.run(("xdotool", *arguments), capture_output=True, text=True).stdout.strip()


def screenshot(path):
    subprocess.run(("import", "-window", "root", path), check=True)


def _descendants(node):
    yield node
    for index in range(node.get_child_count()):
        child = node.get_child_at_index(index)
        if child:
            yield from _descendants(child)


def nodes(window):
    """All that a window with this title shows, as a screen reader finds it."""
    desktop = Atspi.get_desktop(0)
    for index in range(desktop.get_child_count()):
        program = desktop.get_child_at_index(index)
        for place in range(program.get_child_count() if program else 0):
            top = program.get_child_at_index(place)
            if top and top.get_name() == window and top.get_state_set().contains(Atspi.StateType.SHOWING):
                yield from _descendants(top)


def shown(window, role=None):
    texts = []
    try:
        for node in nodes(window):
            if (role is None or node.get_role_name() == role) and node.get_text_iface():
                texts.append(Atspi.Text.get_text(node, 0, -1))
    except GLib.Error:  # it changed meanwhile
        pass
    return texts


def listed():
    """The texts in the main window's list of dictations."""
    try:
        return [node.get_name() for node in nodes("Parlomo") if node.get_role_name() == "push button"]
    except GLib.Error:
        return []


PRESSED = ("push button", "menu item", "toggle button", "link", "check box", "switch", "combo box", "list item", "text",
           "entry")


def place_of(window, button):
    """The middle of a button on the screen, as its name is read out. None: there is no such button."""
    try:
        for node in nodes(window):
            if node.get_role_name() in PRESSED and node.get_name() == button:
                where = Atspi.Component.get_extents(node, Atspi.CoordType.SCREEN)
                return where.x + where.width // 2, where.y + where.height // 2
    except GLib.Error:  # it changed meanwhile
        pass
    return None


def press(window, button):
    """With the mouse. False: there is no such button."""
    place = place_of(window, button)
    if place:
        xdotool("mousemove", *map(str, place), "click", "1")
    return place is not None


def is_in_state(window, name, state):
    """As a screen reader tells it, such as "focused" and "pressed"."""
    try:
        return any(node.get_name() == name and node.get_state_set().contains(getattr(Atspi.StateType, state.upper()))
                   for node in nodes(window))
    except GLib.Error:  # it changed meanwhile
        return False


def focus_is_on(window, name):
    return is_in_state(window, name, "focused")


def copy_of(built, name="program"):
    """The program as people get it, in a folder of its own. `built`: the build's."""
    place = FOLDER / name
    subprocess.run(("cmake", "--install", pathlib.Path(built).parent, "--prefix", place), check=True,
                   stdout=subprocess.DEVNULL)
    return place


def on_date(clock):
    """Begins the command of a program whose clock is wrong, as "faketime -f" has it: what waits for a while goes on
    doing so."""
    # The address sanitizer would insist on being the first library that is loaded.
    options = "FAKETIME_DONT_FAKE_MONOTONIC=1", "ASAN_OPTIONS=verify_asan_link_order=0:detect_leaks=0"
    return "env", *options, "faketime", "-f", clock


class Program:
    """Parlomo, started and ready for dictations. With a `disk`, such as "50m", its data has one of that size.
    It shows its setup to a `new_user` only. `clock`: see `on_date`."""

    def __init__(self, folder, *arguments, wait=True, disk=None, clock=None, watched=True, new_user=False,
                 **environment):
        self.binary = pathlib.Path(folder) / "quillvox"
        is_portable = self.binary.with_name("quillvox.portable").exists()
        data = self.binary.with_name("QuillvoxData") if is_portable else DATA
        settings = data / "settings_store.json"
        if not (new_user or data.is_file() or settings.exists()):
            data.mkdir(parents=True, exist_ok=True)
            settings.write_text(json.dumps({"settings": SETTINGS}))
        self.log_file = open(FOLDER / f"quillvox-{len(started)}.log", "w+b")
        if watched:
            watch_indicator()
        self.began = time.monotonic()
        command = (*(on_date(clock) if clock else ()), self.binary, *arguments)
        if disk:
            kept = shutil.copy(settings, FOLDER)
            mount = 'mount -t tmpfs -o size="$0" tmpfs "$1" && cp "$2" "$1" && shift 2 && exec "$@"'
            command = (*OWN_MOUNTS, "sh", "-c", mount, disk, DATA, kept, *AS_ONESELF, *command)
        # WebKit's threads bring the sanitizer's search for leaks to a fall.
        environment.setdefault("ASAN_OPTIONS", "detect_leaks=0")
        self.process = start(command, stderr=self.log_file, env={**os.environ, **environment})
        if wait:
            wait_until("the dictation key", lambda: "Shortcuts initialized successfully" in self.log())
            self.start_took = time.monotonic() - self.began
            # Its window comes to the front by itself, and would take the focus from whatever is opened before.
            wait_until("its window", lambda: xdotool("getactivewindow", "getwindowname") in ("Parlomo", "Парломо"))

    def log(self):
        return pathlib.Path(self.log_file.name).read_text()

    def again(self, *arguments):
        """A second start, which acts on the running program."""
        return subprocess.run((self.binary, *arguments), capture_output=True, timeout=30).returncode

    def recogniser(self):
        """The process that makes text of speech; None: there is none now."""
        found = subprocess.run(("pgrep", "-P", str(self.process.pid), "-f", "transcribe-worker"), capture_output=True,
                               text=True).stdout.split()
        return int(found[0]) if found else None

    def end(self):
        """Asks it to end, as a logout does, and gives its exit status."""
        self.process.terminate()
        return self.process.wait(timeout=30)

    def kill(self):
        self.process.kill()
        self.process.wait()


def rows(query, *values, database="product-profile.sqlite3"):
    with sqlite3.connect(f"file:{DATA / database}?mode=ro", uri=True, timeout=10) as connection:
        return connection.execute(query, values).fetchall()


def indicator():
    """What the recording indicator says, or "" while there is none."""
    said = [text.strip() for text in shown("Recording", "status bar") if text.strip()]
    # What stands around a status has it, too, with all that is only drawn.
    around = [text for text in shown("Recording") if not any(status in text for status in said)]
    return " ".join(said + around).strip()


# It says some things for less than a second, so another process writes them down.
sayings = FOLDER / "indicator"
said_before = 0  # when the dictation key went down last


def watch_indicator():
    """Whoever starts the program by other means than `Program` begins with this."""
    if not sayings.exists():
        watcher = pathlib.Path(__file__).with_name("watch_indicator.py")
        start(("/usr/bin/python3", watcher), stdout=sayings.open("w"))


def _sayings():
    return sayings.read_text().splitlines() if sayings.exists() else []


def said():
    """What the indicator has said since the dictation key went down last."""
    return [text for text in _sayings()[said_before:] if text]


def wait_for_indicator(text, seconds=60):
    wait_until(lambda: f"the indicator to say “{text}”; it said {said()}", lambda: any(text in now for now in said()),
               seconds)


def speech(text=SENTENCE, voice="rms"):
    """A voice that says the text, as a sound file."""
    path = FOLDER / f"{abs(hash((text, voice)))}.wav"
    if not path.exists():
        subprocess.run(("flite", "-voice", voice, "-t", text, "-o", path), check=True)
    return path


def joined(*sounds):
    """One sound file of several, with a second between them."""
    path = FOLDER / f"{len(sounds)}-joined.wav"
    inputs = [part for sound in sounds for part in ("-i", sound)]
    parts = "".join(f"[{number}]aresample=16000,apad=pad_dur=1[p{number}];" for number in range(len(sounds)))
    names = "".join(f"[p{number}]" for number in range(len(sounds)))
    subprocess.run(("ffmpeg", "-y", "-nostdin", "-v", "error", *inputs, "-filter_complex",
                    f"{parts}{names}concat=n={len(sounds)}:v=0:a=1", path), check=True)
    return path


def say(sound, microphone="vmic"):
    """Returns when it was said."""
    subprocess.run(("paplay", f"--device={microphone}", sound), check=True)


def plug_in(name):
    """One more microphone, into which one can `say` something. Answers what unplugs it."""
    def load(module, *arguments):
        return subprocess.run(("pactl", "load-module", module, *arguments), check=True, capture_output=True,
                              text=True).stdout.strip()

    load("module-null-sink", f"sink_name={name}", "rate=48000")
    start(("parec", "-d", f"{name}.monitor", "--latency-msec=10", "--raw"), stdout=subprocess.DEVNULL)
    source = load("module-remap-source", f"master={name}.monitor", f"source_name={name}-source",
                  f"source_properties=device.description={name}")
    return lambda: subprocess.run(("pactl", "unload-module", source), check=True)


def begin_listening():
    """From now on, `said` answers what the indicator says."""
    global said_before
    said_before = len(_sayings())


def hold(key=KEY):
    begin_listening()
    key_down(key)


def let_go(key=KEY):
    key_up(key)


def tap(times=1):
    """Presses the key shortly: twice starts a dictation that goes on until the next press."""
    for _ in range(times):
        key_down(KEY)
        time.sleep(0.1)
        key_up(KEY)
        time.sleep(0.1)


class Window:
    """A program in front, whose field has the focus."""

    def __init__(self, title, *command):
        self.title = title
        self.process = start((*command,), stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        pid = str(self.process.pid)
        wait_until(command[0], lambda: xdotool("getactivewindow", "getwindowpid") == pid)
        wait_until("its field", self.has_field)

    def fields(self):
        return shown(self.title, "text")

    def has_field(self):
        return len(self.fields()) > 0

    def text(self):
        """What stands in the field now."""
        return "".join(self.fields())

    def words(self):
        """The same as it was said."""
        return words_of(self.text())

    def number(self):
        # The search fails when any window on the screen goes away meanwhile.
        search = ("search", "--onlyvisible", "--pid", str(self.process.pid))
        return wait_until(self.title, lambda: xdotool(*search).split())[-1]

    def to_front(self):
        window = self.number()
        xdotool("windowactivate", "--sync", window)
        # GTK hands the focus on to a window inside its own. A dictation that begins before has no certain target.
        wait_until("its focus", lambda: xdotool("getwindowfocus") == window != xdotool("getwindowfocus", "-f"))

    def end(self):
        self.process.send_signal(signal.SIGCONT)
        self.process.kill()
        self.process.wait()


def entry(title="Entry"):
    return Window(title, "zenity", "--entry", "--title", title)


class Copy:
    """What the user copied. The program that copied it lives as long as the clipboard is its own."""

    def __init__(self, content="mine", target="UTF8_STRING", selection="clipboard"):
        self.content = content.encode() if isinstance(content, str) else content
        self.target = target
        self.selection = selection
        self.process = start(("xclip", "-quiet", "-selection", selection, "-t", target), stdin=subprocess.PIPE,
                             stderr=subprocess.DEVNULL)
        self.process.stdin.write(self.content)
        self.process.stdin.close()
        wait_until("the copy", self.is_there)

    def is_there(self):
        return clipboard_data(self.target, self.selection) == self.content

    def still_owns(self):
        return self.process.poll() is None


def clipboard():
    return clipboard_data("UTF8_STRING").decode()


def clipboard_data(target, selection="clipboard"):
    return subprocess.run(("xclip", "-o", "-selection", selection, "-t", target), capture_output=True).stdout


def dictate(sound=None):
    """Holds the key, speaks once the indicator asks for it, and lets go."""
    hold()
    wait_for_indicator("Speak now")
    say(sound or speech())
    let_go()

