"""What the scripts beside this one paste with, and into what."""
import signal
import subprocess
import sys
import time

from program import FOLDER, start, wait_until, xdotool

PROBE = sys.argv[1]


class Window:
    """A program in front, whose field has the focus."""

    def __init__(self, *command, **options):
        self.process = start(command, stderr=subprocess.DEVNULL, **options)
        pid = str(self.process.pid)
        wait_until(command[0], lambda: xdotool("getactivewindow", "getwindowpid") == pid)
        subprocess.run((PROBE, "--await-field"), check=True, timeout=30)

    def end(self):
        self.process.send_signal(signal.SIGCONT)
        self.process.kill()
        self.process.wait()


class Entry(Window):  # GTK 3
    def __init__(self, *options):
        super().__init__("zenity", *(options or ("--entry",)), stdout=subprocess.PIPE, text=True)

    def text(self):
        xdotool("key", "Return")
        return self.process.communicate(timeout=30)[0].removesuffix("\n")

    def is_empty(self):
        return self.text() == ""


class Editor(Window):
    def __init__(self, program):
        self.file = FOLDER / f"{program}-{time.monotonic_ns()}.txt"
        self.file.touch()
        super().__init__(program, self.file)

    def text(self):
        before = self.file.stat().st_mtime_ns
        xdotool("key", "ctrl+s")
        wait_until("the file", lambda: self.file.stat().st_mtime_ns != before and self.file.stat().st_size > 0)
        time.sleep(0.2)
        return self.saved()

    def is_empty(self):
        xdotool("key", "ctrl+s")
        time.sleep(1)
        return self.saved() == ""

    def saved(self):
        with open(self.file, encoding="utf-8", newline="") as file:
            return file.read().removesuffix("\n")


class Probe:
    def __init__(self, *arguments):
        self.process = start((PROBE, *arguments), stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)

    def line(self):
        return self.process.stdout.readline().strip()

    def expect(self, *lines):
        for line in lines:
            answer = self.line()
            assert answer.split()[:1] == [line], f"{answer!r} in place of {line!r}"

    def paste(self):
        self.process.stdin.write("\n")
        self.process.stdin.flush()

    def expect_manual(self, *codes):
        answer = self.line()
        assert answer in [f"manual {code}" for code in codes], f"{answer!r} in place of manual {codes}"

    def end(self):
        self.process.terminate()
        assert self.process.wait(30) == 0
