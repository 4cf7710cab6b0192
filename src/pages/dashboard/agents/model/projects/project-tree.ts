/** Projects inside projects, and the rows under each. A damaged list may hold a loop of parents: every walk here ends. */
import type {
  ProjectFolders,
  ProjectSpace,
  WorktreeRow,
} from "../../../../../common/contract/records/project.ts";
import { state } from "../state.ts";

export function findSpace(spaceId: string | null | undefined): ProjectSpace | null {
  return state.spaces.find((space) => space.id === spaceId) ?? null;
}

export function worktreesOf(space: ProjectSpace | null): WorktreeRow[] {
  return space?.workspaces ?? [];
}

export function findWorktree(
  space: ProjectSpace | null,
  rowId: string | null | undefined,
): WorktreeRow | null {
  return worktreesOf(space).find((row) => row.id === rowId) ?? null;
}

/** What the main process needs of a project in order to move or delete it. */
export function foldersOf({ id, path, workspaces }: ProjectSpace): ProjectFolders {
  return { id, path, workspaces };
}

export function childSpaces(spaceId: string): ProjectSpace[] {
  return state.spaces.filter((space) => space.parentId === spaceId);
}

/** Depth first, in the list's order. */
export function descendantSpaces(spaceId: string, seen = new Set([spaceId])): ProjectSpace[] {
  return childSpaces(spaceId).flatMap((child) => {
    if (seen.has(child.id)) return [];
    return [child, ...descendantSpaces(child.id, seen.add(child.id))];
  });
}

/**
 * The projects without a listed parent, then those in a loop of parents. These would else be drawn nowhere.
 */
export function topLevelSpaces(): ProjectSpace[] {
  const roots = state.spaces.filter((space) => !findSpace(space.parentId));
  const reached = new Set(roots.flatMap((root) => [root, ...descendantSpaces(root.id)]));
  return [...roots, ...state.spaces.filter((space) => !reached.has(space))];
}

export function expandSpaceAncestors(spaceId: string | null): void {
  const met = new Set<string>();
  let parent = findSpace(findSpace(spaceId)?.parentId);
  while (parent && !met.has(parent.id)) {
    met.add(parent.id);
    state.expandedSpaces.add(parent.id);
    parent = findSpace(parent.parentId);
  }
}
