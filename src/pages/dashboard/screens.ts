/** The dashboard's screens. A screen's code lives in its domain's folder, and joins by its row here. */
import type { AppFeatures, DictationTab } from "../../common/contract/records/app.ts";
import type { IconName } from "../design/icons.ts";
import type { CreateScreen, ScreenName } from "../shared/screen.ts";
import { createScreen as createHome } from "./usage/screen.ts";

/** Each row has either `load` or `atStart`. */
export interface ScreenRow {
  title: string;
  /** The title bar stays empty, since the screen has a toolbar or a heading of its own. */
  namesItself?: boolean;
  /** What the title bar says, where that is not the title. */
  barTitle?: string;
  /** The icon of its rail button. A screen without one is reached from the account menu. */
  icon?: IconName;
  /** Fetches the screen's code when it is first shown. */
  load?(): Promise<{ createScreen: CreateScreen }>;
  /**
   * Creates a screen at the start of the page, in place of `load`. Only for the one that a window opens on,
   * since its code slows every start.
   */
  atStart?: CreateScreen;
  /** Tabs that `showView` takes in place of the screen's name. A page that loads again returns to them. */
  tabs?: readonly string[];
  /** A switch to a screen that is not offered leads to Agents. Every screen is offered until the features are known. */
  isOffered?(features: AppFeatures): boolean;
  /** The feature that a user meets by opening the screen, as analytics names it. */
  exposes?(features: AppFeatures | null): string | null;
}

export type Screens = Record<ScreenName, ScreenRow>;

/** In the order of the rail. */
export const SCREENS: Screens = {
  today: { title: "Home", icon: "home", atStart: createHome },
  agents: {
    title: "Agents",
    namesItself: true,
    icon: "agents",
    load: () => import("./behind.ts"),
    exposes: () => "agents",
  },
  scheduler: { title: "Scheduler", icon: "clock", load: () => import("./schedules/screen.ts") },
  meetings: {
    title: "Meetings",
    namesItself: true,
    icon: "meetings",
    load: () => import("./meetings/screen.ts"),
    isOffered: (features) => features.meetings,
    exposes: (features) => (features?.meetings && features.dictation ? "meetings" : null),
  },
  dictation: {
    title: "Dictation",
    icon: "dictation",
    load: () => import("./dictation/screen.ts"),
    tabs: ["history", "dictionary", "expansions", "transcribe"] satisfies DictationTab[],
    // The screen is offered even if dictation is turned off, since it is the place to turn it on.
    isOffered: (features) => features.dictationOffered,
    exposes: (features) => (features?.dictation ? "dictation" : null),
  },
  connectors: {
    title: "Connectors",
    icon: "connectors",
    load: () => import("./connectors/screen.ts"),
    exposes: () => "connectors",
  },
  workspaces: { title: "Workspaces", icon: "layers", load: () => import("./workspaces/screen.ts") },
  settings: { title: "Settings", namesItself: true, load: () => import("./settings/screen.ts") },
  help: {
    title: "Help and support",
    barTitle: "Help",
    load: () => import("./support/screen.ts"),
    exposes: () => "support",
  },
};
