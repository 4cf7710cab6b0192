/** The sections of Settings. A card's code lives in its domain's folder, and joins by one entry here. */
import type { AppFeatures } from "../../../common/contract/records/app.ts";
import { agentLogins } from "../../shared/clis/logins-card.ts";
import { agentModels } from "../../shared/clis/models-card.ts";
import { anyPermissionNeeded } from "../../shared/permission-needs.ts";
import { onMac } from "../../shared/platform-words.ts";
import type { CreateCard } from "../../shared/settings-card.ts";
import { dictation } from "../dictation/settings-card.ts";
import { meetingSettings } from "../meetings/settings-card.ts";
import { agentNotificationSettings } from "../notifications/notification-settings.ts";
import { wrenSettings } from "../voice/settings/settings-card.ts";
import { account } from "./cards/account.ts";
import { agentSwitches } from "./cards/agent-switches.ts";
import { chatNavigation } from "./cards/chat-navigation.ts";
import { about, general, support } from "./cards/general.ts";
import { look } from "./cards/look.ts";
import { permissions } from "./cards/permissions.ts";
import { shortcuts } from "./cards/shortcuts.ts";
import { textSizes } from "./cards/text-sizes.ts";
import { themeSchedule } from "./cards/theme-schedule.ts";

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

/** In the order of the list. The first one opens when the wanted one is unknown or not offered. */
export const SECTIONS: Section[] = [
  {
    id: "general",
    name: "General",
    group: "App",
    cards: [general, about, support],
  },
  {
    id: "appearance",
    name: "Appearance",
    group: "App",
    cards: [look, themeSchedule],
  },
  {
    id: "permissions",
    name: "Permissions",
    group: "App",
    isOffered: anyPermissionNeeded,
    cards: [permissions],
  },
  {
    id: "shortcuts",
    name: "Shortcuts",
    group: "App",
    cards: [shortcuts],
  },
  {
    id: "dictation",
    name: "Dictation",
    group: "Features",
    // A Mac that can't dictate still has the section, which says why.
    isOffered: (on) => on?.dictationOffered !== false || onMac(),
    cards: [dictation],
  },
  {
    id: "meetings",
    name: "Meetings",
    group: "Features",
    isOffered: (on) => on?.meetings ?? true,
    cards: [meetingSettings],
  },
  {
    id: "agents",
    name: "Agents",
    group: "Features",
    cards: [agentLogins, agentNotificationSettings, agentSwitches, textSizes, chatNavigation],
  },
  {
    id: "models",
    name: "Models",
    group: "Features",
    cards: [agentModels],
  },
  {
    id: "voice",
    name: "Wren",
    group: "Features",
    isOffered: (on) => on?.wren ?? false,
    cards: [wrenSettings],
  },
  {
    id: "account",
    name: "Account",
    group: "Features",
    cards: [account],
  },
];
