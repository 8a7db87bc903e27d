// The main window's page.

import { createRoot } from "react-dom/client";

import { keepFocus } from "../controls/focus";
import { listen } from "../core/bridge";
import { startPage } from "../core/start";
import "../styles/tokens.css";
import "../styles/controls.css";
import { FileDrop } from "./file_drop";
import { Messages } from "./messages";
import { Replay } from "./replay";
import { PreparationProvider } from "./shared/preparation";
import { ProductProvider } from "./shared/product";
import { UpdatesProvider } from "./shared/updates";
import { TrayRequest } from "./tray_request";
import { UpdateDialog } from "./update_dialog";
import { Window } from "./window";

// The core sends them while it is being debugged.
listen("log-record", ({ level, text }) => console[level](text));

// When both sides of the window change at once, WebKitGTK 2.50 would keep the style for its old size.
// A changed sheet makes it look again, though not one that was empty. This one applies to nothing.
const sheet = document.head.appendChild(document.createElement("style"));
const lookAgain = () => {
  sheet.textContent = `#none { width: ${innerWidth}px }`;
};
lookAgain();
window.addEventListener("resize", lookAgain);

keepFocus();
createRoot(startPage()).render(
  <ProductProvider>
    <PreparationProvider>
      <UpdatesProvider>
        <Window />
        <UpdateDialog />
      </UpdatesProvider>
    </PreparationProvider>
    <Messages />
    <Replay />
    <TrayRequest />
    <FileDrop />
  </ProductProvider>,
);
