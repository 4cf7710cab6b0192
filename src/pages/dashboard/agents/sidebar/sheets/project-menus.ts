/** The menus of a project and of a folder or worktree row. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { type MenuAction, type MenuItem, type MenuOptions, menu } from "../../../../design/menu.ts";
import { addProjectFolder } from "../../dialogs/add-folder.ts";
import { isDefaultSpace } from "../../model/actions/default-project.ts";
import { chatsForSpace } from "../../model/chats/listed-chats.ts";
import { openNewRow, openPlace, setActiveSpace } from "../../model/chats/open-chat.ts";
import { flashNote } from "../../model/notes.ts";
import { folderGit, inspectFolderGit } from "../../model/projects/folder-git.ts";
import { saveSpaces } from "../../model/projects/project-store.ts";
import { childSpaces, findSpace, findWorktree, worktreesOf } from "../../model/projects/project-tree.ts";
import { type Move, reorderSpace, reorderWorktree } from "../../model/projects/reorder.ts";
import { currentWorkspaceId, shownSpaces } from "../../model/projects/shown-projects.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { foldProject } from "../projects/project-state.ts";
import { openProjectDelete } from "./delete-dialog.ts";
import { moveSpaceToWorkspace } from "./move-project.ts";
import { openProjectProperties } from "./properties-sheet.ts";
import { openWorktreeModal } from "./worktree-dialog.ts";

type Spot = Pick<MenuOptions, "anchor" | "point" | "keyboard">;

export function projectMenu(spaceId: string, at: Spot, rename: () => void): void {
  const space = findSpace(spaceId);
  if (!space) return;
  if (spaceId !== state.activeSpaceId) setActiveSpace(spaceId);
  const items: MenuItem[] = [
    { label: space.pinned ? "Unpin project" : "Pin project", act: () => togglePin(space) },
    ...foldItems(space),
    "-",
    ...(isDefaultSpace(space) ? [] : [...newRowItems(space), "-" as const]),
    { label: "Rename", act: rename },
    ...orderItems(siblingsOf(space), spaceId, reorderSpace),
    ...workspaceItems(space, at),
    "-",
    { label: "Delete", danger: true, act: () => openProjectDelete(space, null) },
    "-",
    { label: "Properties...", act: () => openProjectProperties(space, null) },
  ];
  menu.open({ ...at, items });
}

export function worktreeMenu(spaceId: string, rowId: string, at: Spot, rename: () => void): void {
  const space = findSpace(spaceId);
  const row = findWorktree(space, rowId);
  if (!space || !row) return;
  const items: MenuItem[] = [
    { label: "Rename", act: rename },
    ...orderItems(worktreesOf(space), rowId, (move) => reorderWorktree(spaceId, move)),
    "-",
    { label: "Delete", danger: true, act: () => openProjectDelete(space, row) },
    "-",
    { label: "Properties...", act: () => openProjectProperties(space, row) },
  ];
  menu.open({ ...at, items });
}

function togglePin(space: ProjectSpace): void {
  space.pinned = !space.pinned;
  saveSpaces();
  redraw.lists();
  flashNote(`${space.name} ${space.pinned ? "pinned" : "unpinned"}.`);
}

function foldItems(space: ProjectSpace): MenuAction[] {
  const { id } = space;
  const inside = [
    ...chatsForSpace(id).filter(({ pinned }) => !pinned),
    ...worktreesOf(space),
    ...childSpaces(id),
  ];
  const isOpen = state.expandedSpaces.has(id);
  const item = { label: isOpen ? "Collapse chats" : "Expand chats", act: () => foldProject(id, !isOpen) };
  return inside.length > 0 ? [item] : [];
}

function newRowItems(space: ProjectSpace): MenuAction[] {
  const folder = { label: "New folder...", act: () => addAndOpenFolder(space) };
  const worktree = { label: "New worktree...", act: () => openWorktreeModal(space) };
  const greyed = (item: MenuAction, tip: string) => ({ ...item, disabled: true, tip });
  if (!space.path)
    return [folder, worktree].map((item) => greyed(item, "Choose a folder for this project first."));

  /** "New worktree" is greyed until Git was found, so that it never looks usable and then fails. */
  function asKnown(): MenuAction {
    const hasGit = folderGit.hasRepositories.get(space.path);
    if (hasGit === undefined) return greyed(worktree, "Checking this folder...");
    return hasGit
      ? worktree
      : { ...greyed(worktree, "This folder is not a Git repository."), kbd: "Needs Git" };
  }
  const later = inspectFolderGit(space.path).then((answer) =>
    answer.ok ? asKnown() : greyed(worktree, answer.error || "Could not check this folder."),
  );
  return [folder, { ...asKnown(), later }];
}

async function addAndOpenFolder(space: ProjectSpace): Promise<void> {
  const { row, isNew } = (await addProjectFolder(space)) ?? {};
  if (!row) return;
  if (isNew) return openNewRow(space, row);
  openPlace(space.id, row.id);
  flashNote(`${row.name} is already in ${space.name}.`);
}

/** The projects that are listed beside this one. Pinned ones stand together, whatever their parents. */
function siblingsOf({ pinned, parentId = "" }: ProjectSpace): ProjectSpace[] {
  return shownSpaces().filter((other) =>
    pinned ? other.pinned : !other.pinned && (other.parentId ?? "") === parentId,
  );
}

function orderItems(siblings: { id: string }[], dragId: string, reorder: (move: Move) => void): MenuAction[] {
  const at = siblings.findIndex(({ id }) => id === dragId);
  const item = (label: string, target: { id: string } | undefined, before: boolean) =>
    target ? [{ label, act: () => reorder({ dragId, targetId: target.id, before }) }] : [];
  return [...item("Move up", siblings[at - 1], true), ...item("Move down", siblings[at + 1], false)];
}

/** A nested project belongs to its parent's workspace, and each workspace keeps its own Default. */
function workspaceItems(space: ProjectSpace, at: Spot): MenuAction[] {
  const others = state.workspaces.list().filter(({ id }) => id !== currentWorkspaceId());
  if (others.length === 0 || isDefaultSpace(space) || findSpace(space.parentId)) return [];
  const items: MenuItem[] = [
    { header: "sentence", label: `Move “${space.name}” to` },
    ...others.map((workspace) => ({
      label: workspace.name,
      act: () => moveSpaceToWorkspace(space, workspace),
    })),
  ];
  return [{ label: "Move to workspace...", act: () => menu.open({ ...at, items }) }];
}
