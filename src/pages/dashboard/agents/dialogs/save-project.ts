import type { ProjectSpace, WorktreeRow } from "../../../../common/contract/records/project.ts";
import { folderName, samePath } from "../../../../common/rules/projects/folder-path.ts";
import { productEvent } from "../../../shared/product-events.ts";
import { followProjectOutside, readAgain } from "../model/actions/folder-changes.ts";
import { listRowsAgain, newId } from "../model/actions/project-rows.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { scopeListTo, setActiveChatId, setActivePlace } from "../model/chats/selection.ts";
import { justSaved } from "../model/chats/welcome-state.ts";
import { flashNote } from "../model/notes.ts";
import { initFolderGit } from "../model/projects/folder-git.ts";
import { PROJECT_NAME_USED, projectNameIsUsed, saveSpaces } from "../model/projects/project-store.ts";
import { labelWithCurrentWorkspace, workspaceOf } from "../model/projects/shown-projects.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";

interface ProjectRefusal {
  about: "name" | "folders";
  text: string;
}

/**
 * Makes the project and opens it, or returns why not. If the root is a project already, that one is changed
 * instead. So is `moved`: a project whose folder was moved to this root outside the app.
 */
export function saveProject(
  name: string,
  [root, ...chosen]: string[],
  moved?: ProjectSpace,
): ProjectRefusal | null {
  if (!name) return { about: "name", text: "Give the project a name." };
  if (!root) return { about: "folders", text: "Add at least one source folder." };
  const atRoot = () => state.spaces.find((space) => samePath(space.path, root));
  if (projectNameIsUsed(name, atRoot(), moved)) return { about: "name", text: PROJECT_NAME_USED };

  if (moved) void followProjectOutside(moved, root);
  // The user has picked only the folder that was missing. The project's other folders are kept.
  const extras = [...new Set([...(moved?.extraDirs ?? []), ...chosen])];
  const existing = atRoot();
  const space = existing ?? { id: newId("space"), name, path: root, branch: "main", extraDirs: [] };
  space.name = name;
  space.extraDirs = extras;
  space.workspaces = withFolderRows(space.workspaces ?? [], extras);
  const former = existing && state.workspaces.find(workspaceOf(existing));
  if (!space.parentId) labelWithCurrentWorkspace(space);
  if (former && former.id !== workspaceOf(space)) flashNote(`${name} moved here from ${former.name}.`);
  if (!existing) state.spaces.push(space);
  select(space);

  productEvent(existing ? "project_changed" : "project_created", {
    operation: existing ? "edit" : "add_existing",
    project_count: state.spaces.length,
    uses_worktree: false,
  });
  void refreshChats().then(async () => {
    // Somebody may have moved it here from another disk.
    if (!existing) await readAgain(state.chats.filter(({ spaceId }) => spaceId === space.id));
    redraw.all();
    return listRowsAgain(space);
  });
  if (!existing && extras.length === 0) void initFolderGit(space);
  return null;
}

function withFolderRows(rows: WorktreeRow[], folders: string[]): WorktreeRow[] {
  const all = [...rows];
  for (const path of folders) {
    if (all.some((row) => samePath(row.path, path))) continue;
    const name = all.some((row) => row.name === folderName(path)) ? path : folderName(path);
    all.push({ id: newId("folder"), name, path, branchSlug: "", repos: [], isWorktree: false });
  }
  return all;
}

function select(space: ProjectSpace): void {
  setActivePlace(space.id, null);
  justSaved.spaceId = space.id;
  state.expandedSpaces.add(space.id);
  scopeListTo(space.id, null);
  setActiveChatId(null);
  saveSpaces();
  redraw.all();
}
