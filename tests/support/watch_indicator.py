"""Prints whatever the recording indicator says, a line for each change."""
import time

from program import indicator

before = ""
while True:
    now = indicator()
    if now != before:
        print(now, flush=True)
    before = now
    time.sleep(0.03)
