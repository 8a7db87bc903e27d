#!/usr/bin/python3
"""The sounds of a recording are heard as the settings have them: their theme, how loud, and where.

    desktop.py --sound -- cue_sounds.py FOLDER-OF-THE-PROGRAM
"""
import array
import sys
import wave

from console import Core
from program import *

sinks = ("desk", "headset")
for sink in sinks:
    subprocess.run(("pactl", "load-module", "module-null-sink", f"sink_name={sink}",
                    f"sink_properties=device.description={sink.capitalize()}"), check=True, capture_output=True)
subprocess.run(("pactl", "set-default-sink", "desk"), check=True)

DATA.mkdir(parents=True, exist_ok=True)
core = Core(sys.argv[1])


def hear(kind="start"):
    """What each sink plays meanwhile."""
    listening = {sink: start(("parec", "-d", f"{sink}.monitor", "--format=s16le", "--rate=32000", "--channels=1",
                              "--latency-msec=10"), stdout=open(FOLDER / sink, "wb")) for sink in sinks}
    for sink in sinks:
        wait_until(f"the monitor of {sink}", lambda: (FOLDER / sink).stat().st_size)
    assert core.repair("play_test_sound", soundType=kind) == (True, None)
    time.sleep(0.5)
    heard = {}
    for sink, listener in listening.items():
        listener.kill()
        listener.wait()
        samples = array.array("h", (FOLDER / sink).read_bytes()[:-1 if (FOLDER / sink).stat().st_size % 2 else None])
        loud = [sample for sample in samples if abs(sample) > 100]
        heard[sink] = (max(map(abs, samples)), len(loud) / 32000)
    return heard


def change(name, **value):
    assert core.repair(name, **value) == (True, None)


marimba = hear()
assert 5000 < marimba["desk"][0] < 16000 and marimba["headset"][0] == 0, marimba
change("change_audio_feedback_volume_setting", volume=0.25)
quiet = hear()
assert 0.2 < quiet["desk"][0] / marimba["desk"][0] < 0.3, (quiet, marimba)
change("change_audio_feedback_volume_setting", volume=1)

change("change_sound_theme_setting", theme="pop")
pop = hear()
assert pop["desk"][0] > 3000 and pop["desk"][1] < 0.8 * marimba["desk"][1], (pop, marimba)

change("change_sound_theme_setting", theme="custom")
assert core.repair("check_custom_sounds") == (True, {"start": False, "stop": False})
assert hear()["desk"][0] == 0
with wave.open(str(DATA / "custom_stop.wav"), "wb") as file:
    file.setparams((2, 2, 44100, 0, "NONE", ""))
    file.writeframes(array.array("h", [20000, 20000] * 200 + [0, 0] * 200).tobytes() * 50)
assert core.repair("check_custom_sounds") == (True, {"start": False, "stop": True})
own = hear("stop")
assert own["desk"][0] > 15000, own

done, devices = core.repair("get_available_output_devices")
assert done and [device["name"] for device in devices if device["is_default"]] == ["Default", "Desk"], devices
change("set_selected_output_device", deviceName="Headset")
elsewhere = hear("stop")
assert elsewhere["desk"][0] == 0 and elsewhere["headset"][0] > 15000, elsewhere
change("set_selected_output_device", deviceName="One that is gone")
assert hear("stop")["desk"][0] > 15000
core.end()
