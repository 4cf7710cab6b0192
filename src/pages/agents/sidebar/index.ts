/** The left bar of the Agents view, for the view's start-up. Files that change state import the file they need. */

export { loadSidebarStores, settleWorkspace } from "../model/projects/projects-start.ts";
export { followActiveWorkspace } from "../model/projects/shown-projects.ts";
export { bindSidebar, buildSidebar, renderSidebar } from "./nav-pane.ts";
