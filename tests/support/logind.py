"""Tells the programs that are started afterwards that the screen is locked, or that the machine sleeps."""
import os
import threading

from gi.repository import Gio, GLib

MANAGER, SESSION = "/org/freedesktop/login1", "/org/freedesktop/login1/session/_31"
INTERFACES = Gio.DBusNodeInfo.new_for_xml("""<node>
  <interface name="org.freedesktop.login1.Manager">
    <method name="GetSession"><arg type="s" direction="in"/><arg type="o" direction="out"/></method>
  </interface>
  <interface name="org.freedesktop.login1.Session">
    <property name="LockedHint" type="b" access="read"/>
    <property name="Active" type="b" access="read"/>
  </interface>
</node>""").interfaces


class Logind:
    """Stands in for the system's session service, on the session bus."""

    def __init__(self):
        self.locked = False
        address = os.environ["DBUS_SYSTEM_BUS_ADDRESS"] = os.environ["DBUS_SESSION_BUS_ADDRESS"]
        context = GLib.MainContext()
        context.push_thread_default()  # the objects answer there
        flags = Gio.DBusConnectionFlags.AUTHENTICATION_CLIENT | Gio.DBusConnectionFlags.MESSAGE_BUS_CONNECTION
        self.bus = Gio.DBusConnection.new_for_address_sync(address, flags, None, None)
        self.bus.register_object(MANAGER, INTERFACES[0], self._get_session, None, None)
        self.bus.register_object(SESSION, INTERFACES[1], None, self._get_property, None)
        self.bus.call_sync("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
                           GLib.Variant("(su)", ("org.freedesktop.login1", 0)), None, Gio.DBusCallFlags.NONE, -1, None)
        context.pop_thread_default()
        threading.Thread(target=GLib.MainLoop(context).run, daemon=True).start()

    def _get_session(self, bus, sender, path, interface, method, arguments, call):
        call.return_value(GLib.Variant("(o)", (SESSION,)))

    def _get_property(self, bus, sender, path, interface, name):
        return GLib.Variant("b", self.locked or name == "Active")

    def _tell(self, path, interface, signal, arguments=None):
        self.bus.emit_signal(None, path, interface, signal, arguments)
        self.bus.flush_sync(None)

    def lock(self, locked=True):
        self.locked = locked
        what = "org.freedesktop.login1.Session", {}, ["LockedHint"]
        self._tell(SESSION, "org.freedesktop.DBus.Properties", "PropertiesChanged", GLib.Variant("(sa{sv}as)", what))

    def ask_to_lock(self):
        """Some screen lockers tell no more than that."""
        self._tell(SESSION, "org.freedesktop.login1.Session", "Lock")

    def sleep(self, begins=True):
        self._tell(MANAGER, "org.freedesktop.login1.Manager", "PrepareForSleep", GLib.Variant("(b)", (begins,)))
