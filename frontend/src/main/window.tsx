// What the main window shows: the setup, for whoever is new or wants to see it again, or its sections.

import { useEffect, useSyncExternalStore } from "react";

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
  // From its last step a link may lead to the dictations, and another one from there back.
  const isNew = product?.onboardingComplete === false && name !== "texts";
  useEffect(() => {
    if (isNew && name !== "setup") location.replace("#setup");
  }, [isNew, name]);
  if (!product && !failed) return <p className="waiting" role="status">{t("consumer.loading")}</p>;
  if (product && (isNew || name === "setup")) return <Setup />;
  return <Frame name={name} path={path} />;
}
