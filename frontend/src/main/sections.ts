// The sections of the main window, in the order of the side bar. A new one is a folder beside this
// file whose index.tsx exports its view, and a row here.

import {
  BookA,
  CircleHelp,
  MessageSquareText,
  Settings as Cog,
  type LucideIcon,
} from "lucide-react";
import type { ComponentType } from "react";

import { Dictations } from "./dictations";
import { Help } from "./help";
import { Settings } from "./settings";
import { Words } from "./words";

interface Section {
  /** Its address is "#" and this name. */
  name: string;
  title: string;
  icon: LucideIcon;
  /** Its path is what follows the name in the address: ["text"] for "#settings/text". */
  view: ComponentType<{ path: string[] }>;
  atFoot?: boolean;
}

/** Addresses that lead nowhere show the first one. */
export const SECTIONS: [Section, ...Section[]] = [
  { name: "texts", title: "v7.texts", icon: MessageSquareText, view: Dictations },
  { name: "words", title: "v7.words", icon: BookA, view: Words },
  { name: "settings", title: "v7.settings", icon: Cog, view: Settings, atFoot: true },
  { name: "help", title: "v7.help", icon: CircleHelp, view: Help, atFoot: true },
];
