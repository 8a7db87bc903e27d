#!/usr/bin/python3
"""Music is quieter while the user speaks, and afterwards as loud as before, whatever happens to the program.

    desktop.py --sound -- quiet_playback.py FOLDER-OF-THE-PROGRAM
"""
import re
import sys
import wave

from program import *


def play(name):
    player = start(("paplay", f"--client-name={name}", music))
    wait_until(name, lambda: name in streams())
    return player


def set_volume(name, volume):
    subprocess.run(("pactl", "set-sink-input-volume", streams()[name][0], f"{volume}%"), check=True)


def streams():
    text = subprocess.run(("pactl", "list", "sink-inputs"), capture_output=True, text=True).stdout
    found = re.findall(r"Sink Input #(\d+).*?Volume:.*?/ +(\d+)%.*?application.name = \"(.*?)\"", text, re.DOTALL)
    return {name: (stream, int(volume)) for stream, volume, name in found}


def is_at(volume, name="music"):
    wait_until(lambda: f"{volume} %; now {streams()}", lambda: streams()[name][1] == volume, 10)


music = FOLDER / "music.wav"
with wave.open(str(music), "wb") as file:
    file.setparams((1, 2, 8000, 0, "NONE", ""))
    file.writeframes(bytes(2 * 8000 * 300))

# PulseAudio then remembers how loud a player was, as PipeWire does anyway.
subprocess.run(("pactl", "load-module", "module-stream-restore"), capture_output=True)

program = Program(sys.argv[1])
play("music")
radio = play("radio")
set_volume("music", 50)
set_volume("radio", 50)
hold()
is_at(29)  # a fifth of the amplitude
is_at(29, "radio")
set_volume("radio", 40)
let_go()
is_at(50)
is_at(40, "radio")  # as the user wanted it

# The radio is switched off while the user speaks, and on again later.
of_program = ("pgrep", "--parent", str(program.process.pid), "--full", "quiet-playback")
for _ in range(2):
    wait_until("the end", lambda: not indicator())
    hold()
    is_at(23, "radio")
    radio.kill()
    wait_until("silence", lambda: "radio" not in streams())
    let_go()
    wait_until("the end", lambda: not indicator() and subprocess.run(of_program).returncode == 1)
    radio = play("radio")
    is_at(40, "radio")

hold()
is_at(29)
program.kill()
let_go()
is_at(50)
