#!/usr/bin/python3
"""Pastes into real programs, a GTK and a Qt one, and looks at what the user gets.

    desktop.py -- pastes.py PASTE-PROBE [name of a check ...]
"""
import ctypes
import os
import signal
import subprocess
import sys
import time

from targets import PROBE, Editor, Entry, Probe, Window
from program import FOLDER, Copy, clipboard, start, wait_until, xdotool

TEXT = "Привет, мир"
SEVERAL_WORDS = "и ещё несколько слов"
SEVERAL_LINES = "Первая строка\n\tsecond line\n\nlast 😀 line"
# What the probe answers after "manual".
KEYS_DOWN, FIELD_NOT_WRITABLE, EVENT_FOCUS, EVENT_FOREGROUND, EVENT_VALUE = \
    "paste_keys_down", "paste_field_not_writable", "paste_event_focus", "paste_event_foreground", "paste_event_value"
SNAPSHOT_INVALID, UNQUALIFIED = "paste_snapshot_invalid", "paste_unqualified"
BROWSERS = (
    ("/usr/lib/x86_64-linux-gnu/webkit2gtk-4.1/MiniBrowser",),
    ("chromium", "--no-sandbox", "--no-first-run", "--password-store=basic", f"--user-data-dir={FOLDER / 'chromium'}"),
)


def gtk_editor():
    return Editor("l3afpad")


def qt_editor():
    return Editor("featherpad")


def check_text_arrives_and_clipboard_returns():
    picture = b"\x89PNG\r\n\x1a\n" + os.urandom(40 * 1024 * 1024)
    html, files = "<p>моё</p>".encode(), b"file:///etc/hostname\r\n"
    for make, text, content, target in (
        (Entry, TEXT, "mine", "UTF8_STRING"),
        (gtk_editor, SEVERAL_LINES, picture, "image/png"),
        (qt_editor, SEVERAL_LINES, picture, "image/png"),
        (gtk_editor, SEVERAL_LINES, html, "text/html"),
        (qt_editor, SEVERAL_LINES, files, "text/uri-list"),
    ):
        copy = Copy(content, target)
        window = make()
        probe = Probe(text)
        probe.expect("sent", "landed")
        wait_until(f"the user's {target}", copy.is_there, 10)
        probe.end()
        received = window.text()
        window.end()
        assert received == text, f"{received!r} in place of {text!r}"


def activate_second_layout():
    xlib = ctypes.CDLL("libX11.so.6")
    xlib.XOpenDisplay.restype = ctypes.c_void_p
    display = ctypes.c_void_p(xlib.XOpenDisplay(None))
    core_keyboard = 0x100
    assert xlib.XkbLockGroup(display, core_keyboard, 1)
    xlib.XCloseDisplay(display)
    leds = subprocess.run(("xset", "q"), capture_output=True, text=True).stdout
    assert "Group 2:     on" in leds, leds


def check_other_layout_and_text_before_the_caret():
    subprocess.run(("setxkbmap", "-layout", "us,ru"), check=True)
    for make in (gtk_editor, qt_editor):
        copy = Copy()
        window = make()
        xdotool("key", "s")
        wait_until("the letter", lambda: "*" in xdotool("getactivewindow", "getwindowname"))
        activate_second_layout()  # after xdotool, which switches it as it needs
        probe = Probe(TEXT)
        probe.expect("sent", "landed")
        wait_until("the user's copy", copy.is_there, 10)
        probe.end()
        received = window.text()
        window.end()
        assert received == "s " + TEXT, repr(received)
    subprocess.run(("setxkbmap", "-layout", "us"), check=True)


