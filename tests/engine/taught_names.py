#!/usr/bin/python3
"""Somebody has taught the program 40 names, and says each in a sentence. Nine of ten must be written right.

    taught_names.py FOLDER-OF-THE-PROGRAM
"""
import pathlib
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from voices import hear

_, *lines = pathlib.Path(__file__).with_suffix(".tsv").read_text().splitlines()
table = [line.split("\t") for line in lines]
names = [name for _, name, _ in table]
texts = hear(pathlib.Path(sys.argv[1]), [(voice, said) for voice, _, said in table], names)
wrong = [(name, text) for name, text in zip(names, texts, strict=True) if name not in text]
for name, text in wrong:
    print(f"{name}: {text}")
print(f"{len(wrong)} of {len(names)} names are wrong")
sys.exit(len(names) != 40 or len(wrong) > 4)
