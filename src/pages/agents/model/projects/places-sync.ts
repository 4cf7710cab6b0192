import { compactSpaces } from "../../../../rules/projects/agent-place.ts";
import { state } from "../state.ts";

/**
 * The project list lives in this page, but an agent may open a preview tab while the page is closed, and that tab needs
 * its project's cookie store. So the main process keeps the ids and folders, and hears when they change.
 */
export function sendPreviewPlaces(): void {
  const places = compactSpaces(state.spaces);
  const text = JSON.stringify(places);
  if (text === state.sidebar.sentPlaces) return;
  state.sidebar.sentPlaces = text;
  window.zpAgent.setPreviewPlaces(places);
}
