/** What the view has to change and forget once the main process has moved or deleted a project's folder. */
import type { Answer } from "../../../../../common/contract/answers.ts";
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { keyBelongsTo, rowPlaceKey } from "../../../../../common/rules/projects/agent-place.ts";
import { holdsPath, movedPath, samePath } from "../../../../../common/rules/projects/folder-path.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { forgetChat } from "../chats/chat-changes.ts";
import { refreshChats } from "../chats/chat-list-loading.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { forgetEdits } from "../chats/draft-edits.ts";
import { chatWorktreeId } from "../chats/listed-chats.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { forgetDraft, unmadeChatIn } from "../chats/message-box.ts";
import { openPlace } from "../chats/open-chat.ts";
import { scopeListTo } from "../chats/selection.ts";
import { visibleChatIds } from "../panes.ts";
import { folderGit } from "../projects/folder-git.ts";
import { forgetDescriptions, setDescription } from "../projects/project-details.ts";
import { setSpaceIcon } from "../projects/project-icons.ts";
import { saveSpaces } from "../projects/project-store.ts";
import { expandSpaceAncestors, findSpace, worktreesOf } from "../projects/project-tree.ts";
import { firstShownSpaceId } from "../projects/shown-projects.ts";
import { redraw } from "../redraw.ts";
import { type ChatRow, state } from "../state.ts";
import { announce } from "../view-events.ts";
import { isDefaultSpace, setDefaultRemoved } from "./default-project.ts";
import { followRows } from "./project-rows.ts";

/** The project that had this folder before somebody moved it outside the app. Refused while an agent still works there. */
export async function projectMovedTo(folder: string): Promise<Answer<{ space?: ProjectSpace | undefined }>> {
  const former = await answerOf(window.zpAgent.formerProjectFolder(folder));
  if (!former.ok) return former;
  return { ok: true, space: state.spaces.find(({ path }) => former.path && samePath(path, former.path)) };
}

/** The project's folder was moved to `destination`, which lies in the project `target` if one is given. */
export async function followMovedProject(space: ProjectSpace, destination: string, target?: ProjectSpace) {
  const source = space.path;
  const moved = (path: string) => movedPath(path, source, destination);
  const before = new Map(state.spaces.map(({ id, path }) => [id, path]));
  // Another project may have been given a folder that lay inside this one.
  for (const each of state.spaces) {
    each.extraDirs = each.extraDirs.map(moved);
    for (const entry of [each, ...worktreesOf(each).flatMap((row) => [row, ...row.repos])])
      entry.path = moved(entry.path);
  }
  if (target) space.parentId = target.id;
  else if (!holdsPath(findSpace(space.parentId)?.path ?? "", destination)) delete space.parentId;
  expandSpaceAncestors(space.id);
  folderGit.hasRepositories.clear();
  saveSpaces();
  announce({ kind: "folder-moved", moved });

  const chats = state.chats.filter(({ spaceId }) => findSpace(spaceId)?.path !== before.get(spaceId));
  await Promise.all([refreshChats(), readAgain(chats)]);
  redraw.all();
}

/** Drops what was loaded of these chats, whose folder has moved, and reads the visible ones anew. */
export async function readAgain(chats: ChatRow[]): Promise<void> {
  for (const { id } of chats) loaded.chatById.delete(id);
  await Promise.all(visibleChatIds().map((id) => loaded.chatById.has(id) || loadChat(id)));
}

/**
 * As `followMovedProject`, for a folder that was moved outside the app. Its worktrees and chats still name
 * the old folder, and are corrected too.
 */
export async function followProjectOutside(space: ProjectSpace, destination: string): Promise<void> {
  const source = space.path;
  await followMovedProject(space, destination);
  for (const each of state.spaces) await followRows(each, (path) => movedPath(path, destination, source));
}

export function forgetProjects(spaces: ProjectSpace[], chatIds: string[]): Promise<void> {
  const ids = spaces.map(({ id }) => id);
  for (const space of spaces) {
    if (isDefaultSpace(space)) setDefaultRemoved(space.id, true);
    setSpaceIcon(space.id, null);
    setDescription(space.id, "");
    forgetDraft(unmadeChatIn(space.id));
    forgetEdits(unmadeChatIn(space.id));
  }
  state.spaces = state.spaces.filter(({ id }) => !ids.includes(id));

  return forgetPlaces(chatIds, {
    holds: (key) => ids.some((id) => keyBelongsTo(key, id)),
    holdsChat: ({ spaceId }) => ids.includes(spaceId),
    turnAway: () => findSpace(state.activeSpaceId) || openPlace(firstShownSpaceId(), null),
  });
}

export function forgetRow(space: ProjectSpace, row: WorktreeRow, chatIds: string[]): Promise<void> {
  space.workspaces = worktreesOf(space).filter(({ id }) => id !== row.id);
  // Otherwise new chats could still read and write the folder that the user has removed.
  if (!space.workspaces.some(({ path }) => samePath(path, row.path)))
    space.extraDirs = space.extraDirs.filter((folder) => !samePath(folder, row.path));
  if (state.listScope?.worktreeId === row.id) scopeListTo(space.id, null);

  return forgetPlaces(chatIds, {
    holds: (key) => key === rowPlaceKey(space.id, row.id),
    holdsChat: (chat) => chat.spaceId === space.id && chatWorktreeId(chat) === row.id,
    turnAway: () => state.activeWorktreeId === row.id && openPlace(space.id, null),
  });
}

interface GonePlaces {
  holds(placeKey: string): boolean;
  holdsChat(chat: ChatRow): boolean;
  /** Opens another place if the one on screen is gone. */
  turnAway(): unknown;
}

async function forgetPlaces(deletedIds: string[], { holds, holdsChat, turnAway }: GonePlaces): Promise<void> {
  // The main process can't name the chats of a folder that is gone, but the view may hold drafts of them.
  const stays = state.chats.filter((chat) => !holdsChat(chat)).map(({ id }) => id);
  const held = state.chats.filter(holdsChat).map(({ id }) => id);
  // A chat that another project lists as well is kept: its folder was renamed and added again.
  const chatIds = new Set([...deletedIds, ...held.filter((id) => !stays.includes(id))]);
  for (const chatId of chatIds) forgetChat(chatId);
  state.chats = state.chats.filter((chat) => !holdsChat(chat) && !chatIds.has(chat.id));
  forgetDescriptions(holds);
  turnAway();
  saveSpaces();
  try {
    await refreshChats();
  } finally {
    redraw.all();
    redraw.now();
    announce({ kind: "places-deleted", holds });
    announce({ kind: "chats-deleted", chatIds: [...chatIds] });
  }
}
