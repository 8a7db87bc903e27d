// The main window's page.

import { createRoot } from "react-dom/client";

import { ProductProvider } from "../controls/product";
import { listen } from "../core/bridge";
import { startPage } from "../core/start";
import "../styles/tokens.css";
import "../styles/controls.css";
import { Messages } from "./messages";
import { Replay } from "./replay";
import { TrayRequest } from "./tray_request";
import { Window } from "./window";

// The core sends them while it is being debugged.
listen("log-record", ({ level, text }) => console[level](text));

createRoot(startPage()).render(
  <ProductProvider>
    <Window />
    <Messages />
    <Replay />
    <TrayRequest />
  </ProductProvider>,
);
