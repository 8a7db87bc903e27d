#!/usr/bin/python3
"""The user sees that their microphone hears nothing, chooses another one, and the next dictation hears that one.

    desktop.py --sound -- choose_microphone.py FOLDER-OF-THE-PROGRAM
"""
import sys

from program import *
from program import nodes


def choose(*names):
    for name in names:
        wait_until(name, lambda: press("Parlomo", name))


def level():
    """What the meter shows, of 32."""
    meters = [node.get_value_iface() for node in nodes("Parlomo") if node.get_name() == "Signal level"]
    return max([Atspi.Value.get_current_value(meter) for meter in meters if meter] or [0])


unplug = plug_in("Studio")
long_speech = speech(" ".join([SENTENCE] * 20))  # until it is heard

# Some desktops prefer what the loudspeaker plays. That is no microphone.
subprocess.run(("pactl", "set-default-source", "vmic.monitor"), check=True)

program = Program(sys.argv[1])
choose("Settings", "Microphone & sound", "Check")
wait_until("the one in use", lambda: "Current input · Remapped" in " ".join(shown("Parlomo")))
wait_until("the question", lambda: "Say a few words" in " ".join(shown("Parlomo")))
voice = start(("paplay", "--device=Studio", speech()))
time.sleep(1)
assert level() == 0, "the other microphone hears it"
voice.wait()
voice = start(("paplay", "--device=vmic", long_speech))
wait_until("its level", lambda: level() > 10)
voice.kill()
choose("Input device", "Studio")
wait_until("the choice", lambda: '"selected_microphone":"Studio"' in (DATA / "settings_store.json").read_text())
choose("Check")
voice = start(("paplay", "--device=Studio", long_speech))
wait_until("the level", lambda: level() > 10)
if len(sys.argv) > 2:
    screenshot(sys.argv[2])
voice.kill()
window = entry()
hold()  # which ends the test
wait_for_indicator("Speak now")
say(speech(), "Studio")
let_go()
wait_until("the text", lambda: window.words() == SENTENCE)

# It is unplugged: no other one listens in its place, and the settings say which is missing.
unplug()
hold()
wait_for_indicator("No Microphone Found")
let_go()
window.end()
wait_until("the missing one", lambda: "Studio (unavailable)" in " ".join(shown("Parlomo")))
assert program.end() == 0
