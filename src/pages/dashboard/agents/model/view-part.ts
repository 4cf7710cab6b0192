/** What a feature offers in order to join the Agents view. It then takes one line in `shell/parts.ts`. */

import type { Pane } from "./panes.ts";
import type { ChatPart, Topic } from "./redraw.ts";
import type { Listeners } from "./view-events.ts";

interface Part {
  /** Runs once, when the view is in the page. */
  start?(): void;
  /** Runs before the chats are listed, to apply what is stored. */
  load?(): void;
  /** The view has come back on screen. While it was hidden, nothing in it could be measured. */
  shown?(): void;
  /** An event of the main process is heard after the model has taken it in. */
  hears?: Listeners;
}

/** The bar across the whole view, and under it the places around the panes. */
export type ViewSlot = "bar" | "left" | "above-panes" | "right";

/** A part that the view has once. */
export interface ViewPart extends Part {
  /** Where the elements of `build` stand. */
  slot?: ViewSlot;
  build?(): HTMLElement[];
  /** `draw` runs when one of these is asked of `redraw`, and when everything is to be redrawn. */
  follows?: Topic[];
  draw?(): void;
}

/** A pane from top to bottom, what floats over its conversation, and the two ends of the bar in its composer. */
export type PaneSlot = "head" | "body" | "foot" | "over-chat" | "composer-start" | "composer-end";

/** A part that every pane has. It reads its chat from the pane, never from `state.activeChatId`. */
export interface PanePart extends Part {
  slot?: PaneSlot;
  /** `partsIn` builds the parts of a slot that lies inside this one. */
  build?(partsIn: (slot: PaneSlot) => HTMLElement[]): HTMLElement[];
  bind?(pane: Pane): void;
  /**
   * When `draw` runs, as above. A `ChatPart` counts only if it was asked for the chat that the pane shows.
   */
  follows?: (Topic | ChatPart)[];
  /** `changed` is what was asked of the pane's chat. */
  draw?(pane: Pane, changed: ReadonlySet<ChatPart>): void;
}
