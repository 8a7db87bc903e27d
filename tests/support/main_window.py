"""What a user does in the main window."""
import time

from program import focus_is_on, press, rows, shown, wait_until, xdotool

PAGE = "Parlomo"


def look_at():
    xdotool("search", "--onlyvisible", "--name", f"^{PAGE}$", "windowactivate", "--sync")


def sees(text, window=PAGE):
    wait_until(lambda: f"“{text}” among {shown(window)}", lambda: any(text in now for now in shown(window)))


def choose(*names, window=PAGE):
    """One button after the other."""
    for name in names:
        wait_until(lambda: f"“{name}” among {shown(window)}", lambda: press(window, name))


def has_typed(text):
    """A click can overtake it."""
    wait_until("what was typed", lambda: text in map(str.strip, shown(PAGE)), 10)


def teach(tab, button, field, source, replacement):
    """On the page of the words, whose tabs tell how many they hold."""
    look_at()
    choose("Words", tab, button)
    wait_until("the form", lambda: field in map(str.strip, shown(PAGE)))
    xdotool("type", "--delay", "30", source)
    xdotool("key", "Tab")
    xdotool("type", "--delay", "30", replacement)
    has_typed(replacement)
    choose("Save")
    wait_until("the rule", lambda: rows("SELECT 1 FROM dictionary_rule WHERE source = ?", source), 10)


def correct(listed_text, text):
    """Leaves the corrected text open."""
    choose(listed_text, "Edit")
    wait_until("the field", lambda: focus_is_on(PAGE, "Final text"))
    xdotool("key", "ctrl+a", "type", "--delay", "30", text)
    has_typed(text)
    choose("Save")
    sees("Saved")


def save_to(path):
    """What is open, with its button. Answers what the file holds."""
    def answered():  # it may miss the first letters, and would save to another file
        xdotool("key", "ctrl+a")
        xdotool("type", "--delay", "30", str(path))
        time.sleep(0.5)
        if str(path) in shown(PAGE):
            xdotool("key", "Return")
            wait_until("the dialog's end", lambda: str(path) not in shown(PAGE), 10)
        return path.exists()

    page = xdotool("getactivewindow")
    choose("Save to file")
    wait_until("the dialog", lambda: xdotool("getactivewindow") != page)
    wait_until("the file", answered)
    sees("File saved")
    return path.read_text()
