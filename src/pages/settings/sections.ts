/** The sections of Settings. A card's code lives in its domain's folder, and joins by one entry here. */
import type { AppFeatures } from "../../contract/records/app.ts";
import type { CreateCard } from "../shared/settings-card.ts";

export interface Section {
  /** The tab that opens it: `showView("settings", id)`. */
  id: string;
  name: string;
  group: "App" | "Features";
  /** `features` is null until the main process has named them. */
  isOffered?(features: AppFeatures | null): boolean;
  /** From top to bottom. A section without cards is not listed. */
  cards: CreateCard[];
}

/** In the order of the list. The first is opened in place of one that is unknown or not offered. */
export const SECTIONS: Section[] = [
  {
    id: "general",
    name: "General",
    group: "App",
    cards: [],
  },
  {
    id: "appearance",
    name: "Appearance",
    group: "App",
    cards: [],
  },
  {
    id: "permissions",
    name: "Permissions",
    group: "App",
    cards: [],
  },
  {
    id: "shortcuts",
    name: "Shortcuts",
    group: "App",
    cards: [],
  },
  {
    id: "dictation",
    name: "Dictation",
    group: "Features",
    cards: [],
  },
  {
    id: "meetings",
    name: "Meetings",
    group: "Features",
    isOffered: (on) => on?.meetings ?? true,
    cards: [],
  },
  {
    id: "agents",
    name: "Agents",
    group: "Features",
    cards: [],
  },
  {
    id: "models",
    name: "Models",
    group: "Features",
    cards: [],
  },
  {
    id: "voice",
    name: "Wren",
    group: "Features",
    isOffered: (on) => on?.wren ?? false,
    cards: [],
  },
  {
    id: "account",
    name: "Account",
    group: "Features",
    cards: [],
  },
];
