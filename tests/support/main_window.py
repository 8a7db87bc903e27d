"""What a user does in the main window."""
import pathlib
import time

from program import focus_is_on, listed, press, rows, shown, start, wait_until, xdotool

PAGE = "Parlomo"


def look_at():
    xdotool("search", "--onlyvisible", "--name", f"^{PAGE}$", "windowactivate", "--sync")


def sees(text, window=PAGE):
    wait_until(lambda: f"“{text}” among {shown(window)}", lambda: any(text in now for now in shown(window)))


def choose(*names, window=PAGE):
    """One button after the other."""
    for name in names:
        wait_until(lambda: f"“{name}” among {shown(window)}", lambda: press(window, name))


def scroll_down():
    """With the pointer where the last click was."""
    xdotool("click", "--repeat", "20", "--delay", "10", "5")
    time.sleep(0.5)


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


def drop(*files):
    """On the main window, out of another one."""
    def invites():
        return any("Drop them here to transcribe" in text for text in shown(PAGE))

    wait_until("the button for files", lambda: "Transcribe a file" in listed())
    source = start(("/usr/bin/python3", pathlib.Path(__file__).with_name("drag_source.py"), *files))
    window = wait_until("the files", lambda: xdotool("search", "--onlyvisible", "--name", "^Source$"))
    xdotool("windowmove", "--sync", window, "0", "0", "windowactivate", "--sync", window)
    xdotool("mousemove", "60", "80", "sleep", "0.2", "mousedown", "1", "sleep", "0.2")
    for step in range(20):
        xdotool("mousemove", str(80 + 28 * step), str(80 + 18 * step), "sleep", "0.02")
    wait_until("the invitation to drop them", invites)
    xdotool("mouseup", "1")
    wait_until("the end of the drag", lambda: not invites())
    source.kill()


def ask_for_code(address):
    """On the page of the data and the account. What is typed next is the code from the e-mail."""
    choose("Sign in")
    wait_until("the field", lambda: focus_is_on(PAGE, "E-mail address"))
    xdotool("type", "--delay", "30", address)
    xdotool("key", "Return")
    wait_until("the next field", lambda: focus_is_on(PAGE, "Code from the e-mail"))


def fill_in(text):
    """The field that has the focus: just opened, it may miss the first letters."""
    xdotool("key", "ctrl+a")
    xdotool("type", "--delay", "30", text)
    time.sleep(0.5)
    return text in map(str.strip, shown(PAGE))


def sign_in(address, mails):
    ask_for_code(address)
    wait_until("the code", lambda: fill_in(mails[address].code))
    xdotool("key", "Return")


def save_to(path):
    """What is open, with its button. Answers what the file holds."""
    def answered():
        if fill_in(str(path)):
            xdotool("key", "Return")
            wait_until("the dialog's end", lambda: str(path) not in shown(PAGE), 10)
        return path.exists()

    page = xdotool("getactivewindow")
    choose("Save to file")
    wait_until("the dialog", lambda: xdotool("getactivewindow") != page)
    wait_until("the file", answered)
    sees("File saved")
    return path.read_text()
