// What the main window shows: the setup, for whoever is new or wants to see it again, or its sections.

import { useEffect } from "react";

import { useText } from "../texts";
import { Frame } from "./frame";
import { SECTIONS } from "./sections";
import { Setup } from "./setup";
import { leadTo, useAddress } from "./shared/address";
import { usePossibleProduct } from "./shared/product";

export function Window() {
  const t = useText();
  const [name = "", ...path] = useAddress().slice(1).split("/");
  const { value: product, failed } = usePossibleProduct();
  // Whoever is led from the setup to a section, such as by the indicator, finds a way back there.
  const isNew = product?.onboardingComplete === false && !SECTIONS.some((one) => one.name === name);
  useEffect(() => {
    if (isNew) leadTo("#setup");
  }, [isNew]);
  if (!product && !failed)
    return (
      <p className="waiting" role="status">
        {t("consumer.loading")}
      </p>
    );
  if (product && (isNew || name === "setup")) return <Setup />;
  return <Frame name={name} path={path} />;
}
