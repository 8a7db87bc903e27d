"""Keys from the display's keyboard. Those of xdotool come from where programs send theirs, the tested one too: while its
Ctrl+V is on the way, xdotool's Ctrl would be lost, which happens to nobody who has a keyboard.
"""
import ctypes
import functools
import subprocess

MODIFIERS = {"ctrl": "Control_L", "alt": "Alt_L", "shift": "Shift_L", "super": "Super_L"}


@functools.cache
def _keyboard():
    """The display's libraries, its connection, and its keyboard."""
    x, xi, test = (ctypes.CDLL(f"lib{name}.so.6") for name in ("X11", "Xi", "Xtst"))
    x.XOpenDisplay.restype = xi.XOpenDevice.restype = ctypes.c_void_p
    x.XStringToKeysym.restype = ctypes.c_ulong
    display = ctypes.c_void_p(x.XOpenDisplay(None))
    number = subprocess.run(("xinput", "list", "--id-only", "Xvfb keyboard"), check=True, capture_output=True, text=True)
    return x, test, display, ctypes.c_void_p(xi.XOpenDevice(display, ctypes.c_ulong(int(number.stdout))))


def _send(key, down):
    x, test, display, keyboard = _keyboard()
    code = x.XKeysymToKeycode(display, ctypes.c_ulong(x.XStringToKeysym(MODIFIERS.get(key, key).encode())))
    test.XTestFakeDeviceKeyEvent(display, keyboard, code, down, None, 0, ctypes.c_ulong(0))
    x.XSync(display, False)


def key_down(keys):
    """Such as "F9" or "ctrl+F8"."""
    for key in keys.split("+"):
        _send(key, True)


def key_up(keys):
    for key in reversed(keys.split("+")):
        _send(key, False)
