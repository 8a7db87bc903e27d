#!/usr/bin/python3
"""Plays the portal of a Wayland desktop, and the user whom it asks.

"desktop.py --wayland" starts it. What programs may type goes through the real compositor. It answers as GNOME 48 does,
with its oddities. Scripts do what the user does by calling `User`. With --hands it only plays the user's, in a session
of GNOME that has its own portal.
"""
import sys

import gi

gi.require_version("Gio", "2.0")
from gi.repository import Gio, GLib  # noqa: E402

PATH = "/org/freedesktop/portal/desktop"
PORTAL = "org.freedesktop.portal."
COMPOSITOR = "org.gnome.Mutter.RemoteDesktop"
USER = "test.User"
INTERFACES = """<node>
<interface name="org.freedesktop.host.portal.Registry">
  <method name="Register"><arg type="s" direction="in"/><arg type="a{sv}" direction="in"/></method>
</interface>
<interface name="org.freedesktop.portal.GlobalShortcuts">
  <method name="CreateSession"><arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
  <method name="BindShortcuts"><arg type="o" direction="in"/><arg type="a(sa{sv})" direction="in"/>
    <arg type="s" direction="in"/><arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
  <method name="ListShortcuts"><arg type="o" direction="in"/><arg type="a{sv}" direction="in"/>
    <arg type="o" direction="out"/></method>
  <property name="version" type="u" access="read"/>
</interface>
<interface name="org.freedesktop.portal.RemoteDesktop">
  <method name="CreateSession"><arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
  <method name="SelectDevices"><arg type="o" direction="in"/><arg type="a{sv}" direction="in"/>
    <arg type="o" direction="out"/></method>
  <method name="Start"><arg type="o" direction="in"/><arg type="s" direction="in"/>
    <arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
  <method name="NotifyKeyboardKeycode"><arg type="o" direction="in"/><arg type="a{sv}" direction="in"/>
    <arg type="i" direction="in"/><arg type="u" direction="in"/></method>
  <property name="version" type="u" access="read"/>
</interface>
<interface name="org.freedesktop.portal.Session"><method name="Close"/></interface>
<interface name="test.User">
  <method name="press"><arg type="s" direction="in"/></method>
  <method name="let_go"><arg type="s" direction="in"/></method>
  <method name="down"><arg type="ai" direction="in"/></method>
  <method name="up"><arg type="ai" direction="in"/></method>
  <method name="click"><arg type="ai" direction="in"/></method>
  <method name="refuse"/><method name="agree"/><method name="take_back"/>
  <method name="end_portal"/><method name="begin_portal"/><method name="grow_old"/><method name="use_plasma"/>
  <method name="questions"><arg type="as" direction="out"/></method>
</interface></node>"""
AGREED, REFUSED, OTHER = 0, 1, 2
KEYBOARD = 1
SHIFT = 42
LEFT_BUTTON = 0x110
FAR = 10000
REPEAT_MS = 33


class User:
    """What the user does, for scripts: `User().press("dictate")`."""

    def __init__(self):
        self.bus = Gio.bus_get_sync(Gio.BusType.SESSION)

    def __getattr__(self, method):
        def call(*arguments):
            values = GLib.Variant("(s)" if isinstance(arguments[0], str) else "(ai)", arguments) if arguments else None
            answer = self.bus.call_sync(USER, PATH, USER, method, values, None, 0, -1, None).unpack()
            return answer[0] if answer else None

        return call


