/** The dashboard's screens. */
import type { DashboardView, DictationTab } from "../../contract/records/app.ts";
import type { IconName } from "../../design/icons.ts";

export type ScreenName = Exclude<DashboardView, DictationTab>;

export interface Screen {
  title: string;
  /** What the title bar says, where that is not the title. Empty for a screen that names itself. */
  barTitle?: string;
  /** Of its rail button. A screen without one is reached from the account menu. */
  icon?: IconName;
}

/** In the order of the rail. */
export const SCREENS: Record<ScreenName, Screen> = {
  today: { title: "Home", icon: "home" },
  agents: { title: "Agents", barTitle: "", icon: "agents" },
  scheduler: { title: "Scheduler", icon: "clock" },
  meetings: { title: "Meetings", icon: "meetings" },
  dictation: { title: "Dictation", icon: "dictation" },
  connectors: { title: "Connectors", icon: "connectors" },
  workspaces: { title: "Workspaces", icon: "layers" },
  settings: { title: "Settings" },
  help: { title: "Help and support", barTitle: "Help" },
};

export const SCREEN_NAMES = Object.keys(SCREENS) as ScreenName[];

const DICTATION_TABS: readonly string[] = [
  "history",
  "dictionary",
  "expansions",
  "transcribe",
] satisfies DictationTab[];

/** The screen that a screen's or a tab's name leads to; null for any other text. */
export function screenOf(name: string): ScreenName | null {
  if (DICTATION_TABS.includes(name)) return "dictation";
  return SCREEN_NAMES.find((screen) => screen === name) ?? null;
}
