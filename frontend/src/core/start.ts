// What every page does first.

import { system } from "./bridge";
import { followTheme } from "./theme";
import { followLanguage } from "../texts";

export function startPage(): HTMLElement {
  document.documentElement.dataset.platform = system.platform;
  window.addEventListener("contextmenu", (event) => event.preventDefault());
  followTheme();
  followLanguage();
  // Now, not with the first word that is shown in it.
  void document.fonts.load("1em Inter", "Aя");
  return document.getElementById("root")!;
}
