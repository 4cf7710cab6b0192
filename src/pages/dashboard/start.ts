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

// Before anything reads the page's store: it may still lie under the keys of an earlier name, or have been lost.
migrateLocalStore(window.localStorage, console.info);
refillPageStore();
installDesign(window);

const { zpDash } = window;
const frame = createFrame(SCREENS);
zpDash.onShowView((view) => {
  if (view !== "settings") return frame.showView(view);
  // The main process sends the user there for a permission. Where none is needed, General opens in its place. The first
  // letters of a search may come before the screen has been read.
  return keepingKeys(() => frame.showView(view, "permissions"));
});
zpDash.onAppFeaturesChanged(frame.applyAppFeatures);
zpDash.getAppFeatures().then(frame.applyAppFeatures, () => {});

for (const start of DASHBOARD_PARTS) guarded(() => start(frame));
frame.restoreView();
void afterFirstPaint()
  .then(frame.loadAgents)
  .then(() => window.dispatchEvent(new Event(LISTENING_EVENT)));
