/** What runs in the dashboard whichever screen is shown. */
import { setOwnerName } from "../agents/screen.ts";
import { followQuickAdd } from "../dictation/quick-add.ts";
import { followMeetings } from "../meetings/follow-events.ts";
import { afterStart } from "../shared/after-start.ts";
import { onMac } from "../shared/platform-words.ts";
import { productEvent } from "../shared/product-events.ts";
import type { Dashboard } from "../shared/screen.ts";
import { followSwitches } from "../shared/switches.ts";
import { followTextSizes } from "../shared/text-sizes.ts";
import { showUpdateCue } from "../updates/cue.ts";
import { followWren } from "../voice/follow-wren.ts";
import { initProfile } from "./account-menu.ts";
import { watchBackend } from "./backend-watch.ts";
import { syncUsage } from "./usage-sync.ts";

/** Starts with the page, so it should do little, and leave the rest to `import()`. Nobody waits for its promise. */
export type DashboardPart = (dashboard: Dashboard) => unknown;

/** In the order in which they start. */
export const DASHBOARD_PARTS: DashboardPart[] = [
  followSwitches,
  followTextSizes,
  () => onMac() && import("../shared/window-glass.ts").then(({ followWindowGlass }) => followWindowGlass()),
  followQuickAdd,
  showUpdateCue,
  () =>
    window.zpDash.onWhatsNew((notes) => {
      productEvent("whats_new_viewed", { entry_point: "dashboard" });
      void import("../updates/whats-new.ts").then(({ showWhatsNew }) => showWhatsNew(notes));
    }),
  ({ railFoot, showView }) => initProfile({ place: railFoot, showView, setOwnerName }),
  watchBackend,
  followMeetings,
  followWren,
  () =>
    window.zpDash.platform === "win32" &&
    import("../shared/microphone.ts").then(({ followMicrophone }) => followMicrophone()),
  (dashboard) =>
    afterStart()
      .then(() => import("../scheduler/schedules.ts"))
      .then(({ followSchedules }) => followSchedules(dashboard)),
  syncUsage,
];
