// What people call the keys that bindings name.

import type { Text } from ".";

const CALLED: [string, RegExp][] = [
  ["v7.leftCtrl", /^(ctrl_?left|left_?ctrl|lctrl|controlleft|left_control)$/],
  ["v7.rightCtrl", /^(ctrl_?right|right_?ctrl|rctrl|controlright|right_control)$/],
  ["v7.rightAlt", /^(alt_?right|right_?alt|ralt)$/],
  ["v7.anyCtrl", /^ctrl$/],
  ["consumer.preferences.keys.alt_left", /^alt_?left$/],
  ["consumer.preferences.keys.shift_left", /^shift_?left$/],
  ["consumer.preferences.keys.shift_right", /^shift_?right$/],
  ["v7.mouseWheel", /^mousemiddle$/],
  ["v7.backButton", /^mousex1$/],
  ["v7.forwardButton", /^mousex2$/],
];
// As it stands on the keys.
const SPELT: Record<string, string> = {
  capslock: "Caps Lock",
  contextmenu: "Menu",
  delete: "Backspace",
  forwarddelete: "Delete",
  numlock: "Num Lock",
  pageup: "Page Up",
  pagedown: "Page Down",
  printscreen: "Print Screen",
  scrolllock: "Scroll Lock",
};

function partLabel(name: string, t: Text): string {
  const plain = name.trim().toLowerCase().replace(/[ -]/g, "_");
  const called = CALLED.find(([, names]) => names.test(plain));
  if (called) return t(called[0]);
  const words = name.replace(/^(.+)_(left|right)$/, "$2 $1").replace(/^keypad/, "$& ");
  return (
    SPELT[plain] ??
    words.replace(/(^|[ _])(\w)/g, (_, gap, first) => (gap && " ") + first.toUpperCase())
  );
}

/** Of one key, or of several that are pressed together, as in "ctrl_left+f9". */
export function keyLabel(binding: string, t: Text): string {
  const parts = binding.split("+");
  if (parts.length === 1) return partLabel(binding, t);
  // Beside another key either Ctrl is just that.
  return parts.map((part) => (part === "ctrl" ? "Ctrl" : partLabel(part, t))).join(" + ");
}
