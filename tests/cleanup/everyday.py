#!/usr/bin/python3
"""Cleans what the speech model makes of everyday sentences, as people dictate them in mails, chats, notes and lists.

    everyday.py FOLDER-OF-THE-PROGRAM [--hear | --keep]

everyday.tsv has for each one the voice, what it says, and what a careful writer would have written (where that isn't
the same; "¶" is a new line). Its last column is what the model heard: "--hear" speaks all sentences and lets the
model hear them anew, "--keep" also writes the column. A text that the clean-up takes no nearer to the writer's is a
failure, and so is one that was heard right, had something to clean and isn't the writer's in the end.
"""
import argparse
import pathlib
import re
import subprocess
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from voices import hear
from words import distance, words_of

TABLE = pathlib.Path(__file__).with_name("everyday.tsv")


def pieces(text):
    """Its words and marks. The first capital is one for itself: it's right whatever the word is."""
    return [text[:1].isupper(), *re.findall(r"\w+(?:['’]\w+)*|\n+|[^\w\s]", text[:1].lower() + text[1:])]


def bare(text):
    """Without what a recogniser may well write in another way."""
    return [str(piece).lower().replace("ё", "е") for piece in pieces(text) if piece != ","]


def fault(said, written, heard, cleaned):
    wanted = (written or said).replace("¶", "\n")
    before, after = (distance(pieces(text), pieces(wanted)) for text in (heard, cleaned))
    if cleaned != heard and after >= before:
        return "is no better"
    if written and words_of(heard) == words_of(said) and bare(cleaned) != bare(wanted):
        return f"should be {written}"
    return None


parser = argparse.ArgumentParser()
parser.add_argument("program", type=pathlib.Path)
either = parser.add_mutually_exclusive_group()
either.add_argument("--hear", action="store_true")
either.add_argument("--keep", action="store_true")
options = parser.parse_args()

header, *lines = TABLE.read_text().splitlines()
table = [(line.split("\t") + [""] * 4)[:4] for line in lines]
if options.hear or options.keep:
    table = [[*row[:3], heard] for row, heard in zip(table, hear(options.program, [row[:2] for row in table]), strict=True)]
if options.keep:
    TABLE.write_text("\n".join([header, *map("\t".join, table)]) + "\n")

texts = "".join(row[3] + "\n" for row in table)
results = subprocess.run((options.program / "cleanup-steps", "--result"), input=texts, stdout=subprocess.PIPE,
                         check=True, text=True).stdout.splitlines()
faults = changed = 0
for (_, said, written, heard), line in zip(table, results, strict=True):
    cleaned = line.replace("\\n", "\n")
    changed += cleaned != heard
    if trouble := fault(said, written, heard, cleaned):
        faults += 1
        print(f"{heard}\n    became {line}\n    which {trouble}")
print(f"{len(table)} texts, {changed} changed, {faults} faults")
sys.exit(faults > 0 or len(table) < 200)
