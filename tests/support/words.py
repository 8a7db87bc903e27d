"""Compares texts by their words."""
import re

SMALL = ("zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen "
         "seventeen eighteen nineteen").split()
TENS = "twenty thirty forty fifty sixty seventy eighty ninety".split()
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


def in_words(number):
    if number < 20:
        return SMALL[number]
    if number < 100:
        return TENS[number // 10 - 2] + (" " + SMALL[number % 10] if number % 10 else "")
    if number < 1000:
        return SMALL[number // 100] + " hundred" + (" " + in_words(number % 100) if number % 100 else "")
    return " ".join(SMALL[int(digit)] for digit in str(number))


def words_of(text):
    """The words of a text as they are said: without capitals, signs and figures."""
    text = re.sub(r"\d+", lambda found: f" {in_words(int(found[0]))} ", text.lower())
    text = " ".join(re.findall(r"[^\W_]+(?:'[^\W_]+)*", text.replace("’", "'")))
    text = re.sub(r"\b(\w) (?=\w\b)", r"\1", text)  # letters, as in "U S A"
    for one, other in SPELLINGS.items():
        text = re.sub(rf"\b{one}\b", other, text)
    return text
