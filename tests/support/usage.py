"""What running programs take from the machine."""
import pathlib
import re
import subprocess
import time
from typing import NamedTuple


class Usage(NamedTuple):
    descriptors: int
    threads: int
    megabytes: float  # that they have written and nobody shares

    def is_like(self, before, growth=1.1, threads=2):
        return (self.descriptors <= before.descriptors + 2 and self.threads <= before.threads + threads
                and self.megabytes <= growth * before.megabytes)


def usage(*processes):
    descriptors = threads = kilobytes = 0
    for place in (pathlib.Path("/proc", str(process)) for process in processes):
        descriptors += len(list((place / "fd").iterdir()))
        threads += len(list((place / "task").iterdir()))
        kilobytes += int(re.search(r"Private_Dirty: +(\d+) kB", (place / "smaps_rollup").read_text())[1])
    return Usage(descriptors, threads, kilobytes / 1024)


def children(process, name):
    found = subprocess.run(("pgrep", "-P", str(process), name), capture_output=True, text=True).stdout
    return [int(child) for child in found.split()]


def wakings(process, seconds=2):
    """How often in a second its threads wake up, but for the first, which answers screen readers and tests."""
    def count():
        threads = [thread for thread in pathlib.Path("/proc", str(process), "task").iterdir()
                   if thread.name != str(process)]
        return {thread: int(re.search(r"\bvoluntary\w*:\s*(\d+)", (thread / "status").read_text())[1])
                for thread in threads}

    before = count()
    time.sleep(seconds)
    return sum(times - before.get(thread, 0) for thread, times in count().items()) / seconds
