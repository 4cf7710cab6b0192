/** The open model menu, as the parts know it that only follow it. */
import { ownState } from "../../model/own-state.ts";
import type { Role } from "../../model/settings/model-choices.ts";

/** Where the user is in the open model menu. It outlasts each drawing of the menu. */
export interface ModelMenuPlace {
  tab: Role;
  view: "main" | "models" | "speed";
  /** "recent" or a tool's name; empty for the tool of the model in use. */
  rail: string;
  query: string;
}

export interface ModelMenu extends ModelMenuPlace {
  /** Opened by the "/model" command, so it hands the focus back to the box. */
  fromComposer: boolean;
  /** Goes to another place and draws it. */
  show(place: Partial<ModelMenuPlace>): void;
  /** Draws it again where it is, if what it shows has changed. */
  refresh(): void;
  /** Undoes the last step into it, and closes it from its first face. */
  stepBack(): void;
}

export const modelMenu = ownState(() => ({ open: null as ModelMenu | null }));
