"""Programs of many makers that people write in: each opens with an empty text, and tells what was written.

For scripts that run under "desktop.py".
"""
import json
import os
import pathlib
import re
import subprocess
import tempfile
import time

from program import FOLDER, clipboard, start, wait_until, xdotool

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


def copied(*keys):
    """What the user gets who marks everything, or presses these keys, and copies it."""
    xdotool("key", "--delay", "200", *(keys or ("ctrl+a",)), "ctrl+c")
    time.sleep(0.5)
    return clipboard().strip("\0\n")


def cell():
    return copied("Return", "Up")


def office(program):
    return program, "--norestore", "--nologo", "--nofirststartwizard"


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


def zim():
    notes = pathlib.Path(tempfile.mkdtemp(dir=FOLDER))
    (notes / "notebook.zim").write_text("[Notebook]\nname=notes\nhome=Home\n")
    (notes / "Home.txt").write_text("Content-Type: text/x-zim-wiki\n\n")
    return ("zim", "--standalone", notes, "Home"), copied


def thunderbird():
    profile = pathlib.Path(tempfile.mkdtemp(dir=FOLDER))
    settings = {
        "mail.accountmanager.accounts": "account1", "mail.accountmanager.defaultaccount": "account1",
        "mail.account.account1.identities": "id1", "mail.account.account1.server": "server1",
        "mail.identity.id1.useremail": "me@example.org", "mail.identity.id1.valid": True,
        "mail.identity.id1.compose_html": False, "mail.identity.id1.smtpServer": "smtp1",
        "mail.server.server1.type": "pop3", "mail.server.server1.hostname": "localhost",
        "mail.server.server1.userName": "me", "mail.server.server1.login_at_startup": False,
        "mail.smtpservers": "smtp1", "mail.smtpserver.smtp1.hostname": "localhost",
        "mail.shell.checkDefaultClient": False, "mailnews.start_page.enabled": False,
        "datareporting.policy.dataSubmissionEnabled": False,
    }
    (profile / "user.js").write_text("".join(f'user_pref("{name}", {json.dumps(value)});\n'
                                             for name, value in settings.items()))
    return ("thunderbird", "--profile", profile, "-compose", "to=you@example.org,subject=test"), copied


def script(name, content, *command):
    path = FOLDER / name
    path.write_text(content)
    return (*command, path, FILE), FILE.read_text


# By the program that must be installed: how it is started, what stands in it, and the keys that lead to its text.
PROGRAMS = {
    "zenity": lambda: (("sh", "-c", f"zenity --entry > {FILE}"), lambda: saved(("key", "Return"))),
    "l3afpad": lambda: editor("l3afpad"),
    "geany": lambda: editor("geany", "-i", "-t"),
    "gnome-text-editor": lambda: editor("gnome-text-editor"),
    "featherpad": lambda: editor("featherpad"),
    "kwrite": lambda: editor("kwrite"),
    "soffice": writer,
    "chromium": lambda: browser("chromium", "--no-sandbox", "--no-first-run", "--password-store=basic",
                                f"--user-data-dir={tempfile.mkdtemp(dir=FOLDER)}"),
    "firefox-esr": firefox,
    "wish": lambda: script("field.tcl", FIELD_IN_TK, "wish"),
    "javac": lambda: script("Field.java", FIELD_IN_JAVA, "java"),
    "kate": lambda: editor("kate", "--startanon", "--new"),
    "mousepad": lambda: editor("mousepad", "--disable-server"),
    "gedit": lambda: editor("gedit", "--standalone"),
    "focuswriter": lambda: editor("focuswriter"),
    "scite": lambda: editor("scite"),
    "nedit": lambda: editor("nedit"),
    "idle": lambda: editor("idle"),
    "texstudio": lambda: (*editor("texstudio", "--no-session"), "Return"),  # it misses TeX
    "zim": zim,
    "abiword": lambda: (("abiword",), copied),
    "loimpress": lambda: (office("loimpress"), copied, "Escape", "ctrl+Return"),
    "localc": lambda: (office("localc"), cell),
    "gnumeric": lambda: (("gnumeric",), cell),
    "thunderbird": thunderbird,
    "falkon": lambda: browser("env", "QTWEBENGINE_DISABLE_SANDBOX=1", "falkon", "--no-extensions"),
    "epiphany": lambda: browser("env", "WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS=1", "epiphany", "--private-instance",
                                f"--profile={tempfile.mkdtemp(dir=FOLDER)}"),
    "nano": lambda: editor("xterm", "-u8", "-e", "nano"),
    "emacs": lambda: editor("emacs", "-Q", keys=(("key", "ctrl+x", "ctrl+s"),)),
    "gvim": lambda: editor("gvim", "-f", "-c", "startinsert", keys=(("key", "Escape"), ("type", ":w\n"))),
    "xterm": lambda: terminal("xterm", "-u8", "-e"),
    "uxterm": lambda: terminal("uxterm", "-e"),
    "urxvt": lambda: terminal("urxvt", "-e"),
    "stterm": lambda: terminal("stterm", "-e"),
    "gnome-terminal": lambda: terminal("gnome-terminal", "--wait", "--"),
    "xfce4-terminal": lambda: terminal("xfce4-terminal", "--disable-server", "-x"),
    "terminator": lambda: terminal("terminator", "-u", "-x"),
    "qterminal": lambda: terminal("qterminal", "-e"),
    "lxterminal": lambda: terminal("lxterminal", "--no-remote", "-e"),
    "sakura": lambda: terminal("sakura", "-e"),
    "konsole": lambda: terminal("konsole", "-e"),
    "kitty": lambda: terminal("kitty", "-o", "update_check_interval=0"),
    "alacritty": lambda: terminal("alacritty", "-e"),
}


SLOW = "soffice", "loimpress", "localc", "firefox-esr", "thunderbird", "chromium", "kwrite"
SPREADSHEETS = "localc", "gnumeric"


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
        command, self.text, *keys = PROGRAMS[name]()
        self.process = start(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        wait_until(name, lambda: in_front() not in (None, self.before), 90)
        time.sleep(6 if name in SLOW else 2)
        for key in keys:
            xdotool("key", key, "sleep", "1")

    def end(self):
        os.killpg(self.process.pid, 9)
        wait_until("its end", lambda: in_front() == self.before, 10)
