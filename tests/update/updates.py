#!/usr/bin/python3
"""Somebody publishes a new version. An installed program finds it, fetches it while one dictates, and is the new one
after a click, or after the next logout.

    desktop.py --sound -- updates.py FOLDER-OF-THE-PROGRAM [NUMBER-OF-KILLS]

With a number of kills it then ends all of the program's processes so often while a new version comes.
"""
import pathlib
import random
import signal
import sys
import time

from file_server import FileServer
from installed import ROOT, end, install, installed, log_out, release
from program import *

KILLS = int(sys.argv[2]) if len(sys.argv) > 2 else 0
web = FOLDER / "web"
shutil.copytree(pathlib.Path(sys.argv[1]) / "speech-pack", web / "speech-pack")
built = copy_of(sys.argv[1])


def publish(version, *notes, path=""):
    """The build, under another number. Its archive leaves the speech model out. `path`: see file_server.py."""
    release(built, version, web, "--origin", server.address + path, "--authority", FOLDER / "tls/ca.pem",
            "--speech-pack", models.address + "/speech-pack", *notes)


def click(button):
    wait_until(button, lambda: press("Parlomo", button))


def turn(switch, on):
    """With the keyboard, since it may lie further down."""
    for node in wait_until(switch, lambda: [node for node in nodes("Parlomo") if node.get_name() == switch]):
        Atspi.Component.grab_focus(node)
    wait_until("the focus", lambda: focus_is_on("Parlomo", switch))
    xdotool("key", "space")
    wait_until("the change", lambda: is_in_state("Parlomo", switch, "checked") == on)


def says(text):
    wait_until(text, lambda: any(text in shown_text for shown_text in shown("Parlomo")))


def dictates():
    window = entry()
    dictate()
    wait_until("the text", lambda: SENTENCE in window.words())
    window.end()


watch_indicator()
(FOLDER / "tls").mkdir()
with FileServer(web, certificates=FOLDER / "tls") as server, FileServer(web) as models:
    publish("0.12.16", "The first one")
    DATA.mkdir(parents=True)
    (DATA / "settings_store.json").write_text(json.dumps({"settings": SETTINGS}))
    install(web, "0.12.16")
    says("Dictation model")
    click("Download")
    says("Text appears at the cursor")
    dictates()

    click("Settings")
    turn("Update automatically", on=False)
    click("Help")
    click("Check for updates")
    says("You’re up to date")
    publish("0.12.17", "It hears better", "And faster")
    click("Check for updates")
    click("Update · 0.12.17")
    says("It hears better")
    click("Download")
    dictates()
    says("All files are ready")

    # Nobody is interrupted.
    window = entry()
    hold()
    wait_for_indicator("Speak now")
    say(speech())
    says("Finish your current task")
    press("Parlomo", "Update now")
    let_go()
    wait_until("the text", lambda: SENTENCE in window.words())
    window.end()

    wait_until("the button", lambda: is_in_state("Parlomo", "Update now", "sensitive"))
    click("Update now")
    began = time.monotonic()
    wait_until("the new version", lambda: installed() == "0.12.17")
    print(f"the new version works {time.monotonic() - began:.2f} s after the click")
    dictates()
    click("Help")
    click("What’s new")
    says("And faster")
    click("Close")

    # With automatic updates, a logout is enough.
    click("Settings")
    turn("Update automatically", on=True)
    publish("0.12.18", "It hears everything", path="/rate=20000000")
    click("Help")
    click("Check for updates")
    click("Update · 0.12.18")
    says("All files are ready")
    log_out()
    assert installed() == "0.12.17"
    start((ROOT / "app/quillvox", "--start-hidden"))
    wait_until("the next version", lambda: installed() == "0.12.18")
    dictates()
    log_out()

    if KILLS:
        publish("0.12.19", "It comes again and again")
    for number in range(KILLS):
        shutil.rmtree(ROOT / "0.12.19", ignore_errors=True)
        program = Program(ROOT / "app")
        if number == 0:
            click("Help")
            click("Check for updates")
        else:
            click("Update · 0.12.19")
            click("Download")
        time.sleep(random.uniform(0, 3))
        end(signal.SIGKILL)
        program.process.wait()
    if KILLS:
        Program(ROOT / "app")
        dictates()
        click("Update · 0.12.19")
        wait_until("it", lambda: press("Parlomo", "Download") or press("Parlomo", "Update now"))
        wait_until("the new version", lambda: press("Parlomo", "Update now") or installed() == "0.12.19")
        print(f"killed {KILLS} times: each next start works, and the new version comes")