class Desktop:
    def __init__(self):
        self.bus = Gio.bus_get_sync(Gio.BusType.SESSION)
        self.sessions = {}  # their clients
        self.keys = {}  # what the user has agreed to: the keys' names by their ids
        self.offered = {}  # the permission that a session came with
        self.permission = None  # that works; each use replaces it
        self.given = 0
        self.agrees = True
        self.is_old = False
        self.is_plasma = False
        self.asked = []
        self.held = {}  # the timers that repeat the keys
        self.typing = self.compositor("/org/gnome/Mutter/RemoteDesktop", "CreateSession", interface=COMPOSITOR)
        self.compositor(self.typing, "Start")
        # Without a first key, the compositor has no keyboard, and no window gets the focus. Nor is there a pointer.
        self.user_down([SHIFT])
        self.user_up([SHIFT])
        self.point((0, 0))
        self.owner = None
        self.parts = {one.name: self.bus.register_object(PATH, one, self.called, lambda *_: GLib.Variant("u", 2), None)
                      for one in (*PORTALS, USERS)}

    def compositor(self, path, method, arguments=None, interface=COMPOSITOR + ".Session"):
        answer = self.bus.call_sync(COMPOSITOR, path, interface, method, arguments, None, 0, -1, None).unpack()
        return answer[0] if answer else None

    def key(self, code, down):
        self.compositor(self.typing, "NotifyKeyboardKeycode", GLib.Variant("(ub)", (code, bool(down))))

    def point(self, place):
        """The pointer can only be moved from where it is: from the corner."""
        for x, y in ((-FAR, -FAR), place):
            self.compositor(self.typing, "NotifyPointerMotionRelative", GLib.Variant("(dd)", (x, y)))

    # ---- What programs call ----

    def called(self, _, sender, path, interface, method, arguments, invocation):
        arguments = arguments.unpack()
        if interface == USER:
            answer = getattr(self, "user_" + method)(*arguments)
            return invocation.return_value(None if answer is None else GLib.Variant("(as)", (answer,)))
        if method == "Close":
            self.sessions.pop(path, None)
            return invocation.return_value(None)
        if method == "Register":
            return invocation.return_value(None)
        if method == "NotifyKeyboardKeycode":
            if arguments[0] not in self.sessions:
                return invocation.return_dbus_error("org.freedesktop.DBus.Error.AccessDenied", "Invalid session")
            self.end_repeating()  # as any other key does
            self.key(arguments[2], arguments[3])
            return invocation.return_value(None)
        place = sender[1:].replace(".", "_")
        options = arguments[-1]
        if method == "CreateSession":
            answer = self.create_session(f"{PATH}/session/{place}/{options['session_handle_token']}", sender)
        else:
            answer = getattr(self, method)(*arguments)
        request = f"{PATH}/request/{place}/{options['handle_token']}"
        invocation.return_value(GLib.Variant("(o)", (request,)))
        self.bus.emit_signal(sender, request, PORTAL + "Request", "Response", GLib.Variant("(ua{sv})", answer))

    def create_session(self, session, client):
        if session not in self.sessions:
            self.bus.register_object(session, SESSION, self.called, None, None)
        self.sessions[session] = client
        return AGREED, {"session_handle": GLib.Variant("s", session)}

    def question(self, about, window):
        self.asked.append(f"{about} {window}")
        return self.agrees

    def BindShortcuts(self, session, keys, window, _):
        wanted = {key: about["preferred_trigger"] for key, about in keys}
        if self.is_plasma or wanted.keys() != self.keys.keys():
            if not self.question("keys", window):
                return REFUSED, {}
            self.keys = wanted
        return OTHER, self.names(self.keys)  # although the user agreed

    def ListShortcuts(self, session, _):
        return AGREED, self.names(self.keys if self.is_plasma else {})

    def names(self, keys):
        names = [(key, {"trigger_description": GLib.Variant("s", f"Press {name}")}) for key, name in keys.items()]
        return {"shortcuts": GLib.Variant("a(sa{sv})", names)}

    def SelectDevices(self, session, options):
        self.offered[session] = options.get("restore_token")
        return AGREED, {}

    def Start(self, session, window, _):
        if self.permission is None or self.offered.get(session) != self.permission:
            if not self.question("typing", window):
                return REFUSED, {}
        results = {"devices": GLib.Variant("u", KEYBOARD)}
        if not self.is_old:
            self.given += 1
            self.permission = f"permission {self.given}"
            results["restore_token"] = GLib.Variant("s", self.permission)
        return AGREED, results

    # ---- What the user does ----

    def tell(self, signal, key):
        for session, client in self.sessions.items():
            self.bus.emit_signal(client, PATH, PORTAL + "GlobalShortcuts", signal,
                                 GLib.Variant("(osta{sv})", (session, key, 0, {})))
        return True

    def user_press(self, key):
        if key not in self.keys or self.owner is None:
            return
        self.tell("Activated", key)
        self.held[key] = GLib.timeout_add(REPEAT_MS, self.tell, "Activated", key)

    def end_repeating(self):
        for key, timer in self.held.items():
            if timer:
                GLib.source_remove(timer)
                self.held[key] = None

    def user_let_go(self, key):
        if key in self.held:
            self.end_repeating()
            del self.held[key]
            self.tell("Deactivated", key)

    def user_down(self, codes):
        """Real keys, as the kernel numbers them."""
        for code in codes:
            self.key(code, True)

    def user_up(self, codes):
        for code in reversed(codes):
            self.key(code, False)

    def user_click(self, place):
        self.point(place)
        for down in (True, False):
            self.compositor(self.typing, "NotifyPointerButton", GLib.Variant("(ib)", (LEFT_BUTTON, down)))

    def user_refuse(self):
        self.agrees = False

    def user_agree(self):
        self.agrees = True

    def user_take_back(self):
        """In the desktop's settings: whoever wants to type has to ask anew."""
        self.permission = None

    def user_questions(self):
        """Those since the last call, each with the window that it belonged to."""
        asked, self.asked = self.asked, []
        return asked

    def user_end_portal(self):
        self.end_repeating()
        self.held.clear()
        self.sessions.clear()
        Gio.bus_unown_name(self.owner)
        self.owner = None

    def user_begin_portal(self):
        self.owner = Gio.bus_own_name_on_connection(self.bus, PORTAL + "Desktop", 0, None, None)

    def user_use_plasma(self):
        """From now on this is a desktop as Plasma 6.3: it knows the keys of the last start, and opens its settings
        whenever a program binds some."""
        self.is_plasma = True

    def user_grow_old(self):
        """From now on this is a desktop as GNOME 43: it keeps no keys for programs, and no permissions."""
        self.is_old = True
        self.bus.unregister_object(self.parts.pop(PORTAL + "GlobalShortcuts"))


*PORTALS, SESSION, USERS = Gio.DBusNodeInfo.new_for_xml(INTERFACES).interfaces
if __name__ == "__main__":
    desktop = Desktop()
    if "--hands" not in sys.argv:
        desktop.user_begin_portal()
    Gio.bus_own_name_on_connection(desktop.bus, USER, 0, None, None)
    GLib.MainLoop().run()