def check_slow_program_gets_the_text():
    for make in (Entry, qt_editor):
        Copy()
        window = make()
        pid = window.process.pid
        probe = Probe(TEXT, "--before-keys", f"kill -STOP {pid}")
        probe.expect("sent")
        sent = time.monotonic()
        probe.expect("unseen")
        time.sleep(max(0.0, sent + 2.5 - time.monotonic()))
        os.kill(pid, signal.SIGCONT)
        time.sleep(0.5)
        received = window.text()
        window.end()
        probe.end()
        assert received == TEXT, repr(received)


def check_a_new_copy_stays():
    for make in (Entry, qt_editor):
        Copy()
        window = make()
        probe = Probe(TEXT)
        probe.expect("sent", "landed")
        newer = Copy("copied meanwhile")
        time.sleep(2.5)
        assert newer.still_owns() and newer.is_there()
        probe.end()
        assert newer.still_owns(), "the exit took the clipboard from the user"
        received = window.text()
        window.end()
        assert received == TEXT, repr(received)


def check_nothing_is_typed_elsewhere():
    for make in (Entry, qt_editor):
        copy = Copy()
        window = make()
        probe = Probe(TEXT, "--on-demand")
        probe.expect("watching")
        other = gtk_editor()
        probe.paste()
        probe.expect_manual(EVENT_FOCUS, EVENT_FOREGROUND)
        assert copy.still_owns()
        probe.end()
        assert other.is_empty()
        other.end()
        time.sleep(0.5)
        assert window.is_empty()
        window.end()


def check_passwords_and_buttons_get_nothing():
    for kind in ("--password", "--info"):
        copy = Copy()
        window = Entry(kind)
        probe = Probe(TEXT)
        probe.expect_manual(FIELD_NOT_WRITABLE)
        assert copy.still_owns()
        probe.end()
        assert window.is_empty()
        window.end()


def check_web_page():
    for browser in BROWSERS:
        paste_into_web_page(browser)


def page_title():
    return xdotool("getactivewindow", "getwindowname").removesuffix(" - Chromium")


def paste_into_web_page(browser):
    page = FOLDER / "page.html"
    page.write_text(
        "<meta charset=utf-8><textarea autofocus oninput='document.title=value'></textarea><input type=password>"
    )
    copy = Copy()
    start((PROBE, "--await-field"))  # browsers want to know from their start that somebody listens, as the program does
    window = Window(
        *browser, page.as_uri(), env=os.environ | {"WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS": "1"}
    )
    for text, all_texts in ((TEXT, TEXT), (SEVERAL_WORDS, TEXT + " " + SEVERAL_WORDS)):
        probe = Probe(text, "--on-demand")
        probe.expect("watching")
        probe.paste()
        probe.expect("sent", "landed")
        wait_until("the text", lambda: page_title() == all_texts, 5)
        probe.end()
        time.sleep(0.5)  # browsers tell of a change a moment after it
    xdotool("key", "Tab")
    time.sleep(0.5)
    probe = Probe("secret")
    probe.expect_manual(FIELD_NOT_WRITABLE)
    probe.end()
    assert copy.is_there()
    xdotool("mousemove", "640", "600", "click", "1")  # beside all fields
    time.sleep(0.5)
    probe = Probe("nowhere to go")
    answer = probe.line()
    assert answer == f"manual {FIELD_NOT_WRITABLE}" or probe.line() == "unseen", answer
    assert copy.is_there() == answer.startswith("manual")
    probe.end()
    window.end()


def check_held_key_stops_the_paste():
    for make in (Entry, qt_editor):
        copy = Copy()
        window = make()
        xdotool("keydown", "shift")
        began = time.monotonic()
        probe = Probe(TEXT)
        probe.expect_manual(KEYS_DOWN)
        took = time.monotonic() - began
        xdotool("keyup", "shift")
        assert copy.still_owns()
        assert 0.9 < took < 5, took
        probe.end()
        assert window.is_empty()
        window.end()


