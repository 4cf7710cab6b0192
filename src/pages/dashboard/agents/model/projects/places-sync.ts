import { compactSpaces } from "../../../../../common/rules/projects/agent-place.ts";
import { ownState } from "../own-state.ts";
import { state } from "../state.ts";

const sent = ownState(() => ({
  /** The compact project list that the main process has, as text. */
  places: "",
}));

/**
 * The project list lives in this page, but an agent may open a preview tab while the page is closed, and that tab needs
 * its project's cookie store. So the main process keeps the ids and folders, and hears when they change.
 */
export function sendPreviewPlaces(): void {
  const places = compactSpaces(state.spaces);
  const text = JSON.stringify(places);
  if (text === sent.places) return;
  sent.places = text;
  window.zpAgent.setPreviewPlaces(places);
}
