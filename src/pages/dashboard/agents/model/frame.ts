/** This prefix and a message's id make the id of the row that opens its turn. */
export const TURN_ID_PREFIX = "agentTurn-";

/** The view is on screen exactly while the page's body has this class. */
export const AGENTS_MODE = "agents-mode";

export function viewIsShown(): boolean {
  return document.body.classList.contains(AGENTS_MODE);
}

/** A part of the view by its id. Of the parts that every pane has, this finds the focused pane's: see `Pane.part`. */
export function element<Found extends HTMLElement = HTMLElement>(id: string): Found | null {
  return document.getElementById(id) as Found | null;
}