def check_what_cannot_be_saved_is_left_alone():
    """The text then goes into the field without the clipboard. Where no field is known, it waits."""
    copy = Copy(b"x" * (257 * 1024 * 1024), "application/octet-stream")
    window = start(("xterm",))
    wait_until("the terminal", lambda: xdotool("getactivewindow") != "")
    probe = Probe(TEXT)
    probe.expect_manual(SNAPSHOT_INVALID)
    assert copy.still_owns()
    probe.end()
    window.kill()
    for make in (Entry, qt_editor):
        window = make()
        probe = Probe("Привет, 😀 мир")
        probe.expect("sent", "landed")
        assert copy.still_owns()
        probe.end()
        received = window.text()
        window.end()
        assert received == "Привет, 😀 мир", repr(received)


def check_ways_that_the_user_chose():
    def paste(make, settings, text=TEXT):
        copy = Copy()
        window = make()
        probe = Probe("--settings", settings, text)
        return copy, window, probe

    for make in (gtk_editor, qt_editor):
        with_emoji = "Привет, 😀 мир! Hello"
        copy, window, probe = paste(make, '{"paste_method": "direct"}', with_emoji)
        probe.expect("sent", "landed")
        assert copy.still_owns()
        received = window.text()
        assert received == with_emoji, repr(received)
        probe.end()
        window.end()

    copy, window, probe = paste(Entry, '{"paste_method": "none"}')
    probe.expect_manual(UNQUALIFIED)
    assert copy.still_owns()
    probe.end()
    window.end()

    copy, window, probe = paste(Entry, '{"clipboard_handling": "copy_to_clipboard", "auto_submit": true}')
    probe.expect("sent", "landed")
    assert window.process.communicate(timeout=10)[0] == TEXT + "\n", "nobody pressed Enter"
    time.sleep(2)
    assert clipboard() == TEXT
    probe.end()

    copy, window, probe = paste(Entry, '{"paste_method": "shift_insert", "reliable_paste": true}')
    probe.expect("sent", "landed")
    wait_until("the user's copy", copy.is_there, 1)
    assert window.text() == TEXT
    probe.end()


def check_typing_meanwhile_stops_the_paste():
    for make in (Entry, qt_editor):
        copy = Copy()
        window = make()
        probe = Probe(TEXT, "--on-demand")
        probe.expect("watching")
        time.sleep(0.3)  # programs begin to tell of changes a moment after they were asked to
        xdotool("type", "ab")
        time.sleep(0.3)
        probe.paste()
        probe.expect_manual(EVENT_VALUE)
        assert copy.still_owns()
        probe.end()
        received = window.text()
        window.end()
        assert received == "ab", repr(received)


def keepers():
    found = []
    for pid in filter(str.isdigit, os.listdir("/proc")):
        try:
            command = open(f"/proc/{pid}/cmdline").read()
            environment = open(f"/proc/{pid}/environ").read()
        except OSError:
            continue
        if "--quillvox-clipboard-keeper" in command and os.environ["QUILLVOX_TEST_FOLDER"] in environment:
            found.append(pid)
    return found


def check_clipboard_outlives_the_program():
    picture = b"\x89PNG\r\n\x1a\n" + os.urandom(8 * 1024 * 1024)
    for make, content, target in (
        (Entry, "mine", "UTF8_STRING"), (qt_editor, "mine", "UTF8_STRING"), (qt_editor, picture, "image/png"),
    ):
        copy = Copy(content, target)
        window = make()
        probe = Probe(TEXT)
        probe.expect("sent")
        probe.end()
        assert copy.is_there()
        assert len(keepers()) == 1
        Copy("something new")
        wait_until("the keeper's end", lambda: not keepers(), 10)
        received = window.text()
        window.end()
        assert received == TEXT, repr(received)


def main():
    checks = {name.removeprefix("check_"): run for name, run in globals().items() if name.startswith("check_")}
    for name in sys.argv[2:] or checks:
        began = time.monotonic()
        checks[name]()
        print(f"{name}: {time.monotonic() - began:.1f} s", flush=True)


main()
