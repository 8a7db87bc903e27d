"""Programs of many makers that people write in: each opens with an empty text, and tells what was written.

For scripts that run under "desktop.py".
"""
import os
import pathlib
import re
import subprocess
import tempfile
import time

from program import FOLDER, start, wait_until, xdotool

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
    profile = pathlib.Path(tempfile.mkdtemp(dir=FOLDER))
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
    "chromium": lambda: browser("chromium", "--no-sandbox", "--no-first-run",
                                f"--user-data-dir={tempfile.mkdtemp(dir=FOLDER)}"),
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


def in_front():
    """The window, whosever it is; None when there is none."""
    window = xdotool("getactivewindow", "getwindowgeometry")
    return window.split()[1] if "Geometry" in window else None


class OtherProgram:
    """One of them, in front."""

    def __init__(self, name):
        for left in FILE.parent.glob("text.*"):
            left.unlink()
        FILE.touch()
        self.before = in_front()
        command, self.text = PROGRAMS[name]()
        self.process = start(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        wait_until(name, lambda: in_front() not in (None, self.before), 90)
        time.sleep(6 if name in ("soffice", "firefox-esr", "chromium", "kwrite") else 2)

    def end(self):
        os.killpg(self.process.pid, 9)
        wait_until("its end", lambda: in_front() == self.before, 10)
