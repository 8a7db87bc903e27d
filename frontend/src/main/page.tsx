// The main window's page.

import { createRoot } from "react-dom/client";

import { ProductProvider } from "../controls/product";
import { startPage } from "../core/start";
import "../styles/tokens.css";
import "../styles/controls.css";
import { Frame } from "./frame";
import { Messages } from "./messages";
import { Replay } from "./replay";

createRoot(startPage()).render(
  <ProductProvider>
    <Frame />
    <Messages />
    <Replay />
  </ProductProvider>,
);
