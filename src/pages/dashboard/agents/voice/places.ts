/** The projects with their folders and worktrees, and the way to each. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { ProjectSpace } from "../../../../common/contract/records/project.ts";
import { folderName } from "../../../../common/rules/projects/folder-path.ts";
import { kindOfRow } from "../model/actions/project-rows.ts";
import { openPlace, setActiveSpace } from "../model/chats/open-chat.ts";
import { showScreen } from "../model/other-screens.ts";
import { findSpace, findWorktree, worktreesOf } from "../model/projects/project-tree.ts";
import { state } from "../model/state.ts";

export interface HostPlace {
  id: string;
  name: string;
  /** The project's name. */
  project: string;
  /** The row's own name; a project has none. */
  folder?: string;
  kind: "project" | "folder" | "worktree";
  onScreen: boolean;
  spaceId: string;
  rowId: string | null;
}

const nameOf = ({ name, path }: ProjectSpace) => name || folderName(path);

export function projects(): { id: string; name: string; path: string }[] {
  return state.spaces
    .filter(({ path }) => path)
    .map((space) => ({ id: space.id, name: nameOf(space), path: space.path }));
}

/** Each project, followed by its rows. */
export function places(): HostPlace[] {
  return state.spaces.filter(({ path }) => path).flatMap(placesIn);
}

function placesIn(space: ProjectSpace): HostPlace[] {
  const project = nameOf(space);
  const isHere = (rowId: string | null) =>
    space.id === state.activeSpaceId && rowId === (state.activeWorktreeId || null);
  const common = { project, spaceId: space.id };
  return [
    {
      ...common,
      id: `space:${space.id}`,
      name: project,
      kind: "project",
      onScreen: isHere(null),
      rowId: null,
    },
    ...worktreesOf(space).map((row) => ({
      ...common,
      id: `row:${space.id}:${row.id}`,
      name: `${row.name} (${project})`,
      folder: row.name,
      kind: kindOfRow(row),
      onScreen: isHere(row.id),
      rowId: row.id,
    })),
  ];
}

/** A project opens where it was left. */
export function goToPlace({ spaceId, rowId }: Pick<HostPlace, "spaceId" | "rowId">): Answer {
  const space = findSpace(spaceId);
  if (!space) return { ok: false, error: "No project with that name." };
  if (rowId && !findWorktree(space, rowId)) return { ok: false, error: "No folder with that name." };
  void showScreen("agents");
  if (rowId) openPlace(spaceId, rowId);
  else setActiveSpace(spaceId, { resume: true });
  return { ok: true };
}
