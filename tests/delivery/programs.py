#!/usr/bin/python3
"""Pastes two texts, one after the other, into every known program that is installed, while a picture is on the
clipboard and something else is marked. Both texts must arrive with a space between them, and both the picture and
what was marked must be the user's again.

    desktop.py -- programs.py PASTE-PROBE [name of a program ...]
"""
import os
import re
import shutil
import subprocess
import sys
import time

from targets import PROBE, Probe
from program import FOLDER, Copy, start, wait_until, xdotool

FIRST, SECOND = "Привет there", "my friend"
PICTURE = b"\x89PNG\r\n\x1a\n" + os.urandom(300_000)
FILE = FOLDER / "text.txt"
PAGE = "<meta charset=utf-8><title>page</title><textarea autofocus oninput='document.title=value'></textarea>"
FIELD_IN_TK = """
text .t; pack .t; focus -force .t; wm title . field
bind .t <<Modified>> {
  set f [open $argv w]; fconfigure $f -encoding utf-8
  puts -nonewline $f [.t get 1.0 end-1c]; close $f; .t edit modified 0
}"""
FIELD_IN_JAVA = """
import java.nio.file.*; import javax.swing.*; import javax.swing.event.*;
class Field {
  public static void main(String[] file) {
    SwingUtilities.invokeLater(() -> {
      var area = new JTextArea(10, 40);
      area.addCaretListener(event -> {
        try { Files.writeString(Path.of(file[0]), area.getText()); } catch (Exception e) { throw new RuntimeException(e); }
      });
      var frame = new JFrame("field");
      frame.add(area); frame.pack(); frame.setVisible(true); area.requestFocus();
    });
  }
}"""


def saved(*keys):
    """The file, once it was saved with these keys."""
    for key in keys:
        xdotool(*key)
        time.sleep(0.5)
    return FILE.read_text().removesuffix("\n")


def editor(*command, keys=(("key", "ctrl+s"),)):
    return (*command, FILE), lambda: saved(*keys)


def terminal(*command):
    """With the line editor that every shell has."""
    read_line = FOLDER / "read-line"
    read_line.write_text(f"#!/bin/bash\nread -e -r line\nprintf %s \"$line\" > {FILE}\n")
    read_line.chmod(0o700)
    return (*command, read_line), lambda: saved(("key", "Return"))


def browser(*command):
    page = FOLDER / "page.html"
    page.write_text(PAGE)
    return (*command, page.as_uri()), lambda: re.sub(" [-—] [^-—]*$", "", xdotool("getactivewindow", "getwindowname"))


def firefox():
    profile = FOLDER / "firefox"
    profile.mkdir()
    (profile / "user.js").write_text(
        'user_pref("browser.aboutwelcome.enabled", false);\nuser_pref("termsofuse.bypassNotification", true);\n'
        'user_pref("datareporting.policy.dataSubmissionEnabled", false);\n')
    return browser("firefox-esr", "--no-remote", "--profile", profile)


def writer():
    FILE.with_suffix(".fodt").write_text(
        '<?xml version="1.0"?><office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" '
        'office:version="1.2" office:mimetype="application/vnd.oasis.opendocument.text"><office:body><office:text/></office:body>'
        "</office:document>")

    def text():
        xdotool("key", "ctrl+s")
        time.sleep(2)
        document = FILE.with_suffix(".fodt").read_text().split("<office:body>")[1]
        return re.sub("<[^>]*>", "", document).strip()

    return ("soffice", "--norestore", "--nologo", "--nofirststartwizard", FILE.with_suffix(".fodt")), text


def script(name, content, *command):
    path = FOLDER / name
    path.write_text(content)
    return (*command, path, FILE), FILE.read_text


# By the program that must be installed.
PROGRAMS = {
    "zenity": lambda: (("sh", "-c", f"zenity --entry > {FILE}"), lambda: saved(("key", "Return"))),
    "l3afpad": lambda: editor("l3afpad"),
    "geany": lambda: editor("geany", "-i", "-t"),
    "gnome-text-editor": lambda: editor("gnome-text-editor"),
    "featherpad": lambda: editor("featherpad"),
    "kwrite": lambda: editor("kwrite"),
    "soffice": writer,
    "chromium": lambda: browser("chromium", "--no-sandbox", "--no-first-run", f"--user-data-dir={FOLDER / 'chromium'}"),
    "firefox-esr": firefox,
    "wish": lambda: script("field.tcl", FIELD_IN_TK, "wish"),
    "javac": lambda: script("Field.java", FIELD_IN_JAVA, "java"),
    "emacs": lambda: editor("emacs", "-Q", keys=(("key", "ctrl+x", "ctrl+s"),)),
    "gvim": lambda: editor("gvim", "-f", "-c", "startinsert", keys=(("key", "Escape"), ("type", ":w\n"))),
    "xterm": lambda: terminal("xterm", "-u8", "-e"),
    "urxvt": lambda: terminal("urxvt", "-e"),
    "stterm": lambda: terminal("stterm", "-e"),
    "gnome-terminal": lambda: terminal("gnome-terminal", "--wait", "--"),
    "xfce4-terminal": lambda: terminal("xfce4-terminal", "--disable-server", "-x"),
    "terminator": lambda: terminal("terminator", "-u", "-x"),
    "konsole": lambda: terminal("konsole", "-e"),
    "kitty": lambda: terminal("kitty", "-o", "update_check_interval=0"),
    "alacritty": lambda: terminal("alacritty", "-e"),
}


def is_in_front():
    """Any window."""
    return "Geometry" in xdotool("getactivewindow", "getwindowgeometry")


def paste_into(program):
    for left in FILE.parent.glob("text.*"):
        left.unlink()
    FILE.touch()
    command, text = PROGRAMS[program]()
    start((PROBE, "--await-field"))  # programs want to know from their start that somebody listens
    process = start(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
    wait_until(program, is_in_front, 90)
    time.sleep(6 if program in ("soffice", "firefox-esr", "chromium", "kwrite") else 2)
    copy = Copy(PICTURE, "image/png")
    marked = Copy("marked", selection="primary")
    answers = []
    probe = Probe("--on-demand", FIRST, SECOND)
    for _ in range(2):
        probe.expect("watching")
        probe.paste()
        answers.append(probe.line())
        if answers[-1].startswith("sent"):
            answers.append(probe.line())
        time.sleep(0.7)  # browsers tell of a change a moment after it
    time.sleep(1)
    restored = copy.is_there() and marked.is_there()
    probe.end()
    received = text()
    os.killpg(process.pid, 9)
    wait_until("its end", lambda: not is_in_front(), 10)
    landed = received.replace(" ", "") == (FIRST + SECOND).replace(" ", "")
    spaced = received == FIRST + " " + SECOND
    return landed, spaced, restored, "" if landed and spaced and restored else f"{answers} {received!r}"


def main():
    failed = False
    print(f"{'program':20}landed    spaced    restored")
    for program in sys.argv[2:] or filter(shutil.which, PROGRAMS):
        try:
            *results, why = paste_into(program)
        except Exception as error:
            results, why = [False] * 3, repr(error)
        print(f"{program:20}" + "".join(f"{'yes' if result else 'NO':10}" for result in results) + why, flush=True)
        failed |= not all(results)
    sys.exit(failed)


main()
