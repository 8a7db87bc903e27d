#!/usr/bin/env python3
"""Runs a command on a desktop of its own and ends everything afterwards.

    desktop.py [--sound | --pipewire] [--wayland | --no-window-manager] [--layout us,ru] [--size 1280x800] -- COMMAND...

The command finds a display with a window manager, a session bus, the accessibility bus, an empty home folder and,
with --sound, a sound server whose default source "testmic" hears whatever is played into the sink "vmic":

    paplay --device=vmic speech.wav

With --pipewire the same is PipeWire's, where that is installed.

With --wayland it is a Wayland session of GNOME's compositor, where X11 programs run, too. "portal.py" plays the rest of
the desktop there, and the user's hands: no program hears the keys of xdotool.

Everything lies on free numbers and in a temporary folder, so any number of these run side by side. The folder is
in QUILLVOX_TEST_FOLDER. The exit status is the command's.
"""
import argparse
import os
import pathlib
import shutil
import signal
import subprocess
import sys
import tempfile
import time

SCREEN_DEPTH = 24
# What tells programs how the desktop is on which the tests were started: its language, scale, input method.
OWN_DESKTOP = (
    "XDG_", "DBUS_", "PULSE_", "PIPEWIRE_", "WAYLAND_", "SESSION_MANAGER",
    "AT_SPI", "GTK_", "GDK_", "XMODIFIERS", "LANGUAGE",
)


