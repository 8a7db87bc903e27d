// A view may put something beside its title, which the frame draws.

import { createContext, useContext, type ReactNode } from "react";
import { createPortal } from "react-dom";

export const HeadingPlace = createContext<HTMLElement | null>(null);

export function InHeading({ children }: { children: ReactNode }) {
  const place = useContext(HeadingPlace);
  return place && createPortal(children, place);
}
