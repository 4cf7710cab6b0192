/** The dashboard page's entry. */

import { LISTENING_EVENT } from "../../platform/page-transport.ts";
import { installDesign } from "../design/ui.ts";
import { afterFirstPaint } from "../shared/after-start.ts";
import { guarded } from "../shared/guarded.ts";
import { migrateLocalStore } from "../shared/local-store-migration.ts";
import { refillPageStore } from "../shared/page-store.ts";
import { keepingKeys } from "../shared/typed-meanwhile.ts";
import { createFrame } from "./frame.ts";
import { DASHBOARD_PARTS } from "./parts.ts";
import { SCREENS } from "./screens.ts";

// Must run before anything reads the page store: its keys may still have an earlier name, or the store may
// have been lost.
migrateLocalStore(window.localStorage, console.info);
refillPageStore();
installDesign(window);
// Many fields are saved when they are left, and a window that closes takes the keyboard from none. The main process hears
// nothing more after this event.
window.addEventListener("beforeunload", () => (document.activeElement as HTMLElement | null)?.blur());

const { zpDash } = window;
const frame = createFrame(SCREENS);
zpDash.onShowView((view) => {
  if (view !== "settings") return frame.showView(view);
  // The main process opens Settings when a permission is missing. Where no permission is needed, General
  // opens in its place. The first letters of a search may be typed before the screen is loaded.
  return keepingKeys(() => frame.showView(view, "permissions"));
});
zpDash.onAppFeaturesChanged(frame.applyAppFeatures);
zpDash.getAppFeatures().then(frame.applyAppFeatures, () => {});

for (const start of DASHBOARD_PARTS) guarded(() => start(frame));
frame.restoreView();
void afterFirstPaint()
  .then(frame.loadAgents)
  .then(() => window.dispatchEvent(new Event(LISTENING_EVENT)));
