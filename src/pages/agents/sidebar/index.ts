/** The left bar of the Agents view, for the view's start-up. Files that change state import the file they need. */
export { followActiveWorkspace } from "./current-workspace.ts";
export { bindSidebar, buildSidebar, renderSidebar } from "./nav-pane.ts";
export { loadSidebarStores, settleWorkspace } from "./sidebar-start.ts";
