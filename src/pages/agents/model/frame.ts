/** What all of the Agents view is written against. */
import { paneSlots } from "./panes.ts";

/** With a message's id, the id of the row that opens its turn. */
export const TURN_ID_PREFIX = "agentTurn-";

/** The view is on screen exactly while the page's body has this class. */
export const AGENTS_MODE = "agents-mode";

export function viewIsShown(): boolean {
  return document.body.classList.contains(AGENTS_MODE);
}

/** A part of the view by its id: of the pane being drawn, or one that all panes share. */
export function element<Found extends HTMLElement = HTMLElement>(id: string): Found | null {
  const { paneCtx, focusedPane } = paneSlots;
  const found = document.getElementById(id) as Found | null;
  if (!paneCtx || paneCtx === focusedPane) return found;
  const name = CSS.escape(id);
  const own = paneCtx.root.querySelector<Found>(`[data-pane-id="${name}"], #${name}`);
  return own ?? (focusedPane?.root.contains(found) ? null : found);
}
