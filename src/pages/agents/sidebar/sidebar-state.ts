import { WorkspaceStore } from "../model/projects/workspace-store.ts";

/** What only the sidebar's own modules read and write. */
export function createSidebarState() {
  return {
    /** Empty until the stores are loaded. */
    workspaces: new WorkspaceStore({ read() {}, write() {} }),
    /** The stored project list could not be read and no copy of it is safe yet, so nothing may be written over it. */
    storedListAtRisk: false,
    /** The person has been told that the project list in memory is ahead of the stored one. */
    listUnsaved: false,
    /** The compact project list that the main process has, as text. */
    sentPlaces: "",
    startingDefaultAgent: false,
    /** A divider is being dragged, so long names wait to be cut. */
    fittingHeld: false,
  };
}
