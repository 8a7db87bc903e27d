// What people call the keys that bindings name.

import type { Text } from ".";

const CALLED: [string, RegExp][] = [
  ["v7.leftCtrl", /^(ctrl_?left|left_?ctrl|lctrl|controlleft|left_control)$/],
  ["v7.rightCtrl", /^(ctrl_?right|right_?ctrl|rctrl|controlright|right_control)$/],
  ["v7.rightAlt", /^(alt_?right|right_?alt|ralt)$/],
  ["v7.anyCtrl", /^ctrl$/],
];

/** Other names stay as they are. */
export function keyLabel(name: string, t: Text): string {
  const plain = name.toLowerCase().replace(/[ -]/g, "_");
  const called = CALLED.find(([, names]) => names.test(plain));
  return called ? t(called[0]) : name;
}