class Desktop:
    def __init__(self, options):
        self.options = options
        self.folder = tempfile.mkdtemp(prefix="quillvox-desktop-")
        self.helpers = []
        self.environment = {name: value for name, value in os.environ.items() if not name.startswith(OWN_DESKTOP)}
        home = os.path.join(self.folder, "home")
        runtime = os.path.join(self.folder, "run")
        os.mkdir(home, 0o700)
        os.mkdir(runtime, 0o700)
        self.environment.update(
            HOME=home,
            XDG_RUNTIME_DIR=runtime,
            QUILLVOX_TEST_FOLDER=self.folder,
            PYTHONPATH=os.path.dirname(os.path.abspath(__file__)),  # tests import what lies here
            GDK_BACKEND="x11",
            LC_ALL="C.UTF-8",
            NO_AT_BRIDGE="0",
            GSETTINGS_BACKEND="memory",  # what the desktop remembers, such as that somebody reads its windows
            LIBGL_ALWAYS_SOFTWARE="1",
            LP_NUM_THREADS="1",  # for each page; the tests beside this one want to draw, too
        )

    def start(self, *command, **options):
        log = open(os.path.join(self.folder, os.path.basename(command[0]) + ".log"), "ab")
        options.setdefault("stdout", log)
        process = subprocess.Popen(
            command, env=self.environment, stderr=log, stdin=subprocess.DEVNULL, start_new_session=True, **options
        )
        self.helpers.append(process)
        return process

    def wait_until(self, what, works, seconds=30):
        end = time.monotonic() + seconds
        while not works():
            if time.monotonic() > end:
                raise RuntimeError(f"{what} did not start within {seconds} s")
            time.sleep(0.02)

    def answers(self, *command):
        return (
            subprocess.run(
                command, env=self.environment, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL
            ).returncode
            == 0
        )

    def start_display(self):
        reader, writer = os.pipe()
        self.start(
            "Xvfb", "-displayfd", str(writer), "-screen", "0", f"{self.options.size}x{SCREEN_DEPTH}",
            "-nolisten", "tcp", "-noreset", pass_fds=[writer],
        )
        os.close(writer)
        with os.fdopen(reader) as answer:
            number = answer.readline().strip()
        if not number:
            raise RuntimeError("no display could be started")
        self.environment["DISPLAY"] = ":" + number
        if self.options.layout:
            subprocess.run(["setxkbmap", "-layout", self.options.layout], env=self.environment, check=True)
        # With the first key that a program sends, the server tells of a new keyboard. A window manager then takes its
        # shortcuts anew, and could miss that very key.
        subprocess.run(["xdotool", "key", "Shift_L"], env=self.environment, check=True)

    def start_compositor(self):
        self.environment["XDG_CURRENT_DESKTOP"] = "GNOME"
        del self.environment["GDK_BACKEND"]
        found = os.path.join(self.folder, "displays")
        self.start(
            "mutter", "--wayland", "--headless", "--virtual-monitor", self.options.size,
            "--", "sh", "-c", f"env -0 >{found}.new && mv {found}.new {found} && exec sleep infinity",
        )
        self.wait_until("the compositor", lambda: os.path.exists(found))
        with open(found) as variables:
            named = dict(variable.split("=", 1) for variable in variables.read().split("\0") if variable)
        self.environment.update({name: named[name] for name in ("DISPLAY", "XAUTHORITY", "WAYLAND_DISPLAY")})

    def start_portal(self):
        self.start("/usr/bin/python3", os.path.join(self.environment["PYTHONPATH"], "portal.py"))
        self.wait_for_service("test.User")

    def wait_for_service(self, name):
        self.wait_until(name, lambda: self.answers("gdbus", "wait", "--session", "--timeout=1", name))

    def start_bus(self):
        bus = self.start("dbus-daemon", "--session", "--nofork", "--print-address=1", stdout=subprocess.PIPE)
        self.environment["DBUS_SESSION_BUS_ADDRESS"] = bus.stdout.readline().decode().strip()

    def start_window_manager(self):
        self.start("openbox")
        check = ("xprop", "-root", "_NET_SUPPORTING_WM_CHECK")

        def running():
            answer = subprocess.run(check, env=self.environment, capture_output=True, text=True).stdout
            return "window id" in answer

        self.wait_until("the window manager", running)

    def start_accessibility(self):
        # Programs decide at their own start whether to speak accessibility, so the bus comes first.
        self.start("/usr/libexec/at-spi-bus-launcher", "--launch-immediately")
        if self.options.wayland:
            return self.wait_for_service("org.a11y.Bus")
        check = ("xprop", "-root", "AT_SPI_BUS")

        def running():
            answer = subprocess.run(check, env=self.environment, capture_output=True, text=True).stdout
            return "=" in answer

        self.wait_until("the accessibility bus", running)

    def start_sound(self):
        socket = os.path.join(self.folder, "pulse.socket")
        devices = (
            ("module-null-sink", "sink_name=vmic", "rate=48000"),
            ("module-remap-source", "master=vmic.monitor", "source_name=testmic"),
        )
        if self.options.pipewire:
            socket = os.path.join(self.environment["XDG_RUNTIME_DIR"], "pulse/native")
            for program in ("pipewire", "wireplumber", "pipewire-pulse"):
                self.start(program)
        else:
            self.start(
                "pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1", "--disable-shm=yes",
                "-L", f"module-native-protocol-unix socket={socket} auth-anonymous=1",
            )
        self.environment["PULSE_SERVER"] = "unix:" + socket
        self.wait_until("the sound server", lambda: self.answers("pactl", "info"))
        for device in devices:
            self.wait_until(device[0], lambda: self.answers("pactl", "load-module", *device))
        subprocess.run(["pactl", "set-default-source", "testmic"], env=self.environment, check=True)
        # An idle null sink works in steps of two seconds; a permanent listener keeps it at 10 ms. The first sound
        # comes when the step that was under way has ended.
        listen = ("parec", "-d", "vmic.monitor", "--latency-msec=10", "--raw")
        self.start(*listen, stdout=subprocess.DEVNULL)
        first = self.start(*listen, stdout=subprocess.PIPE)
        if not first.stdout.read(1):
            raise RuntimeError("the sound server plays nothing")
        first.terminate()

    def run(self, command):
        if self.options.wayland:
            self.start_bus()
            self.start_compositor()
            self.start_portal()
        else:
            self.start_display()
            self.start_bus()
            if self.options.window_manager:
                self.start_window_manager()
        self.start_accessibility()
        if self.options.sound or self.options.pipewire:
            self.start_sound()
        return subprocess.run(command, env=self.environment).returncode

    def end(self):
        for process in reversed(self.helpers):
            for number in (signal.SIGTERM, signal.SIGKILL):
                try:
                    os.killpg(process.pid, number)
                except ProcessLookupError:
                    pass
                try:
                    process.wait(timeout=2)
                    break
                except subprocess.TimeoutExpired:
                    pass
        self.end_leftovers()
        shutil.rmtree(self.folder, ignore_errors=True)

    def end_leftovers(self):
        """What a command that was stopped had started."""
        for environment in pathlib.Path("/proc").glob("[0-9]*/environ"):
            try:
                if self.folder.encode() in environment.read_bytes():
                    os.kill(int(environment.parent.name), signal.SIGKILL)
            except OSError:  # it ended, or is somebody else's
                pass


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--sound", action="store_true")
    parser.add_argument("--pipewire", action="store_true")
    parser.add_argument("--wayland", action="store_true")
    parser.add_argument("--no-window-manager", dest="window_manager", action="store_false")
    parser.add_argument("--layout")
    parser.add_argument("--size", default="1280x800")
    parser.add_argument("command", nargs=argparse.REMAINDER)
    options = parser.parse_args()
    command = options.command[1:] if options.command[:1] == ["--"] else options.command
    if not command:
        parser.error("no command given")
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(143))
    desktop = Desktop(options)
    try:
        status = desktop.run(command)
    finally:
        desktop.end()
    sys.exit(status if status >= 0 else 128 - status)


if __name__ == "__main__":
    main()
