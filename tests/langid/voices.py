#!/usr/bin/python3
"""The language library as the program ships it names what voices speak that its last layer never heard: those of
Debian's asterisk-prompt packages. It shows nothing but its functions.

    voices.py FOLDER-OF-THE-PROGRAM NAME-LANGUAGE [--all]
"""
import collections
import pathlib
import re
import subprocess
import sys
import tempfile

SOUNDS = pathlib.Path("/usr/share/asterisk/sounds")
VOICES = {"es": "es/**/*.gsm", "fr": "fr/**/*.gsm", "it": "it_IT_f_Menardi/**/*.gsm"}
RATE = 8000
SHORTEST = 2 * 1650  # bytes of two seconds
EACH = 25  # recordings of each voice, unless all are wanted

folder, program = pathlib.Path(sys.argv[1], "langid"), sys.argv[2]
library = folder / "libzembrin.so"

names = subprocess.run(["nm", "-D", "--defined-only", library], stdout=subprocess.PIPE, check=True, text=True).stdout
shown = {line.split()[-1] for line in names.splitlines()}
header = re.sub(r"/\*.*?\*/", "", (folder / "zembrin.h").read_text(), flags=re.S)
declared = set(re.findall(r"\b(zembrin_\w+)\(", header))
assert len(declared) == 9 and shown == declared, shown ^ declared

if not (folder / "zembrin.bin").exists():
    print("There is no image, as the speech model couldn't be fetched")
    sys.exit(77)


def recordings(spoken):
    """Those that say enough, as the program takes them."""
    files = [file for file in sorted(SOUNDS.glob(VOICES[spoken])) if file.stat().st_size > SHORTEST]
    if "--all" not in sys.argv:
        files = files[::len(files) // EACH]
    for number, file in enumerate(files):
        samples = work / f"{spoken}-{number}"
        subprocess.run(["ffmpeg", "-nostdin", "-v", "error", "-i", file, "-f", "f32le", samples], check=True)
        yield samples


right = total = 0
with tempfile.TemporaryDirectory() as name:
    work = pathlib.Path(name)
    for spoken in VOICES:
        heard = subprocess.run([program, library, folder / "zembrin.bin", str(RATE), *recordings(spoken)],
                               stdout=subprocess.PIPE, check=True, text=True).stdout.split()
        print(f"{spoken}: {len(heard)} recordings, heard as", dict(collections.Counter(heard)), flush=True)
        right += heard.count(spoken)
        total += len(heard)
print(f"{100 * right / total:.0f} % are right")
sys.exit(right < 0.9 * total)
