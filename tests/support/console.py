"""All that is behind the program's windows, and the commands that its pages call.

For scripts that run under "desktop.py --sound".
"""
import json
import pathlib
import queue
import subprocess
import threading


class Core:
    def __init__(self, folder, log=subprocess.DEVNULL):
        self.process = subprocess.Popen(pathlib.Path(folder) / "core-console", stdin=subprocess.PIPE,
                                        stdout=subprocess.PIPE, stderr=log, text=True)
        self.answers = queue.SimpleQueue()
        threading.Thread(target=self._read, daemon=True).start()

    def _read(self):
        for line in self.process.stdout:
            if line[0] in "+-":  # the others are events, which nobody may leave lying in the pipe
                self.answers.put(line)

    def begin(self, name, **arguments):
        print("main", name, json.dumps(arguments), file=self.process.stdin, flush=True)

    def finish(self):
        """Whether the command went well, and its answer."""
        sign, _, body = self.answers.get(timeout=120).split(" ", 2)
        return sign == "+", json.loads(body)

    def call(self, name, **arguments):
        self.begin(name, **arguments)
        return self.finish()

    def choose(self, file):
        """What its file dialogs answer from now on."""
        print("choose", file, file=self.process.stdin, flush=True)

    def search(self, text, limit=50):
        done, page = self.call("query_history", query={"search": text, "limit": limit})
        assert done, page
        return page["entries"]

    def kill(self):
        self.process.kill()
        self.process.wait()

    def end(self):
        self.process.stdin.close()
        assert self.process.wait(timeout=30) == 0
