// The main window's page.

import { createRoot } from "react-dom/client";

import { ProductProvider } from "../controls/product";
import { startPage } from "../core/start";
import "../styles/tokens.css";
import "../styles/controls.css";
import { Messages } from "./messages";
import { Window } from "./window";

createRoot(startPage()).render(
  <ProductProvider>
    <Window />
    <Messages />
  </ProductProvider>,
);
