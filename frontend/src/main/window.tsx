// What the main window shows: the setup, for whoever is new or wants to see it again, or its sections.

import { useSyncExternalStore } from "react";

import { usePossibleProduct } from "../controls/product";
import { useText } from "../texts";
import { Frame } from "./frame";
import { Setup } from "./setup";

function subscribe(changed: () => void) {
  window.addEventListener("hashchange", changed);
  return () => window.removeEventListener("hashchange", changed);
}

export function Window() {
  const t = useText();
  const [name = "", ...path] = useSyncExternalStore(subscribe, () => location.hash).slice(1).split("/");
  const { value: product, failed } = usePossibleProduct();
  if (!product && !failed) return <p className="waiting" role="status">{t("consumer.loading")}</p>;
  // From its last step a link may lead to the dictations, and another one from there back.
  if (product && (name === "setup" || (!product.onboardingComplete && name !== "texts")))
    return <Setup />;
  return <Frame name={name} path={path} />;
}
