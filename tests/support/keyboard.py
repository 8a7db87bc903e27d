"""Keys from the display's keyboard. Those of xdotool come from where programs send theirs, the tested one too: while its
Ctrl+V is on the way, xdotool's Ctrl would be lost, which happens to nobody who has a keyboard.
"""
import ctypes
import subprocess

_x, _input, _test = (ctypes.CDLL(f"lib{name}.so.6") for name in ("X11", "Xi", "Xtst"))
_x.XOpenDisplay.restype = _input.XOpenDevice.restype = ctypes.c_void_p
_x.XStringToKeysym.restype = ctypes.c_ulong
_display = ctypes.c_void_p(_x.XOpenDisplay(None))
_number = subprocess.run(("xinput", "list", "--id-only", "Xvfb keyboard"), check=True, capture_output=True, text=True)
_keyboard = ctypes.c_void_p(_input.XOpenDevice(_display, ctypes.c_ulong(int(_number.stdout))))


def _send(key, down):
    code = _x.XKeysymToKeycode(_display, ctypes.c_ulong(_x.XStringToKeysym(key.encode())))
    _test.XTestFakeDeviceKeyEvent(_display, _keyboard, code, down, None, 0, ctypes.c_ulong(0))
    _x.XSync(_display, False)


def key_down(key):
    _send(key, True)


def key_up(key):
    _send(key, False)
