/** The Agents view as the dashboard knows it. */
import type { CreateScreen } from "../../shared/screen.ts";
import { bindAgentsView } from "./agent-dashboard.ts";
import { showScreensWith } from "./model/other-screens.ts";
import { buildAgentsView } from "./shell/assembly.ts";
import { tamselAgentsHome } from "./shell/home-hook.ts";
import { agentsViewIsThere } from "./when-there.ts";

export const createScreen: CreateScreen = (place, dashboard) => {
  place.append(buildAgentsView());
  showScreensWith((name, tab) => dashboard.showView(name, tab));
  const fill = bindAgentsView({
    show: (screen = "agents") => dashboard.showView(screen),
    setBusy: (busy) => dashboard.setBadge("agents", busy ? "Agents running" : ""),
  });
  void fill();
  agentsViewIsThere(tamselAgentsHome);
  return {};
};
