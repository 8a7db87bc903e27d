#!/usr/bin/python3
"""Writes setup/language/english_words.txt: what each English word can be in a sentence.

Takes Debian's packages wordnet-base, scowl and link-grammar-dictionaries-en. The result is kept with the
sources, so this runs only when the list is to change. A line is a word and its letters, in this order:

  f  an adverb of time, as in "she often goes"     m  a noun that isn't counted, as "money"
  i  a noun whose plural is the same, as "sheep"   n  a noun
  j  an adjective                                  v  a verb
  g  a given name that could be taken for a plural, as "James"
  x  none of these: forms such as "went", and all the small words
  c  it begins with a capital more often than not, as "john" and "monday"
"""
import re
import sys
from pathlib import Path

SHARE = Path(sys.argv[1] if len(sys.argv) > 1 else "/usr/share")
RESULT = Path(__file__).with_name("english_words.txt")

FREQUENCY = """always customarily daily hourly monthly never nightly often only ordinarily seldom sometimes
    usually""".split()
SAME_PLURAL = """aircraft barracks bison cannon caribou chassis cod corps crossroads deer electronics elk dice
    fish gallows goldfish grouse haddock halibut headquarters hertz hovercraft innings jellyfish mackerel means
    media moose offspring pike plaice reindeer salmon series sheep shellfish shrimp spacecraft species squid
    starfish steelworks swine trout tuna turbot watercraft waterworks whereabouts yen""".split()
# Whatever else they can be, in a dictation they stand beside the verb.
AUXILIARIES = """am are be been being can could did do does done had has have is may might must ought shall should
    was were will would""".split()
BY_HAND = {"go": "nv", "news": "mnv", "media": "ijn", "percent": "mn", "mar": "v"}


def lines(path):
    return path.read_text("latin-1").split("\n")


def plain(words):
    """Only what is written in small letters: no names, no phrases."""
    return {word for word in words if re.fullmatch("[a-z]+", word)}


def spelling_list(kinds, largest):
    """The words of English, in any of its spellings, up to a size: the smaller, the commoner."""
    return {word
            for path in sorted((SHARE / "dict/scowl").iterdir())
            if re.fullmatch(f"(english|american|british(_z)?|canadian|australian|variant_1)-({kinds})", path.stem)
            and int(path.suffix[1:]) <= largest
            for word in lines(path)}


def wordnet(part):
    """The data files have the words as they are written; the index has all in small letters."""
    entries = (line.split(" ") for line in lines(SHARE / "wordnet" / f"data.{part}") if line[:1].isdigit())
    return plain(re.sub(r"\(.*", "", entry[4 + 2 * i]) for entry in entries for i in range(int(entry[3], 16)))


def grammar(pattern):
    folder = SHARE / "link-grammar/en/words"
    return {line.split(".")[0] for path in folder.glob(pattern) for line in lines(path)}


def main():
    known = spelling_list("words", 70)
    letters = {}
    for letter, words in [
            ("f", set(FREQUENCY)),
            ("i", set(SAME_PLURAL)),
            ("j", wordnet("adj") & known),
            ("m", plain(grammar("words.n.3*") - grammar("words.n.1*")) & wordnet("noun") & known),
            ("n", wordnet("noun") & known | set(SAME_PLURAL)),
            ("v", wordnet("verb") & known)]:
        for word in words:
            letters[word] = letters.get(word, "") + letter
    letters.update(BY_HAND)

    given_names = {name.lower() for name in grammar("entities.given*")}
    common = plain(word.lower() for word in spelling_list("words|upper", 50))
    for word in common - given_names | set(AUXILIARIES):
        letters.setdefault(word, "x")
    for name in plain(name for name in given_names if name.endswith("s")):
        letters.setdefault(name, "g")
    for word in AUXILIARIES:
        letters[word] = "x"

    # Names, unless they are among the commonest words, as "will" and "may" are.
    names = given_names | {word.lower() for word in spelling_list("upper", 70)}
    for word in letters.keys() & names - spelling_list("words", 10) - set(AUXILIARIES):
        letters[word] = letters[word].replace("x", "") + "c"

    RESULT.write_text("".join(f"{word} {letters[word]}\n" for word in sorted(letters)))


main()
