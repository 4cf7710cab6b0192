/** The Agents view as the dashboard knows it. */
import type { CreateScreen } from "../shared/screen.ts";
import { bindAgentsView } from "./agent-dashboard.ts";
import { showScreensWith } from "./model/other-screens.ts";
import { state } from "./model/state.ts";
import { buildAgentsView } from "./shell/assembly.ts";

export { AGENTS_HOME_EVENT, type HomeChatRow, tamselAgentsHome } from "./shell/home-hook.ts";

/**
 * The view is in its place before it is bound, and the ways to other screens are set before `fill`
 * starts.
 */
export const createAgentsScreen: CreateScreen = (place, dashboard) => {
  place.append(buildAgentsView());
  showScreensWith((name, tab) => dashboard.showView(name, tab));
  const fill = bindAgentsView({
    show: (screen = "agents") => dashboard.showView(screen),
    // An empty text stands for no running agents.
    setBusy: (busy) => dashboard.setBadge("agents", busy ? "Agents running" : ""),
  });
  // Nobody waits for the filling, so the dashboard gets its screen at once and the content
  // follows.
  void fill();
  return {};
};

/** The user's first workspace is called after them. */
export function setOwnerName(name: string): void {
  state.workspaces.setOwnerName(name);
}
