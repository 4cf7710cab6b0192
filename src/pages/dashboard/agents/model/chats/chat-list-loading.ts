import type { ListedChat } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { ownState } from "../own-state.ts";
import { focusedPane, visibleChatIds } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { type ChatRow, state } from "../state.ts";
import { announce } from "../view-events.ts";
import { loadChat } from "./chat-loading.ts";
import { chatsForSpace, findChat, spaceOfChat } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";
import { holdsDraft } from "./message-box.ts";
import { pruneSplitPanes } from "./pane-focus.ts";
import { activeSpace, setActiveChatId } from "./selection.ts";
import { chatToResume } from "./tab-memory.ts";
import { endWelcomeForExistingChats } from "./welcome-state.ts";

export const chatLists = ownState(() => ({
  /** Why a project's chats could not be read the last time, by its id. Their earlier rows stay listed. */
  errors: new Map<string, string>(),
  /** Whether the lists of all projects have been read once. */
  hasRead: false,
  readsBegun: 0,
  /** For each project, the number of the read that its list now comes from. */
  readTaken: new Map<string, number>(),
  /** The reading of the chat that `replaceLostChat` has opened. */
  resumed: undefined as Promise<void> | undefined,
}));

/**
 * Reads all lists at the start. The open project and its last chat come first: after a year of chats, the
 * lists of all projects take a while, and everything else that is asked of the main process waits behind
 * them.
 */
export async function loadChats(): Promise<void> {
  const open = activeSpace();
  if (open) {
    await readLists([open]);
    await chatLists.resumed;
  }
  await readLists(state.spaces.filter(({ id }) => !chatLists.readTaken.has(id)));
  chatLists.hasRead = true;
}

/** Reads the chat lists of all projects at once. */
export async function refreshChats(): Promise<void> {
  await readLists(state.spaces);
}

/**
 * Reads the list of this chat's project after a turn. The turn has changed no other list, and with many
 * chats, reading all lists takes a while.
 */
export async function refreshChatsBeside(chatId: string): Promise<void> {
  const space = viewHasStarted() && findChat(chatId) ? spaceOfChat(chatId) : null;
  await readLists(space ? [space] : state.spaces);
}

/** A project whose list can't be read keeps the rows it had. */
async function readLists(spaces: ProjectSpace[]): Promise<void> {
  const number = ++chatLists.readsBegun;
  const listedBefore = new Set(state.chats.map(({ id }) => id));
  const answers = await Promise.all(
    spaces.map(async ({ id, path }) => [id, path ? await readList(path) : undefined] as const),
  );
  // A read that began later may have answered sooner.
  const lists = new Map(answers.filter(([id]) => number > (chatLists.readTaken.get(id) ?? 0)));
  if (answers.length > 0 && lists.size === 0) return;
  const isStart = !viewHasStarted();
  for (const id of lists.keys()) chatLists.readTaken.set(id, number);
  chatLists.hasRead ||= state.spaces.every(({ id }) => chatLists.readTaken.has(id));

  for (const [id, list] of lists) {
    if (typeof list === "string") chatLists.errors.set(id, list);
    else chatLists.errors.delete(id);
  }
  const readIds = new Set([...lists.values()].flatMap((list) => rowsIn(list).map(({ id }) => id)));
  const rowsBefore = state.chats;
  state.chats = state.spaces
    .flatMap(({ id }) =>
      lists.has(id) ? rowsOf(id, lists.get(id), listedBefore, readIds) : chatsForSpace(id),
    )
    .sort((one, other) => (other.updatedAt || 0) - (one.updatedAt || 0));
  endWelcomeForExistingChats();
  leaveLostChats(isStart);
  redraw.lists();
  const unlisted = rowsBefore.filter(({ id }) => !findChat(id));
  if (unlisted.length > 0)
    announce({ kind: "chats-unlisted", spaceIds: [...new Set(unlisted.map(({ spaceId }) => spaceId))] });
}

/** Reads all lists again, and then the chats on screen that could not be read. */
export async function retryChats(): Promise<void> {
  await refreshChats();
  await readMissingChats();
}

/** Tries the lists again that could not be read. Their projects may be on a disk that is back. */
export async function readFailedListsAgain(): Promise<void> {
  const failed = unreadProjects();
  if (failed.length === 0) return;
  await readLists(failed);
  if (unreadProjects().length < failed.length) await readMissingChats();
}

/** The projects whose chats could not be read the last time. */
export function unreadProjects(): ProjectSpace[] {
  return state.spaces.filter(({ id }) => chatLists.errors.has(id));
}

async function readMissingChats(): Promise<void> {
  await Promise.all(visibleChatIds().map((id) => loaded.chatById.has(id) || loadChat(id)));
}

/** Whether the chats have been read, or the start has failed. Until then, nobody knows if there are any. */
export function viewHasStarted(): boolean {
  return chatLists.hasRead || state.startFailure !== "";
}

/** The open project's chats can be listed before those of the others. */
export function openProjectIsListed(): boolean {
  return viewHasStarted() || chatLists.readTaken.has(state.activeSpaceId ?? "");
}

/** The chats of a project, or the reason why they can't be read. */
type ReadList = ListedChat[] | string;

async function readList(repoPath: string): Promise<ReadList> {
  const answer = await answerOf(window.zpAgent.chatList({ repoPath }));
  return answer.ok ? answer.chats : (answer.error ?? "");
}

function rowsIn(list: ReadList | undefined): ListedChat[] {
  return Array.isArray(list) ? list : [];
}

function rowsOf(
  spaceId: string,
  read: ReadList | undefined,
  listedBefore: Set<string>,
  readIds: Set<string>,
): ChatRow[] {
  const held = chatsForSpace(spaceId);
  // The folder may have been renamed and added again. Its chats are then listed in the new project, and must
  // be dropped here, so that no message goes to the old place.
  if (!Array.isArray(read)) return held.filter(({ id }) => !readIds.has(id));
  const madeMeanwhile = held.filter(({ id }) => !listedBefore.has(id) && !read.some((row) => row.id === id));
  // A read mark is set here first, and may not have reached the list that was read.
  const marks = new Map(held.map(({ id, readAt }) => [id, readAt]));
  const rows = read.map((row) => ({ ...row, spaceId, readAt: Math.max(row.readAt, marks.get(row.id) ?? 0) }));
  return [...madeMeanwhile, ...rows];
}

/** The panes close whose chat is no longer listed, and the last one goes on to another chat. */
export function leaveLostChats(isStart = false): void {
  pruneSplitPanes();
  replaceLostChat(isStart);
}

/** Opens another chat if the open one is no longer listed, or if none is open, as at the start. */
function replaceLostChat(isStart: boolean): void {
  // Somebody who is writing would go on in another chat.
  if (findChat(state.activeChatId) || (!isStart && holdsDraft(focusedPane()))) return;
  const chatId = chatToResume(state.activeSpaceId)?.id ?? null;
  if (chatId === state.activeChatId) return;
  setActiveChatId(chatId);
  redraw.all();
  if (chatId && !loaded.chatById.has(chatId)) chatLists.resumed = loadChat(chatId);
}
