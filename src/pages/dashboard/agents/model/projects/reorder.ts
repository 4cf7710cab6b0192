/** Moving a project or a row to just before or just after another. */

import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { saveSpaces } from "./project-store.ts";
import { findSpace, worktreesOf } from "./project-tree.ts";

export interface Move {
  dragId: string;
  targetId: string;
  before: boolean;
}

export function reorderSpace(move: Move): void {
  const order = reordered(state.spaces, move);
  if (!order) return;
  state.spaces = order;
  saveSpaces();
  redraw.lists();
}

export function reorderWorktree(spaceId: string, move: Move): void {
  const space = findSpace(spaceId);
  const order = reordered(worktreesOf(space), move);
  if (!space || !order) return;
  space.workspaces = order;
  saveSpaces();
  redraw.lists();
}

/** Null when one of the two is not in the list, or the move changes nothing. */
function reordered<Item extends { id: string }>(
  items: Item[],
  { dragId, targetId, before }: Move,
): Item[] | null {
  const dragged = items.find((item) => item.id === dragId);
  const rest = items.filter((item) => item !== dragged);
  const target = rest.findIndex((item) => item.id === targetId);
  if (!dragged || target < 0) return null;
  const place = before ? target : target + 1;
  return items[place] === dragged ? null : rest.toSpliced(place, 0, dragged);
}
