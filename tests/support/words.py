"""Compares texts by their words. For /usr/bin/python3, which has Debian's num2words."""
import difflib
import pathlib
import re

from num2words import num2words

# A voice says them so that they are recognised.
SENTENCES = pathlib.Path(__file__).with_name("sentences.txt").read_text().splitlines()
# Where two ways to write the same are both right.
SPELLINGS = {
    "black list": "blacklist",
    "can not": "cannot",
    "file name": "filename",
    "mail box": "mailbox",
    "mister": "mr",
    "re record": "rerecord",
    "touch tone": "touchtone",
    "voice mail": "voicemail",
}


def words_of(text):
    """The words of an English or Russian text as they are said: without capitals, signs and figures."""
    text = text.lower().replace("’", "'").replace("ё", "е")
    language = "ru" if re.search("[а-я]", text) else "en"
    text = re.sub(r"\d+", lambda figures: f" {num2words(figures[0], lang=language)} ", text)
    text = " ".join(re.findall(r"[^\W_]+(?:'[^\W_]+)*", text))
    text = re.sub(r"\b([a-z]) (?=[a-z]\b)", r"\1", text)  # letters, as in "U S A"
    for one, other in SPELLINGS.items():
        text = re.sub(rf"\b{one}\b", other, text)
    return text


def distance(one, other):
    """Words, or other pieces of texts, to change, insert or leave out."""
    row = list(range(len(other) + 1))
    for i, piece in enumerate(one, 1):
        last, row[0] = row[0], i
        for j, another in enumerate(other, 1):
            last, row[j] = row[j], min(row[j] + 1, row[j - 1] + 1, last + (piece != another))
    return row[-1]


def sentence_in(text, sentences=SENTENCES):
    """The one of the sentences that it is, but for a word that was misheard on a busy machine; otherwise its words."""
    words = words_of(text)
    return next(iter(difflib.get_close_matches(words, sentences, 1, 0.85)), words)
