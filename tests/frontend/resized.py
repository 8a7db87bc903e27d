#!/usr/bin/python3
"""The main window's page keeps up with a window whose two sides change at once, as when it is tiled.

    desktop.py --sound -- resized.py FOLDER-OF-THE-PROGRAM
"""
import sys

from program import *


def side_bar():
    """How wide a link in it is."""
    try:
        links = [node for node in nodes("Parlomo") if node.get_role_name() == "link" and node.get_name() == "Words"]
        return Atspi.Component.get_extents(links[0], Atspi.CoordType.SCREEN).width if links else 0
    except GLib.Error:  # it changed meanwhile
        return 0


program = Program(sys.argv[1])
wait_until("the whole side bar", lambda: side_bar() > 100)
xdotool("getactivewindow", "windowsize", "800", "580")
wait_until("its icons alone", lambda: 0 < side_bar() < 100, 10)
assert program.end() == 0
