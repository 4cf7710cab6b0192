/** The dashboard page's entry. */
import { installDesign } from "../../design/ui.ts";
import { bindAgentsView, buildAgentsView } from "../agents/agent-dashboard.ts";
import { state } from "../agents/model/state.ts";
import { migrateLocalStore } from "../shared/local-store-migration.ts";
import { initProfile } from "./account-menu.ts";
import { watchBackend } from "./backend-watch.ts";
import { createFrame } from "./frame.ts";

// Before anything reads the page's store: it may still lie under the keys of an earlier name.
migrateLocalStore(window.localStorage, console.info);
installDesign(window);

const { zpDash } = window;
const frame = createFrame({ agents: buildAgentsView() });
zpDash.onShowView(frame.showView);
zpDash.onDictionaryQuickAdd(() => frame.showView("dictionary"));
zpDash.onAppFeaturesChanged(frame.applyAppFeatures);
zpDash.getAppFeatures().then(frame.applyAppFeatures, () => {});

const fillAgentsView = bindAgentsView({
  show: () => frame.showView("agents"),
  setBusy: (busy) => frame.rail.setBadge("agents", busy ? "Agents running" : ""),
});
void fillAgentsView();
void initProfile({
  place: frame.rail.foot,
  showView: frame.showView,
  setOwnerName: (name) => state.workspaces.setOwnerName(name),
});
watchBackend();
zpDash.syncUsageNow().catch(() => {});
frame.restoreView();
