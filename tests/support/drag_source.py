#!/usr/bin/python3
"""drag_source.py FILE... : a window called "Source" out of which these files can be dragged, as from a file manager."""
import pathlib
import sys

import gi

gi.require_version("Gdk", "3.0")
gi.require_version("Gtk", "3.0")
from gi.repository import Gdk, Gtk

addresses = [pathlib.Path(file).as_uri() for file in sys.argv[1:]]
window = Gtk.Window(title="Source")
box = Gtk.EventBox()
box.add(Gtk.Label(label="Files"))
box.drag_source_set(Gdk.ModifierType.BUTTON1_MASK, [], Gdk.DragAction.COPY)
box.drag_source_add_uri_targets()
box.connect("drag-data-get", lambda box, context, data, kind, time: data.set_uris(addresses))
window.add(box)
window.set_default_size(120, 120)
window.show_all()
Gtk.main()
