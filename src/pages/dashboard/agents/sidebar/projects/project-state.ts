/** What a project's line shows that is stored nowhere: whether it is unfolded, and whether its folder is moving. */
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { placeKey } from "../chats/agents-grouping.ts";
import { FOLDS, startFold } from "../list/folds.ts";

export const moving = ownState(() => ({
  /** The project whose folder is on its way into another's. */
  spaceId: "",
}));

export function foldProject(spaceId: string, isOpen: boolean): void {
  if (state.expandedSpaces.has(spaceId) === isOpen) return;
  state.expandedSpaces[isOpen ? "add" : "delete"](spaceId);
  startFold(placeKey(spaceId, ""), isOpen);
  redraw.topic(FOLDS);
}
