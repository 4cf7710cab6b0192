/** What runs in the dashboard whichever screen is shown. */

import { afterStart } from "../shared/after-start.ts";
import { followMicrophone } from "../shared/microphone.ts";
import { onMac } from "../shared/platform-words.ts";
import { productEvent } from "../shared/product-events.ts";
import type { Dashboard } from "../shared/screen.ts";
import { followSwitches } from "../shared/switches.ts";
import { followTextSizes } from "../shared/text-sizes.ts";
import { followWindowGlass } from "../shared/window-glass.ts";
import { initProfile } from "./account-menu.ts";
import { agentsHome } from "./agents/when-there.ts";
import { watchBackend } from "./backend-watch.ts";
import { followQuickAdd } from "./dictation/quick-add.ts";
import { followMeetings } from "./meetings/follow-events.ts";
import { showUpdateCue } from "./updates/cue.ts";
import { syncUsage } from "./usage-sync.ts";
import { followWren } from "./voice/follow-wren.ts";

/**
 * A part starts with the page, so it should do little and leave the rest to `import()`. Nothing waits for its
 * promise.
 */
export type DashboardPart = (dashboard: Dashboard) => unknown;

/** In the order in which they start. */
export const DASHBOARD_PARTS: DashboardPart[] = [
  followSwitches,
  followTextSizes,
  () => onMac() && followWindowGlass(),
  followQuickAdd,
  showUpdateCue,
  () =>
    window.zpDash.onWhatsNew((notes) => {
      productEvent("whats_new_viewed", { entry_point: "dashboard" });
      void import("./updates/whats-new.ts").then(({ showWhatsNew }) => showWhatsNew(notes));
    }),
  ({ railFoot, showView }) => {
    const setOwnerName = (name: string) => void agentsHome.then((agents) => agents.setOwnerName(name));
    return initProfile({ place: railFoot, showView, setOwnerName });
  },
  watchBackend,
  followMeetings,
  followWren,
  () => window.zpDash.platform === "win32" && followMicrophone(),
  (dashboard) =>
    afterStart()
      .then(() => import("./schedules/schedules.ts"))
      .then(({ followSchedules }) => followSchedules(dashboard)),
  syncUsage,
];
