// Light, dark, or as the system has it. The choice is also kept in the page's own storage, so that
// a page starts in the right colours before the core answered.

import { call, listen } from "./bridge";

const KEY = "tamsel.theme";

export function showTheme(theme: string | null) {
  const root = document.documentElement;
  if (theme === "light" || theme === "dark") root.dataset.theme = theme;
  else delete root.dataset.theme;
}

export function followTheme(): void {
  const keep = (theme: string) => {
    showTheme(theme);
    try {
      localStorage.setItem(KEY, theme);
    } catch {
      // Then the next start is in the system's colours until the core has answered.
    }
  };
  try {
    showTheme(localStorage.getItem(KEY));
  } catch {
    showTheme(null);
  }
  let told = false; // the answer may be older than what was told meanwhile
  listen("theme-changed", (theme) => {
    told = true;
    keep(theme);
  });
  call("get_app_settings", {}).then(
    ({ theme }) => told || keep(theme ?? "system"),
    () => {},
  );
}
