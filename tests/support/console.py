"""All that is behind the program's windows, and the commands that its pages call.

For scripts that run under "desktop.py --sound".
"""
import json
import pathlib
import queue
import subprocess
import threading

from program import say, speech, wait_until


class Core:
    def __init__(self, folder, log=subprocess.DEVNULL, through=()):
        self.process = subprocess.Popen((*through, pathlib.Path(folder) / "core-console"), stdin=subprocess.PIPE,
                                        stdout=subprocess.PIPE, stderr=log, text=True)
        self.answers = queue.SimpleQueue()
        threading.Thread(target=self._read, daemon=True).start()

    def _read(self):
        for line in self.process.stdout:
            if line[0] in "+-":  # the others are events, which nobody may leave lying in the pipe
                self.answers.put(line)

    def begin(self, name, window="main", /, **arguments):
        print(window, name, json.dumps(arguments), file=self.process.stdin, flush=True)

    def finish(self):
        """Whether the command went well, and its answer."""
        sign, _, body = self.answers.get(timeout=120).split(" ", 2)
        return sign == "+", json.loads(body)

    def call(self, name, /, **arguments):
        self.begin(name, **arguments)
        return self.finish()

    def repair(self, name, /, **arguments):
        """The same with a command that no window may call."""
        self.begin(name, "anyone", **arguments)
        return self.finish()

    def to_front(self, yes=True):
        """The user works in the main window now, or no longer."""
        print("front", "yes" if yes else "no", file=self.process.stdin, flush=True)

    def names(self):
        """Of all commands."""
        print("names", file=self.process.stdin, flush=True)
        return self.finish()[1]

    def choose(self, file):
        """What its file dialogs answer from now on."""
        print("choose", file, file=self.process.stdin, flush=True)

    def state(self):
        return self.call("product_snapshot")[1]

    def search(self, text, limit=50):
        done, page = self.call("query_history", query={"search": text, "limit": limit})
        assert done, page
        return page["entries"]

    def begin_dictation(self):
        """Answers its token, once one can speak."""
        wait_until("the speech model", lambda: self.state()["preparation"]["phase"] == "ready")
        done, token = self.call("begin_dictation", style="HandsFree")
        assert done, token
        wait_until("the microphone", lambda: self.state()["capture"]["phase"] == "quiet")
        return token

    def dictate(self, text="good morning"):
        """Answers the identifier of its text, once that is in the history."""
        before = {entry["id"] for entry in self.search("", 100)}
        token = self.begin_dictation()
        say(speech(text))
        assert self.call("stop_capture", token=token)[0]
        return wait_until("the text", lambda: {entry["id"] for entry in self.search("", 100)} - before).pop()

    def kill(self):
        self.process.kill()
        self.process.wait()

    def end(self):
        self.process.stdin.close()
        assert self.process.wait(timeout=30) == 0
